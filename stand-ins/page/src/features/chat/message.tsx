/*
 * Draws one message as a row of parts, each by its type: the member's text as it was written, the
 * agent's as Markdown, and files, tool calls and reasoning in forms of their own. An error of the
 * message follows its parts. Conversation uses TurnError too, for an error that the last message
 * doesn't carry.
 */
import Paperclip from "lucide-react/icons/paperclip";
import { memo } from "react";
import type { EngineError, Message, Part } from "../../clients/engine-types.ts";
import { ErrorText } from "../../ui/errors.tsx";
import { Chip } from "../../ui/layout.tsx";
import { Markdown } from "../../ui/markdown.tsx";
import { Fold, ToolCall } from "./tool-call.tsx";

type Props = { message: Message; projectId: string };

/**
 * Thanks to `memo`, a growing reply doesn't draw the whole chat again. This works only as long as
 * an unchanged message keeps the same object.
 */
export const MessageView = memo(({ message: { info, parts }, projectId }: Props) => {
  const shown = parts.filter((part) => !(part.type === "text" && part.synthetic));
  // A message of synthetic text alone leaves no empty box, but one with an error is kept to show
  // it.
  if (shown.length === 0 && !info.error) return null;
  const isOwn = info.role === "user";
  return (
    <article className={isOwn ? "message own" : "message"} aria-label={isOwn ? "You" : "Agent"}>
      {shown.map((part) => (
        <PartView key={part.id} part={part} isOwn={isOwn} projectId={projectId} />
      ))}
      {info.error && <TurnError error={info.error} />}
    </article>
  );
});

function PartView({ part, isOwn, projectId }: { part: Part; isOwn: boolean; projectId: string }) {
  switch (part.type) {
    case "text":
      return isOwn ? <p>{part.text}</p> : <Markdown text={part.text} />;
    case "file":
      return <Chip icon={<Paperclip />} label={part.filename ?? "File"} />;
    case "tool":
      return <ToolCall part={part} projectId={projectId} />;
    case "reasoning":
      return (
        <Fold summary="Reasoning">
          <Markdown text={part.text} />
        </Fold>
      );
  }
}

export function TurnError({ error }: { error: EngineError }) {
  // A stopped turn arrives as an error with this name, and gets a quiet line instead of an error's
  // look.
  if (error.name === "MessageAbortedError") return <p className="soft small">Stopped.</p>;
  return <ErrorText error={error.data?.message ?? error.message ?? error.name} />;
}
