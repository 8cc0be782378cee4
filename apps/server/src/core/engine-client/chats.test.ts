/*
 * Feeds raw engine answers to the chat builders and checks what they return or throw. The shared
 * fixtures are valid but carry extra fields, so comparing whole values shows that a builder hands
 * back its input as it came. Rows of broken values then share one assertion on the error's fields.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  buildSession,
  buildSessionMessages,
  buildSessionSnapshot,
  buildSessionStatuses,
} from "./chats.ts";

/**
 * No schema names `seen` or `color`, and a null title is allowed, so this chat must come through
 * unchanged.
 */
const chat = { id: "ses_1", title: null, time: { created: 1, seen: 2 }, color: "red" };
const part = { id: "prt_1", messageID: "msg_1", sessionID: "ses_1", text: "Hello" };
const message = { info: { id: "msg_1", sessionID: "ses_1", role: "user" }, parts: [part], cost: 0 };

test("A snapshot keeps what a newer engine adds, and a chat not listed as busy is idle", () => {
  const todos = [{ content: "Read", status: "pending", priority: "high", id: "1" }];
  const answers = { session: chat, todos };
  assert.deepEqual(buildSessionSnapshot({ ...answers, statuses: {} }), {
    ...answers,
    status: { type: "idle" },
  });
  // Statuses don't pass extras through: `since` is dropped, because the parsed copy is used. The
  // entry is found by the chat's id, `ses_1`.
  const statuses = { ses_1: { type: "busy", since: 3 } };
  assert.deepEqual(buildSessionSnapshot({ ...answers, statuses }).status, { type: "busy" });
});

// In the messages row, element 0 is valid and element 1 isn't, so the path starts with 1: one bad
// element refuses the whole list.
for (const { build, value, label, path } of [
  { build: buildSession, value: { ...chat, title: 5 }, label: "session", path: ["title"] },
  {
    build: buildSessionMessages,
    value: [message, { ...message, parts: [{ ...part, messageID: undefined }] }],
    label: "session messages",
    path: [1, "parts", 0, "messageID"],
  },
  {
    build: buildSessionStatuses,
    value: { ses_1: { type: "retry", message: "Busy", next: 1 } },
    label: "session statuses",
    path: ["ses_1", "attempt"],
  },
  {
    build: buildSessionStatuses,
    value: { ses_1: { type: "asleep" } },
    label: "session statuses",
    path: ["ses_1", "type"],
  },
]) {
  test(`A broken answer is refused, naming ${path.join(".")} of the ${label}`, () => {
    assert.throws(
      () => build(value),
      (error: { status: number; code: string; message: string; details: { issues: object[] } }) => {
        assert.equal(error.status, 502);
        assert.equal(error.code, "opencode_invalid_response");
        assert.equal(error.message, `OpenCode returned invalid ${label}`);
        assert.deepEqual(
          error.details.issues.map((issue) => "path" in issue && issue.path),
          [path],
        );
        // `assert.throws` fails unless its validating function returns true.
        return true;
      },
    );
  });
}
