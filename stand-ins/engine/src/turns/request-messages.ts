/** Turns a chat's stored messages into those of a model request. */
import type { Message, Part, ToolPart } from "../store/types.ts";

type Content = { type: "text"; text: string } | { type: "image_url"; image_url: { url: string } };
export type RequestMessage =
  | { role: "system"; content: string }
  | { role: "user"; content: string | Content[] }
  | {
      role: "assistant";
      content: string | null;
      tool_calls?: {
        id: string;
        type: "function";
        function: { name: string; arguments: string };
      }[];
    }
  | { role: "tool"; tool_call_id: string; content: string };
type File = { mime: string; url: string; filename?: string };

/**
 * One stored message may become none, one or several, hence the flatMap. `seesImages` decides
 * whether pictures are sent or only mentioned.
 */
export function toRequestMessages(messages: Message[], seesImages: boolean): RequestMessage[] {
  return messages.flatMap(({ info, parts }) => {
    // A summary stands for what the member and the model said, so it is told as the situation.
    const isTold = info.role === "user" || info.summary;
    return isTold ? userMessage(parts, seesImages) : assistantMessages(parts, seesImages);
  });
}

function userMessage(parts: Part[], seesImages: boolean): RequestMessage[] {
  const content = parts.flatMap((part): Content[] => {
    // Ignored and empty texts are left out. A message with nothing else disappears from the
    // request.
    if (part.type === "text" && !part.ignored && part.text)
      return [{ type: "text", text: part.text }];
    return part.type === "file" ? [fileContent(part, seesImages)] : [];
  });
  if (content.length === 0) return [];
  const texts = content.filter((item) => item.type === "text");
  // Files told as text count as text too, so "Look" with a text file attached becomes one string
  // with a blank line between. A single image makes the whole content a list.
  const isPlain = texts.length === content.length;
  return [
    { role: "user", content: isPlain ? texts.map(({ text }) => text).join("\n\n") : content },
  ];
}

function assistantMessages(parts: Part[], seesImages: boolean): RequestMessage[] {
  // Only texts and tool calls are told again; parts of other types, such as reasoning, stay out.
  const texts = parts.filter((part) => part.type === "text").map(({ text }) => text);
  const calls = parts.filter((part) => part.type === "tool");
  const content = texts.join("") || null;
  // Services refuse a message that says and does nothing.
  if (!content && calls.length === 0) return [];
  // The attachments of all calls are gathered into one message after the last result, because the
  // results must follow the assistant's message directly, without a user message between them.
  const files = calls.flatMap(({ state }) => state.attachments ?? []);
  // Each call gets exactly one result with the same id, whatever its state, since chat completion
  // services refuse calls that are left unanswered.
  return [
    {
      role: "assistant",
      content,
      ...(calls.length > 0 && {
        tool_calls: calls.map(({ callID, tool, state }) => ({
          id: callID,
          type: "function" as const,
          function: { name: tool, arguments: JSON.stringify(state.input) },
        })),
      }),
    },
    ...calls.map((call) => ({
      role: "tool" as const,
      tool_call_id: call.callID,
      content: resultOf(call),
    })),
    // A tool's answer is text alone; what it brought besides follows as a message.
    ...(files.length > 0
      ? [{ role: "user" as const, content: files.map((file) => fileContent(file, seesImages)) }]
      : []),
  ];
}

function resultOf({ state }: ToolPart) {
  // An empty output is replaced by words, so the model can tell that the call did finish.
  if (state.status === "completed") return state.output || "(no output)";
  // A call that is still pending or running, and so has no error, is told as stopped.
  return state.error || "The call was stopped before it was done.";
}

function fileContent({ mime, url, filename = "a file" }: File, seesImages: boolean): Content {
  if (mime.startsWith("image/") && seesImages) return { type: "image_url", image_url: { url } };
  const text = mime.startsWith("text/") || mime === "application/json" ? textIn(url) : undefined;
  // Compared with undefined, because an empty text file is still shown, with nothing inside it.
  if (text !== undefined)
    return { type: "text", text: `<file name="${filename}">\n${text}\n</file>` };
  return { type: "text", text: `(${filename}, ${mime}, is attached but can't be shown here.)` };
}

function textIn(url: string) {
  // Only data addresses match; any other gives undefined and is merely mentioned.
  // `data:text/plain;base64,SGk=` gives "Hi", and `data:text/plain,a%20b` gives "a b".
  const match = /^data:[^,]*?(;base64)?,(.*)$/s.exec(url);
  if (!match) return undefined;
  return match[1] ? Buffer.from(match[2]!, "base64").toString() : decodeURIComponent(match[2]!);
}
