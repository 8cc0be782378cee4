// A call of the agent's `execute_capability` tool, as the engine plugin posts it.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textOf } from "@ombrelay/foundation/values/texts";
import type { ToolResult } from "../../../agent/connectors/capability-calls.ts";
import { ApiError } from "../../../core/http/errors.ts";
import type { DraftAttachment } from "../attachments/draft-facts.ts";

export type CapabilityCall = {
  name: string;
  body: Record<string, unknown>;
  /** The engine's ids of the chat, the agent's message and the tool call. */
  sessionID?: string;
  messageID?: string;
  callID?: string;
  /** Asks only for the inputs that an attach call would send. */
  preview: boolean;
};

/** Undefined without the engine's ids. A model may count its calls anew in each chat. */
export function callKeyOf({ sessionID, messageID, callID }: CapabilityCall): string | undefined {
  const ids = [sessionID, messageID, callID];
  return ids.includes(undefined) ? undefined : ids.join("\0");
}

/** The rail as one call reaches it. */
export type RailConnection = {
  /** Runs the call's capability. */
  run(inputs: object): Promise<ToolResult>;
  /** A mail draft's attachments, through the same connection; undefined when they can't be read. */
  readDraft(messageId: string): Promise<DraftAttachment[] | undefined>;
};

export function capabilityCallOf(posted: unknown): CapabilityCall {
  const { name, body, sessionID, messageID, callID, preview } = fieldsOf(posted);
  if (typeof name !== "string" || name === "") {
    throw new ApiError(400, "invalid_request", "Name the capability to run.");
  }
  return {
    name,
    body: fieldsOf(body),
    sessionID: textOf(sessionID),
    messageID: textOf(messageID),
    callID: textOf(callID),
    preview: preview === true,
  };
}
