// The box over which the shell lays a native view, such as a browser tab.
import type { Bounds, Still } from "@ombrelay/types/desktop/native-views";
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from "react";
import { useApp } from "../app/context.ts";
import { useStore } from "../app/store.ts";

type Props = {
  shown: boolean;
  show(bounds: Bounds): Promise<unknown>;
  resize(bounds: Bounds): Promise<unknown>;
  hide(): Promise<unknown>;
  still(): Promise<Still | null>;
  /** Seen only while the shell keeps the view away. */
  children?: ReactNode;
};

/** While a dialog or a menu is open, the view makes way and a still of it stands in its place. */
export function NativeView({ shown, children, ...view }: Props) {
  const { dialogs, notices } = useApp();
  const isCovered = useStore(dialogs.covering) > 0;
  const box = useRef<HTMLDivElement>(null);
  const [still, setStill] = useState<Still | null>(null);

  const place = useEffectEvent((how: "show" | "resize") => {
    const { x, y, width, height } = box.current!.getBoundingClientRect();
    view[how]({ x, y, width, height }).catch(notices.fail);
  });
  const hide = useEffectEvent(() => void view.hide().catch(notices.fail));
  const takeStill = useEffectEvent(() => view.still().catch(() => null));

  useEffect(() => {
    if (!shown) return;
    const observer = new ResizeObserver(() => box.current && place("resize"));
    observer.observe(box.current!);
    // The box may move without changing its size.
    observer.observe(document.documentElement);
    return () => {
      observer.disconnect();
      hide();
    };
  }, [shown]);

  useEffect(() => {
    if (!shown) return;
    if (!isCovered) {
      setStill(null);
      return place("show");
    }
    let isWanted = true;
    void takeStill().then((taken) => {
      if (!isWanted) return;
      setStill(taken);
      hide();
    });
    return () => {
      isWanted = false;
    };
  }, [shown, isCovered]);

  return (
    <div ref={box} className="native-view">
      {still ? <img src={still.src} alt="" /> : children}
    </div>
  );
}
