/*
 * Feeds hand-made stream bytes to the watchers through read and end, with no server or model, and
 * checks the log lines and files that result. The logged chats and the number in a saved file's
 * name are kept in taps.ts for the whole process, so the order of the calls decides what is
 * expected.
 */
import assert from "node:assert/strict";
import { mkdtemp, readdir, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { logEvalCall, saveEvalBody, watchFirstRequest } from "./taps.ts";

const STREAM = new Response(null, { headers: { "content-type": "text/event-stream" } });
const asked = { role: "user", content: "hello" };
/** The usage event at the very end of a stream. */
const usage = (tokens?: number) => Buffer.from(`data: {"usage":{"prompt_tokens":${tokens}}}`);

test("a chat's first request is logged once, with a warning when it is too large", () => {
  const lines: unknown[] = [];
  const request = (
    chat: string,
    tokens: number | undefined,
    messages = [asked],
    answer = STREAM,
  ) => {
    const body = { tools: [{}, {}], messages };
    const log = (...line: unknown[]) => void lines.push(line);
    const watcher = watchFirstRequest({ chat, body, answer, log });
    // The usage bytes carry no closing blank line, so the event is completed only by what end
    // feeds in.
    watcher?.read(usage(tokens));
    watcher?.end("whole");
  };
  request("ses_a", 5, [asked, asked]); // goes on with a chat of an earlier run
  // The event then reads "prompt_tokens":undefined, which is not JSON. No size is counted, and the
  // chat stays unmarked for the later calls.
  request("ses_a", undefined);
  request("ses_a", 5, [asked], Response.json({}));
  // Exactly at the limit, which is still info because the comparison is strict; 32001 below warns.
  request("ses_a", 32_000);
  request("ses_a", 32_000);
  request("ses_b", 32_001);
  const numbers = (chat: string, size: number) => ({
    "session.id": chat,
    "prompt.tokens": size,
    "tools.count": 2,
  });
  assert.deepEqual(lines, [
    [
      "info",
      "First request of chat ses_a: 32000 prompt tokens, tools: 2.",
      numbers("ses_a", 32_000),
    ],
    [
      "warn",
      "First request of chat ses_b: 32001 prompt tokens, tools: 2, over the 32000 the 64k window floor assumes.",
      numbers("ses_b", 32_001),
    ],
  ]);
});

test("a test build keeps a line of each call, and what was sent, inside the folder named", async (t) => {
  const folder = await mkdtemp(join(tmpdir(), "model-calls-"));
  t.after(() => rm(folder, { recursive: true }));
  const [file, bodies] = [join(folder, "calls"), join(folder, "bodies")];
  const call = { chat: "../../ses", agent: "a%2Fb", sent: Buffer.from("{}") };

  // The line is written when [DONE] is read, so the later end must not add another. Counts the
  // stream never reported stay null.
  const watcher = logEvalCall(file, call, STREAM);
  watcher?.read(usage(7));
  watcher?.read(Buffer.from("\n\ndata: [DONE]\n\n"));
  watcher?.end("whole");
  assert.equal(
    await readFile(file, "utf8"),
    '{"session":"../../ses","agent":"a%2Fb","status":200,"requestBytes":2,"prompt":7,"cached":null,"completion":null}\n',
  );

  // Slashes in the chat become underscores while dots stay, so "../../ses" is saved as ".._.._ses"
  // in the folder.
  saveEvalBody(bodies, call);
  saveEvalBody(bodies, { ...call, chat: null });
  assert.deepEqual(await readdir(bodies), [".._.._ses-0001-a%2Fb.json", "none-0002-a%2Fb.json"]);
  assert.equal(await readFile(join(bodies, "none-0002-a%2Fb.json"), "utf8"), "{}");
});
