/*
 * Folds engine events over an empty transcript with applyEvent and looks at the messages and the
 * error that come out.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { EngineEvent, MessageInfo } from "../clients/engine-types.ts";
import { applyEvent } from "./transcript.ts";

const sessionID = "chat";
const message = (id: string, role: MessageInfo["role"]): EngineEvent => ({
  type: "message.updated",
  properties: { sessionID, info: { id, sessionID, role } },
});
const text = (messageID: string, id: string, text: string): EngineEvent => ({
  type: "message.part.updated",
  properties: { sessionID, part: { id, messageID, sessionID, type: "text", text } },
});

// The first text finds no message, so applyEvent makes one with the role "assistant" to hold it.
// The later message.updated replaces that info but keeps the parts. "Soup" has the same part id as
// "So", so it takes that place and "Bread" stays second.
test("an answer grows in place, also when its parts come before the message itself", () => {
  const { messages } = [
    text("answer", "first", "So"),
    text("answer", "second", "Bread"),
    message("answer", "assistant"),
    text("answer", "first", "Soup"),
  ].reduce(applyEvent, { messages: [] });
  const texts = messages.map(({ parts }) => parts.map((part) => "text" in part && part.text));
  assert.deepEqual(texts, [["Soup", "Bread"]]);
});

test("a turn's failure stays until the member's next message", () => {
  const error = { name: "UnknownError" };
  const failed = [
    { type: "session.error", properties: { sessionID, error } } as const,
    message("answer", "assistant"),
  ].reduce(applyEvent, { messages: [] });
  assert.equal(failed.error, error);
  // Only a message with the role "user" clears the error; the assistant's message above carried it
  // over.
  assert.equal(applyEvent(failed, message("next", "user")).error, undefined);
});
