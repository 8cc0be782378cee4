/*
 * Feeds differently spelled methods and paths to `readEngineRequest` and checks the fields it
 * derives, then the two helpers that take its result. Doubled or encoded slashes, capitals,
 * escapes and a ";" tail must lead to the same ids and actions as the plain spelling.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { chatPostOf, deletedChatOf, readEngineRequest, TURN_ACTIONS } from "./engine-request.ts";

test("a request is understood however the engine's path is spelled", () => {
  for (const [method, path, chat, action] of [
    ["POST", "/opencode/session/ses_A/message", "ses_A", "message"],
    ["post", "/opencode/Session//ses_A/REVERT;x=1", "ses_A", "revert"],
    ["POST", "/opencode//session%2Fses_A/unrevert/", "ses_A", "unrevert"],
    ["POST", "/opencode/session/ses_A/revert/extra", "ses_A", "revert/extra"],
    ["DELETE", "/opencode//session/ses%5fA/", "ses_A", ""],
    ["GET", "/opencode/session/ses_A/%ff/%6dessage", "ses_A", "%ff/message"],
    ["POST", "/opencode/session", undefined, ""],
    ["POST", "/opencode", undefined, ""],
  ] as const) {
    const asked = readEngineRequest(method, path);
    // The id keeps its case while the action is lowered, so "REVERT;x=1" gives "revert" beside
    // "ses_A". In "%ff/%6dessage" the invalid %ff makes the full decoding throw, and the fallback
    // still turns %6d into "m".
    assert.deepEqual([asked.chat, asked.action], [chat, action], path);
    assert.equal(chatPostOf(asked, TURN_ACTIONS), action === "message" ? chat : undefined);
    assert.equal(deletedChatOf(asked), method === "DELETE" ? chat : undefined);
  }
});

test("a reply is traced to its permission request", () => {
  for (const path of [
    "/opencode/permission/per_A/reply",
    "/opencode//PERMISSION%2Fper_A/repl%79",
    "/opencode/session/ses_1/permissions/per_A;x",
    "/opencode/session/ses%3B1/permissions/per_A",
    "/opencode/api/session/ses_1/permission/per_A/reply",
  ]) {
    assert.equal(readEngineRequest("POST", path).permission, "per_A", path);
  }
  assert.equal(readEngineRequest("GET", "/opencode/permission").permission, undefined);
  assert.equal(readEngineRequest("POST", "/opencode/session/s/message").permission, undefined);
});

test("the engine gets nothing that wasn't read", () => {
  // The cut at the first ";" comes before decoding and takes "/permissions/b" along.
  const { sentPath, path } = readEngineRequest("POST", "/opencode//Session%2Fa;x/permissions/b");
  assert.deepEqual([sentPath, path], ["//Session%2Fa", "/Session/a"]);
});
