/*
 * Checks which capability calls get a scheduled run's token and when that token is replaced.
 * `withRun` starts a run in "chat1" and fills the engine's answers with a line of chats below it;
 * `tokenFor` then sets what the engine says of message "m" and asks the service for a token. The
 * outcomes are a token, undefined for a call taken as the member's own, or a 503 when the origin
 * can't be told.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { MINUTE, openTaskDesk } from "./testing/task-desk.ts";

const input = { name: "tickets.create", body: { title: "Tea" } };
/**
 * `state` is spread last, so a test can replace the status or the input; with no arguments the
 * part matches the call that `tokenFor` makes.
 */
const message = (state = {}, tool = "execute_capability") => ({
  info: {},
  parts: [{ type: "tool", tool, callID: "c", state: { status: "running", input, ...state } }],
});
const UNKNOWN = { status: 503, code: "run_unknown" };

const renewed = async () => ({ ok: true, unattendedToken: "first" }) as const;

/** A going run in "chat1", with "below1" under it, "below2" under that, and so on. */
async function withRun(t: TestContext, renewMcpToken = renewed) {
  const mintUnattendedToken = t.mock.fn(async () => "second");
  const desk = await openTaskDesk(t, {
    renewMcpToken,
    mintUnattendedToken,
  });
  const { answers } = desk.engine;
  answers["GET /session/member"] = {};
  for (let depth = 1; depth <= 8; depth += 1) {
    answers[`GET /session/below${depth}`] = { parentID: depth > 1 ? `below${depth - 1}` : "chat1" };
  }
  const { id } = await desk.create();
  await desk.runNow(id);
  function tokenFor(sessionID: string, answer: unknown = message()) {
    answers[`GET /session/${sessionID}/message/m`] = answer;
    return desk.service.unattendedToken({ sessionID, messageID: "m", callID: "c", ...input });
  }
  return { desk, id, tokenFor, mintUnattendedToken };
}

test("only a call that the engine runs in or below a run's chat gets the run's token", async (t) => {
  const { desk, id, tokenFor } = await withRun(t);
  assert.equal(await tokenFor("chat1"), "first");
  assert.equal(await tokenFor("below7"), "first");
  // The first look finds the call pending, so the service waits and asks again; the second finds
  // it running.
  const looks = [message({ status: "pending" }), message()];
  assert.equal(await tokenFor("chat1", () => looks.shift()), "first");
  assert.equal(await tokenFor("member"), undefined);
  // With these answers the engine is not running this very call, though the chat is the run's, so
  // no token is given.
  for (const answer of [
    message({ input: { ...input, body: { title: "Coffee" } } }),
    message({ status: "completed" }),
    message({}, "bash"),
    Response.json({}, { status: 404 }),
  ]) {
    assert.equal(await tokenFor("chat1", answer), undefined);
  }
  desk.engine.emit("session.idle", { sessionID: "chat1" });
  await desk.ended(id);
  assert.equal(await tokenFor("chat1"), undefined);
});

test("a call whose origin can't be told is refused, not sent as the member's", async (t) => {
  const { desk, tokenFor } = await withRun(t);
  // The search upwards reaches "chat1" from "below7" but gives up one chat further down, and
  // giving up must not read as "no run above".
  await assert.rejects(tokenFor("below8"), UNKNOWN);
  await assert.rejects(tokenFor("unlisted"), UNKNOWN);
  await assert.rejects(tokenFor("chat1", Response.json({}, { status: 500 })), UNKNOWN);
  desk.config.workspaces.shift();
  await assert.rejects(tokenFor("chat1"), UNKNOWN);
});

test("a token is minted again after ten minutes, and kept when that fails", async (t) => {
  const { desk, tokenFor, mintUnattendedToken } = await withRun(t);
  // Exactly ten minutes counts as old. The first ask fails to mint and keeps "first" with its old
  // time, so the second ask mints again; the third finds "second" fresh, which makes two mints for
  // three asks.
  desk.now += 10 * MINUTE;
  mintUnattendedToken.mock.mockImplementationOnce(() => Promise.reject(new Error("offline")));
  for (const token of ["first", "second", "second"]) assert.equal(await tokenFor("chat1"), token);
  assert.equal(mintUnattendedToken.mock.callCount(), 2);
  desk.now -= 60 * MINUTE;
  await tokenFor("chat1");
  assert.equal(mintUnattendedToken.mock.callCount(), 3, "its age is unknown");
});

test("a run that began before the network was back gets its token at its first call", async (t) => {
  // Rejecting the renewal leaves the run going with a null token, so its first call has to mint
  // one.
  const offline = () => Promise.reject(new Error("offline"));
  const { tokenFor, mintUnattendedToken } = await withRun(t, offline);
  mintUnattendedToken.mock.mockImplementationOnce(offline);
  await assert.rejects(tokenFor("chat1"), { status: 503, code: "run_token_missing" });
  assert.equal(await tokenFor("chat1"), "second");
  assert.equal(await tokenFor("member"), undefined);
});
