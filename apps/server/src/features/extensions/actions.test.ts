import assert from "node:assert/strict";
import { symlinkSync } from "node:fs";
import { mkdir, readdir, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { runServer } from "../../testing/running-server.ts";
import { standInForOpenAi } from "./testing/openai.ts";

const KEY = "sk-member";
const PNG = Buffer.from("an image");

const extensionId = "openai-image-generation";

/** A server whose project is "site", and OpenAI's stand-in with an image ready. */
async function imageServer(t: TestContext) {
  // findOpenAiKey falls back to these variables, so a key in the environment of whoever runs the
  // tests would hide a missing saved one.
  delete process.env["OPENAI_API_KEY"];
  delete process.env["OMBRELAY_OPENAI_IMAGE_API_KEY"];
  const openAi = await standInForOpenAi(t);
  openAi.answer = { status: 200, body: { data: [{ b64_json: PNG.toString("base64") }] } };
  const server = await runServer(t);
  const call = (body: unknown) => server.ask("POST /experimental/extensions/call", { body });
  const saveKey = (value: string) =>
    server.ask("PUT /env", { as: "host", body: { key: "OPENAI_API_KEY", value } });
  await saveKey(KEY);
  return {
    ...server,
    openAi,
    call,
    saveKey,
    draw: (args: object, context?: object) =>
      call({ extensionId, action: "image_generate", args, context }),
    artifacts: join(server.site, "artifacts"),
  };
}

test("a client learns of the actions, and a call of any other is refused", async (t) => {
  const { ask, call } = await imageServer(t);
  const actionsOf = async (query: string) => {
    const { body } = await ask(`GET /experimental/extensions/actions?${query}`);
    return (body["actions"] as { action: string }[]).map(({ action }) => action);
  };
  // The `%20` on either side decodes to a blank, which the listing trims before it compares.
  assert.deepEqual(await actionsOf(`extensionId=%20${extensionId}%20`), [
    "status",
    "image_generate",
  ]);
  assert.deepEqual(await actionsOf(""), ["status", "image_generate"]);
  assert.deepEqual(await actionsOf("extensionId=other"), []);

  // A blank action counts as absent and gives 400. The upper-case id is well formed but matches
  // nothing, since ids are compared with their case, and so gives 404.
  for (const { body, status, code } of [
    { body: [], status: 400, code: "invalid_payload" },
    { body: { extensionId, action: " " }, status: 400, code: "invalid_payload" },
    {
      body: { extensionId: extensionId.toUpperCase(), action: "status" },
      status: 404,
      code: "extension_action_not_found",
    },
  ]) {
    const refused = await call(body);
    assert.deepEqual([refused.status, refused.body["code"]], [status, code]);
  }
});

// The first prompt ends up as `a-red-fox-at-dawn-` before its last hyphen is stripped. The second
// has no Latin letter or digit, so the fallback name is used. In the third the filename outranks
// the prompt, and its dots and slashes can't lead out of the folder.
for (const { args, name } of [
  { args: { prompt: " A Red Fox, at Dawn! " }, name: "a-red-fox-at-dawn" },
  { args: { prompt: "狐" }, name: "ombrelay-image" },
  { args: { prompt: "fox", filename: "../../Brief № 2" }, name: "brief-2" },
]) {
  test(`${JSON.stringify(args)} becomes the project's ${name}.png`, async (t) => {
    const { draw, openAi, artifacts, config } = await imageServer(t);
    // No workspace holds this directory, so the image goes to the first one. `more` shows that the
    // context comes back whole, with fields that no action reads.
    const context = { directory: "/elsewhere", more: 1 };
    const path = `artifacts/${name}.png`;
    assert.deepEqual((await draw(args, context)).body, {
      ok: true,
      extensionId,
      action: "image_generate",
      path,
      result: {
        path,
        bytes: PNG.byteLength,
        model: "gpt-image-2",
        workspaceId: config.workspaces[0]?.id,
      },
      context,
    });
    // The exact listing also proves that no temporary file stays beside the image.
    assert.deepEqual(await readdir(artifacts), [`${name}.png`]);
    assert.deepEqual(await readFile(join(artifacts, `${name}.png`)), PNG);
    // OpenAI gets the prompt as written, only trimmed. The filename isn't sent.
    assert.deepEqual(openAi.asked, [
      {
        path: "/v1/images/generations",
        authorization: `Bearer ${KEY}`,
        body: { model: "gpt-image-2", prompt: args.prompt.trim() },
      },
    ]);
  });
}

test("images of one name lie side by side, and never replace a file of the member's", async (t) => {
  const { draw, artifacts } = await imageServer(t);
  await mkdir(artifacts);
  await writeFile(join(artifacts, "logo.png"), "the member's own");
  // Both draws run at once and both find `logo.png` taken. They then compete for `logo-2.png`, and
  // the loser moves on to `logo-3.png`. Which prompt wins isn't fixed, hence the sorting.
  const drawn = ["a fox", "a crow"].map((prompt) => draw({ prompt, filename: "logo" }));
  const paths = (await Promise.all(drawn)).map(({ body }) => body["path"]).sort();
  assert.deepEqual(paths, ["artifacts/logo-2.png", "artifacts/logo-3.png"]);
  assert.deepEqual((await readdir(artifacts)).sort(), ["logo-2.png", "logo-3.png", "logo.png"]);
  assert.equal(await readFile(join(artifacts, "logo.png"), "utf8"), "the member's own");
});

test("an image lands where the caller works, and only in a project that is there", async (t) => {
  const { draw, openAi, config, folder, site } = await imageServer(t);
  const [first] = config.workspaces;
  const other = join(folder, "other");
  await mkdir(join(other, "sub"), { recursive: true });
  // The remote workspace comes first and its path encloses `other`, so it would be chosen if its
  // type weren't considered.
  config.workspaces.unshift({ ...first!, id: "remote", workspaceType: "remote", path: folder });
  config.workspaces.push({ ...first!, id: "other", path: other });
  config.authorizedRoots.push(other);
  const placeFor = async (context: object) => {
    const { result, code } = (await draw({ prompt: "fox" }, context)).body;
    return (result as { workspaceId: string } | undefined)?.workspaceId ?? code;
  };
  // A blank directory counts as none, so the worktree decides, and a subfolder of the project is
  // enough.
  assert.equal(await placeFor({ directory: " ", worktree: join(other, "sub") }), "other");
  // When the two fields point to different projects, the directory wins.
  assert.equal(await placeFor({ directory: site, worktree: other }), first?.id);
  assert.equal(await placeFor({}), first?.id);

  await rm(other, { recursive: true });
  assert.equal(await placeFor({ directory: other }), first?.id);
  // Counted after the last draw that succeeded, so an equal count below shows that the refused
  // call never reached OpenAI.
  const paid = openAi.asked.length;
  await rm(site, { recursive: true });
  assert.equal(await placeFor({}), "workspace_not_found");
  assert.equal(openAi.asked.length, paid);
  // The refused call must not bring the deleted project folder back.
  assert.deepEqual((await readdir(folder)).includes("site"), false);
});

test("what can't be kept isn't paid for", async (t) => {
  const { draw, openAi, config, folder, artifacts, saveKey } = await imageServer(t);
  const codeOf = async (args: object) => (await draw(args)).body["code"];
  assert.equal(await codeOf({ prompt: " " }), "invalid_payload");
  // With this link, `artifacts/fox.png` would land outside the project.
  await symlink(folder, artifacts);
  assert.equal(await codeOf({ prompt: "fox" }), "invalid_path");
  await saveKey(`${KEY}\n${KEY}`);
  // The link has to go before the next call: the path is checked ahead of the key's characters, so
  // the answer would still be `invalid_path`.
  await rm(artifacts);
  assert.equal(await codeOf({ prompt: "fox" }), "openai_api_key_invalid");
  await saveKey(" ");
  assert.equal(await codeOf({ prompt: "fox" }), "openai_api_key_missing");
  // The key is still missing here, yet the answer is `read_only`, because ensureWritable runs
  // before anything else.
  config.readOnly = true;
  assert.equal(await codeOf({ prompt: "fox" }), "read_only");
  // Covers all the refusals above at once: none of them sent a request.
  assert.deepEqual(openAi.asked, []);
});

test("a folder that turns into a link while OpenAI draws gets no image", async (t) => {
  const { draw, openAi, folder, artifacts } = await imageServer(t);
  // The path has already passed its first check when OpenAI is asked, so only the second check,
  // made before saving, can notice this link.
  openAi.onAsked = () => symlinkSync(folder, artifacts);
  assert.equal((await draw({ prompt: "fox" })).body["code"], "invalid_path");
  assert.equal((await readdir(folder)).includes("fox.png"), false);
});

test("OpenAI's refusal is passed on without the key", async (t) => {
  const { draw, openAi, artifacts } = await imageServer(t);
  const failed = "openai_image_generation_failed";
  const nothing = {
    code: "openai_image_invalid_response",
    message: "OpenAI did not return image data.",
  };
  // An error status is passed on, and its text comes from `error.message`, else from a top-level
  // `message`, else from the fixed sentence. A 200 without a usable image becomes 502, be it
  // unreadable JSON or Base64 text that decodes to no bytes.
  for (const { answer, status, body } of [
    {
      answer: { status: 401, body: { error: { message: `Wrong key: ${KEY}` } } },
      status: 401,
      body: { code: failed, message: "Wrong key: <redacted>" },
    },
    {
      answer: { status: 429, body: { error: "busy", message: "Too much" } },
      status: 429,
      body: { code: failed, message: "Too much" },
    },
    {
      answer: { status: 500, body: "<html>" },
      status: 500,
      body: { code: failed, message: "OpenAI image generation failed." },
    },
    { answer: { status: 200, body: "<html>" }, status: 502, body: nothing },
    { answer: { status: 200, body: { data: [{ b64_json: " " }] } }, status: 502, body: nothing },
  ]) {
    openAi.answer = answer;
    assert.partialDeepStrictEqual(await draw({ prompt: "fox" }), { status, body });
  }
  // The folder is made only once an image has arrived, so these failures leave none behind.
  await assert.rejects(readdir(artifacts), { code: "ENOENT" });
});

test("a call that OpenAI leaves unanswered ends after a minute", async (t) => {
  const { draw, openAi } = await imageServer(t);
  openAi.answer = undefined;
  // Moves the mocked clock to the time limit while the request is open, so the abort fires without
  // a real wait.
  openAi.onAsked = () => t.mock.timers.tick(60_000);
  // Enabled after the server has started, so that its start runs on real timers, and before the
  // draw, whose limit must be set on the mocked clock.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { status, body } = await draw({ prompt: "fox" });
  assert.equal(status, 504);
  assert.match(String(body["message"]), /timed out/);
});

test("the status says whether there is a key, or why that can't be told", async (t) => {
  const { call, saveKey } = await imageServer(t);
  const status = async () => (await call({ extensionId, action: "status" })).body["result"];
  const ready = { configured: true, connected: true, model: "gpt-image-2", error: null };
  assert.deepEqual(await status(), ready);
  await saveKey("");
  const none = { ...ready, configured: false, connected: false };
  assert.deepEqual(await status(), none);
  // With no usable saved key, one in the server's environment is enough.
  process.env["OMBRELAY_OPENAI_IMAGE_API_KEY"] = KEY;
  assert.deepEqual(await status(), ready);
});

test("the status tells of saved variables that can't be read", async (t) => {
  const { ask } = await runServer(t);
  const { envFile } = serverRoots().server;
  await mkdir(dirname(envFile), { recursive: true });
  // Invalid JSON makes reading the store fail. The status must still answer, with the reason in
  // `error`, instead of failing the call.
  await writeFile(envFile, "{");
  const body = { extensionId, action: "status" };
  const { body: answer } = await ask("POST /experimental/extensions/call", { body });
  const error = "Environment variable store is invalid JSON";
  assert.partialDeepStrictEqual(answer, { result: { configured: false, error } });
});
