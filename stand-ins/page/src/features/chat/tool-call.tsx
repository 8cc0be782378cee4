/*
 * Draws one tool call of a chat as a line that opens onto its input and result. The words on that
 * line come from `describeCall`, and `Fold` keeps the rest undrawn until it is opened. Cards that
 * features put in the `toolCards` slot for the same tool name come after the fold, so they show
 * while it is closed.
 */
import { shownText } from "@ombrelay/types/shown-text";
import ChevronRight from "lucide-react/icons/chevron-right";
import { type ReactNode, useState } from "react";
import { useApp } from "../../app/context.ts";
import type { ToolCardProps } from "../../app/feature.ts";
import { Slot } from "../../frame/slot.tsx";
import { Spinner } from "../../ui/button.tsx";
import { Badge } from "../../ui/layout.tsx";
import { describeCall, shortened } from "./tool-words.ts";

export function ToolCall({ part, projectId }: ToolCardProps) {
  const cards = useApp()
    .slot("toolCards")
    .filter(({ tool }) => tool === part.tool);
  const { verb, subject, refusal, result } = describeCall(part);
  const { status, input } = part.state;
  // A refusal's badge replaces "Failed", so a refused call with the status "error" gets one badge
  // and not two.
  const summary = (
    <>
      <span>{verb}</span>
      {subject && <code className="clip">{shownText(shortened(subject))}</code>}
      {(status === "pending" || status === "running") && <Spinner />}
      {refusal && <Badge tone="warning">{refusal}</Badge>}
      {!refusal && status === "error" && <Badge tone="danger">Failed</Badge>}
    </>
  );
  return (
    <>
      <Fold summary={summary}>
        <pre className="code soft">{shownText(JSON.stringify(input, null, 2))}</pre>
        {result && <pre className="code">{shownText(result)}</pre>}
      </Fold>
      <Slot views={cards.map(({ View }) => View)} props={{ part, projectId }} />
    </>
  );
}

/** One line that opens. Its content, which can be long, is drawn only then. */
export function Fold({ summary, children }: { summary: ReactNode; children: ReactNode }) {
  // Follows the `details` element, which the browser opens and closes by itself. Without
  // `onToggle` the content would never be drawn.
  const [isOpen, setOpen] = useState(false);
  return (
    <details className="fold" onToggle={({ currentTarget }) => setOpen(currentTarget.open)}>
      <summary className="line">
        <ChevronRight />
        {summary}
      </summary>
      {isOpen && <div className="stack">{children}</div>}
    </details>
  );
}
