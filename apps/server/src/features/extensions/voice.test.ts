import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { runServer } from "../../testing/running-server.ts";
import { standInForOpenAi } from "./testing/openai.ts";

/**
 * The default answer holds a usable secret, so a test that looks only at the requests needn't set
 * one.
 */
async function voiceServer(t: TestContext) {
  const openAi = await standInForOpenAi(t);
  openAi.answer = { status: 200, body: { client_secret: "secret" } };
  const { ask } = await runServer(t);
  return {
    openAi,
    open: (body: unknown = {}) => ask("POST /voice/realtime/session", { as: "host", body }),
    save: (variables: Record<string, string>) => {
      const entries = Object.entries(variables).map(([key, value]) => ({ key, value }));
      return ask("PUT /env", { as: "host", body: { entries } });
    },
  };
}

test("a session is set up with the chat's transcript, and only its secret is told", async (t) => {
  const { openAi, open, save } = await voiceServer(t);
  await save({ OPENAI_API_KEY: "sk-member" });
  openAi.answer = { status: 200, body: { client_secret: { value: "secret", expires_at: 7 } } };
  const model = "gpt-realtime-2";
  const tools = ["ombrelay_snapshot", "ombrelay_list_actions", "ombrelay_execute_action"];
  // A model of 7 isn't a string, so the default applies. The transcript's leading space goes
  // before the cut to 6000; otherwise only 5999 letters would be left for the pattern below.
  assert.deepEqual((await open({ model: 7, sessionContext: ` ${"a".repeat(10_000)}` })).body, {
    ok: true,
    clientSecret: "secret",
    expiresAt: 7,
    model,
    transcriptionModel: "gpt-4o-transcribe",
    tools,
  });
  await open({ model: " other ", sessionContext: " " });

  const [first, second] = openAi.asked as { body: { session: { instructions: string } } }[];
  assert.partialDeepStrictEqual(first, {
    path: "/v1/realtime/client_secrets",
    authorization: "Bearer sk-member",
    body: { session: { type: "realtime", model, tools: tools.map((name) => ({ name })) } },
  });
  // The back-reference `\1` requires the end mark that the heading announces to be the very last
  // line, right after exactly 6000 letters.
  assert.match(
    first!.body.session.instructions,
    /# Current Session Context[^#]*"(END \w+)"\.\n\na{6000}\n\1$/,
  );
  assert.partialDeepStrictEqual(second, { body: { session: { model: "other" } } });
  assert.doesNotMatch(second!.body.session.instructions, /Session Context/);
});

test("the member's saved key goes before what the server inherited", async (t) => {
  const { openAi, open, save } = await voiceServer(t);
  // The machine running the test may have keys of its own, which would hide the missing-key error.
  delete process.env["OMBRELAY_OPENAI_REALTIME_API_KEY"];
  delete process.env["OPENAI_REALTIME_API_KEY"];
  delete process.env["OPENAI_API_KEY"];
  const missing = await open();
  assert.deepEqual([missing.status, missing.body["code"]], [400, "openai_api_key_missing"]);

  process.env["OPENAI_REALTIME_API_KEY"] = "inherited";
  await open();
  // A blank saved variable counts as not saved, yet the other saved name still beats the inherited
  // one.
  await save({ OPENAI_REALTIME_API_KEY: " ", OPENAI_API_KEY: "saved" });
  await open();
  await save({ OPENAI_REALTIME_API_KEY: "voice" });
  await open();
  // Four sessions were asked for but only three requests arrived: without a key, OpenAI isn't
  // called.
  assert.deepEqual(
    openAi.asked.map(({ authorization }) => authorization),
    ["Bearer inherited", "Bearer saved", "Bearer voice"],
  );
});

test("the answers of OpenAI are told apart", async (t) => {
  const { openAi, open, save } = await voiceServer(t);
  await save({ OPENAI_API_KEY: "sk-member" });
  for (const { answer, status = 200, told } of [
    { answer: { client_secret: "secret" }, told: { clientSecret: "secret", expiresAt: null } },
    { answer: { value: "secret" }, told: { clientSecret: "secret", expiresAt: null } },
    { answer: { client_secret: {} }, told: { code: "openai_realtime_invalid_response" } },
    { answer: "secret", told: { code: "openai_realtime_invalid_response" } },
    {
      answer: { error: { message: "No credit" } },
      status: 402,
      told: { code: "openai_realtime_failed", message: "No credit" },
    },
    { answer: "", status: 403, told: { code: "openai_realtime_failed", message: "Forbidden" } },
  ]) {
    // A string goes out as it is, so "secret" arrives as invalid JSON. The empty 403 has no
    // message of its own, which leaves the status text, "Forbidden".
    openAi.answer = { status, body: answer };
    assert.partialDeepStrictEqual((await open()).body, told, JSON.stringify(answer));
  }
  openAi.answer = "offline";
  assert.match(String((await open()).body["message"]), /Check your internet connection/);
});
