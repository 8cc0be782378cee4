/*
 * Runs askForLabel against a signed-in test server, recording each upstream body before passing it
 * on. The three calls depend on their order: the first fails while no model facts are known, the
 * second succeeds after the models route has been asked, and the third rejects because isWanted
 * now answers false.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { runSignedInServer } from "../../agent/models/testing/signed-in-server.ts";
import { PROMPT_SECTIONS } from "../../agent/prompts/section-texts.ts";

// Loaded only now: the import above sets the model API's address, which this module reads as it loads.
const { askForLabel } = await import("./label-call.ts");

test("the labelling instructions reach the organisation's small model, once the models are known", async (t) => {
  const { ask, config, path } = await runSignedInServer(t);
  const sent: { model: string; messages: unknown[] }[] = [];
  const recording: Parameters<typeof askForLabel>[1] = (url, options) => {
    sent.push(JSON.parse(Buffer.from(options?.body as Uint8Array).toString()));
    return fetch(url, { ...options, dispatcher: undefined } as RequestInit);
  };
  const request = "Jobs already counted for this chat: none.\nTranslate this into Swedish";
  await assert.rejects(
    askForLabel(config, recording, request, () => true),
    /not known yet/,
  );

  await ask(`GET ${path}/brivane-models`);
  assert.deepEqual(JSON.parse(String(await askForLabel(config, recording, request, () => true))), {
    jobs: ["translate"],
  });
  // The member has left meanwhile.
  await assert.rejects(askForLabel(config, recording, request, () => false));
  // One entry for three calls: the first throws before a request is built, and the third gets no
  // token, so neither reaches the recording fetch.
  assert.deepEqual(
    sent.map(({ model, messages }) => [model, messages[0]]),
    [["zur-5.3-flash-cache", { role: "system", content: PROMPT_SECTIONS["usage-job-label"] }]],
  );
});
