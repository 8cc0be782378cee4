/*
 * Exercises the model and reasoning routes on a signed-in server whose cloud can be told to fail.
 * The setup helper asks for the model list first, and the reasoning answers are then checked
 * against what that request left known. Choices are sent through the same helper and read back by
 * way of the reasoning route. The cloud's faults and the access token provider belong to the
 * module rather than to one server, so the order of steps within a test matters.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { cloud, runSignedInServer } from "../agent/models/testing/signed-in-server.ts";
import { setBrivaneAccessTokenProvider } from "../core/desktop-slots/access-token.ts";

async function withModels(t: TestContext) {
  const server = await runSignedInServer(t);
  const { status, body } = await server.ask(`GET ${server.path}/brivane-models`);
  assert.equal(status, 200);
  const reasoning = `${server.path}/brivane-reasoning`;
  return {
    ...server,
    models: body["models"] as { id: string }[],
    levelsFor: async (modelId: string) =>
      (await server.ask(`GET ${reasoning}?modelId=${modelId}`)).body,
    choose: (body: object, as?: string) => server.ask(`POST ${reasoning}`, { body, as }),
  };
}

test("the window gets the organisation's models, and a failed answer leaves the last list known", async (t) => {
  const { ask, path, models, levelsFor } = await withModels(t);
  assert.ok(models.some(({ id }) => id === "zur-5.3-flash-cache"));
  for (const { fault, status, code } of [
    { fault: "not-json", status: 502, code: "upstream_error" },
    { fault: "drop", status: 502, code: "upstream_unreachable" },
    { fault: "status=403", status: 403, code: "stand_in_fault" },
    { fault: "token", status: 401, code: "invalid_token" },
  ]) {
    // A body that isn't JSON and a dropped connection both become 502, while the cloud's own 403
    // and 401 reach the window with their status.
    cloud.changeFaults(fault);
    const refused = await ask(`GET ${path}/brivane-models`);
    assert.deepEqual([refused.status, refused.body["code"]], [status, code]);
  }
  cloud.changeFaults("");
  // No model request has succeeded since the one in `withModels`, so these levels come from the
  // list known before the faults.
  assert.deepEqual((await levelsFor("zur-5.3-flash"))["levels"], ["low", "high", "max"]);

  setBrivaneAccessTokenProvider(null);
  assert.equal((await ask(`GET ${path}/brivane-models`)).body["code"], "not_signed_in");
  // The workspace is looked up first: even without a token, an unknown one gives 404 rather than
  // `not_signed_in`.
  assert.equal((await ask("GET /workspace/other/brivane-models")).status, 404);
});

test("a level is offered for a model that has it, and kept for a chat or for the app", async (t) => {
  const { choose, levelsFor } = await withModels(t);
  const none = { default: null, bySession: {} };
  for (const { modelId, levels } of [
    { modelId: "zur-5.3-udido", levels: ["high", "none"] },
    { modelId: "zur-5.3-plain", levels: [] },
    { modelId: "gone", levels: [] },
  ]) {
    // A model without levels and one that isn't listed answer alike, with an empty list, yet the
    // fallback is still given.
    assert.deepEqual(await levelsFor(modelId), { modelId, levels, fallback: "high", ...none });
  }

  // The blanks are trimmed off, so the choice is kept under `ses_1`.
  const chat = { sessionId: " ses_1 " };
  assert.deepEqual((await choose({ level: "low" })).body, { default: "low", session: null });
  const own = await choose({ level: " NONE", ...chat });
  assert.deepEqual(own.body, { default: "low", session: "none" });
  assert.deepEqual((await levelsFor(""))["bySession"], { ses_1: "none" });
  // Null takes away the chat's own level and leaves the app's "low" as it was.
  const cleared = await choose({ level: null, ...chat });
  assert.deepEqual(cleared.body, { default: "low", session: null });

  const refused = await choose({ level: "banana" });
  assert.deepEqual(
    [refused.status, refused.body["message"]],
    [400, "level must be null or one of: low, high, max, none"],
  );
});

test("the choices of the 200 chats last chosen for are kept", async (t) => {
  const { ask, choose, levelsFor } = await withModels(t);
  const chats = Array.from({ length: 200 }, (_, at) => [`ses_${at}`, "low"]);
  const ombrelay = { brivaneReasoning: { bySession: Object.fromEntries(chats) } };
  await ask("PATCH /app/config", { as: "window", body: { ombrelay } });
  await choose({ level: "high", sessionId: "ses_0" }); // keeps its place
  // That makes 201 chats, so the first in order, `ses_0`, drops out and `ses_1` leads.
  await choose({ level: "high", sessionId: "ses_new" });
  const kept = Object.keys((await levelsFor(""))["bySession"] as object);
  assert.deepEqual([kept.length, kept[0], kept.at(-1)], [200, "ses_1", "ses_new"]);
});
