/*
 * Sends model calls through a running signed-in server and checks what the caller gets back: the
 * model's name, the form of a stream, the reasoning level and the refusals. Each test starts a
 * server of its own with `runSignedInServer` and talks to it through `ask`. The cloud behind the
 * servers is shared by the whole module, so a test that changes its faults has to put them back.
 * Where the organisation's models matter, they are asked for before the chat.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { cloud, runSignedInServer } from "../agent/models/testing/signed-in-server.ts";
import { startRecordingEngine } from "../core/engine-client/testing/recording-engine.ts";
import { REMOTE_ADDRESS_HEADER } from "../core/http/listener.ts";

const CHAT = "POST /brivane/v1/chat/completions";
const question = {
  model: "zur-5.3-flash",
  max_tokens: 32_000,
  messages: [{ role: "user", content: "hello" }],
};

test("a chat reaches the model API as the member's, with the organisation's models known", async (t) => {
  const { ask, path } = await runSignedInServer(t);
  await ask(`GET ${path}/brivane-models`);
  // A forged address header must be ignored: only the connection says where a call comes from.
  const headers = { "x-ombrelay-agent": "ombrelay", [REMOTE_ADDRESS_HEADER]: "192.168.1.7" };
  const { status, body } = await ask(CHAT, { body: question, headers });
  assert.deepEqual([status, body["model"]], [200, "zur-5.3-flash-cache"]);
  const streamed = await ask(CHAT, { body: { ...question, stream: true }, headers });
  assert.equal(streamed.headers.get("content-type"), "text/event-stream");
  // The `s` flag lets the pattern run across the line breaks between events: the usage has to come
  // before the closing `[DONE]`, and nothing may follow that.
  assert.match(String(streamed.body), /^data: \{.*"usage":.*data: \[DONE\]\n\n$/s);
});

test("a sub-agent works at the level that the member chose for its chat", async (t) => {
  const { ask, path, config } = await runSignedInServer(t);
  // The sub-agent's chat has a parent and the other chat has none, so the search upwards finds
  // `ses_top` from the first alone.
  const { baseUrl } = await startRecordingEngine(t, {
    "GET /session/ses_sub": { parentID: "ses_top" },
    "GET /session/ses_other": {},
  });
  const [project] = config.workspaces;
  Object.assign(project!, { baseUrl });
  // `chatWithLevel` asks an engine for a chat's parents only if `engineInstances` knows it, so the
  // recording engine has to be registered for the first project.
  config.engineInstances.begin(baseUrl, project!.path);
  await ask(`GET ${path}/brivane-models`);
  const choice = { level: "none", sessionId: "ses_top" };
  assert.equal((await ask(`POST ${path}/brivane-reasoning`, { body: choice })).status, 200);

  const body = {
    model: "zur-5.3-udido",
    messages: [{ role: "user", content: "list the files" }],
    tools: [{ function: { name: "list" } }],
  };
  const reasons = async (chat: string) => {
    const headers = { "x-ombrelay-agent": "general", "x-ombrelay-session": chat };
    const answer = await ask(CHAT, { body, headers });
    return JSON.stringify(answer.body).includes("reasoning_content");
  };
  // No level was stored for either chat. `ses_sub` takes "none" from `ses_top` and gets no
  // reasoning; `ses_other` has nobody above it and still reasons.
  assert.deepEqual(await Promise.all(["ses_sub", "ses_other"].map(reasons)), [false, true]);
});

test("a viewer has no models, and an organisation that isn't the member's none either", async (t) => {
  // The other organisation matters only to the last case: the viewer and the unknown token are
  // turned away by `authorize`, whatever the organisation.
  const { ask } = await runSignedInServer(t, "org-other");
  const { body } = await ask("POST /tokens", { as: "host", body: { scope: "viewer" } });
  for (const { as, status, code } of [
    { as: String(body["token"]), status: 403, code: "forbidden" },
    { as: "nobody", status: 401, code: "unauthorized" },
    { as: "client", status: 403, code: "not_a_member" },
  ]) {
    const refused = await ask(CHAT, { as, body: question });
    const { error, reference } = refused.body as { error: { code: string }; reference?: string };
    assert.deepEqual([refused.status, error.code], [status, code]);
    // The engine would retry a body whose reference happens to contain "429" or "500".
    assert.equal(reference ?? null, null);
    assert.match(String(refused.headers.get("x-request-id")), /^[0-9a-f]{32}$/);
  }
});

test("the engine learns of a used-up quota without a number that reads as a status", async (t) => {
  const { ask } = await runSignedInServer(t);
  cloud.changeFaults("quota");
  // Without this, the quota fault would stay on for whatever test uses the shared cloud next.
  t.after(() => cloud.changeFaults(""));
  const { status, body } = await ask(CHAT, { body: question });
  assert.deepEqual([status, body["reference"]], [400, null]);
});
