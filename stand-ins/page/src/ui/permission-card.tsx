import { shownText } from "@ombrelay/types/shown-text";
import ShieldQuestion from "lucide-react/icons/shield-question-mark";
import type { ReactNode } from "react";
import type { PermissionReply } from "../clients/engine-types.ts";
import { Button } from "./button.tsx";
import { Card } from "./layout.tsx";

type Props = {
  title: string;
  reply(reply: PermissionReply): Promise<void>;
  /** What "Always allow" means here; without it that button is left out. */
  always?: string | undefined;
  children?: ReactNode;
};

/**
 * A question for permission with its buttons. The children show what is asked for, which passes
 * `shownText` first.
 */
export const PermissionCard = ({ title, reply, always, children }: Props) => (
  <Card
    title={title}
    icon={ShieldQuestion}
    actions={
      <>
        <Button onClick={() => reply("reject")}>Deny</Button>
        <Button look="primary" onClick={() => reply("once")}>
          Allow
        </Button>
        {always && <Button onClick={() => reply("always")}>Always allow</Button>}
      </>
    }
  >
    {children}
    {always && <p className="soft small">“Always allow”: {shownText(always)}</p>}
  </Card>
);
