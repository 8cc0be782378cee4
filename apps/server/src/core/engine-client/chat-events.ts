// Reads the engine's events that end a chat or its turn, or make it wait for the member.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { asTextList, textOf } from "@ombrelay/foundation/values/texts";

/** The name of the engine's error for a chat that was aborted, by whoever. */
export const ABORTED_ERROR_NAME = "MessageAbortedError";

export const isAbortedError = (error: unknown): boolean =>
  fieldsOf(error)["name"] === ABORTED_ERROR_NAME;

export type ChatEvent = { sessionID: string } & (
  | { kind: "idle" }
  | { kind: "deleted" }
  | { kind: "error"; error: Record<string, unknown> }
  | { kind: "question"; id: string; questions: string[] }
  | {
      kind: "permission";
      id: string;
      permission: string;
      patterns: string[];
      always: string[];
      metadata: unknown;
    }
);

/** Undefined for any other event. The engine reports one idle moment in two events. */
export function readChatEvent(event: unknown): ChatEvent | undefined {
  const { type, properties } = fieldsOf(event);
  const fields = fieldsOf(properties);
  const sessionID = textOf(fields["sessionID"]);
  if (!sessionID) return undefined;
  const id = textOf(fields["id"]) ?? "";
  switch (type) {
    case "session.idle":
      return { kind: "idle", sessionID };
    case "session.status":
      return fieldsOf(fields["status"])["type"] === "idle"
        ? { kind: "idle", sessionID }
        : undefined;
    case "session.deleted":
      return { kind: "deleted", sessionID };
    case "session.error":
      return { kind: "error", sessionID, error: fieldsOf(fields["error"]) };
    case "question.asked":
      return { kind: "question", sessionID, id, questions: questionsIn(fields["questions"]) };
    case "permission.asked":
      return {
        kind: "permission",
        sessionID,
        id,
        permission: textOf(fields["permission"]) ?? "",
        patterns: asTextList(fields["patterns"]) ?? [],
        always: asTextList(fields["always"]) ?? [],
        metadata: fields["metadata"],
      };
    default:
      return undefined;
  }
}

const questionsIn = (list: unknown): string[] =>
  Array.isArray(list) ? list.flatMap((item) => textOf(fieldsOf(item)["question"]) ?? []) : [];
