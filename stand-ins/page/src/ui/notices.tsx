import X from "lucide-react/icons/x";
import { useApp } from "../app/context.ts";
import { useStore } from "../app/store.ts";
import { IconButton } from "./button.tsx";
import { ErrorText } from "./errors.tsx";

/** Drawn by the frame, or by an open dialog: nothing outside a modal dialog can be read or clicked. */
export function Notices() {
  const { notices } = useApp();
  return (
    <div className="notices stack" role="status">
      {useStore(notices.shown).map((notice) => (
        <div key={notice.text} className="card line">
          <div className="grow">
            {notice.failure ? <ErrorText error={notice.failure} /> : notice.text}
          </div>
          <IconButton icon={X} label="Dismiss" onClick={() => notices.dismiss(notice)} />
        </div>
      ))}
    </div>
  );
}
