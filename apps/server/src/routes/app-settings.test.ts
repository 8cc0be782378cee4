/*
 * Each test starts its own server with `runServer` and drives the config and locale routes through
 * `ask`. One covers what a patch keeps, replaces and refuses, the other when a language counts as
 * changed. Writes go in as the window.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { stat } from "node:fs/promises";
import { test } from "node:test";
import { ombrelayRuntimeConfigFilePath } from "../engine/configuration/file.ts";
import { runServer } from "../testing/running-server.ts";

test("the window writes app-wide settings, each whole, and nothing of a folder's", async (t) => {
  const { ask } = await runServer(t, { artifactsPort: {} });
  const write = (ombrelay: unknown) =>
    ask("PATCH /app/config", { as: "window", body: { ombrelay } });
  await write({ brivaneOrgId: "org-1", brivaneOrgNames: { a: "A" } });
  // The second patch replaces `brivaneOrgNames` as a whole, so `a` is gone, while the untouched
  // `brivaneOrgId` stays and `workspace` is dropped without an error.
  const { body } = await write({ brivaneOrgNames: { b: "B" }, workspace: { name: "x" } });
  assert.deepEqual(body["ombrelay"], { brivaneOrgId: "org-1", brivaneOrgNames: { b: "B" } });
  assert.deepEqual((await ask("GET /app/config")).body["ombrelay"], body["ombrelay"]);
  // None of these leaves an app-wide key to write, so the patch is refused instead of passing as
  // an empty change.
  for (const nothing of [{ workspace: {} }, "text", undefined]) {
    const refused = await write(nothing);
    assert.deepEqual([refused.status, refused.body["code"]], [400, "invalid_payload"]);
  }
});

test("the language is stored once, in the engine's file before the window hears of it", async (t) => {
  const { config, ask } = await runServer(t, { artifactsPort: {} });
  const file = ombrelayRuntimeConfigFilePath(config);
  const write = async (locale: unknown) =>
    (await ask("PUT /app/locale", { as: "window", body: { locale } })).body;
  assert.deepEqual(await write(null), { locale: null, changed: false });
  assert.equal(existsSync(file), false);
  assert.deepEqual(await write("zh-Hant-TW"), { locale: "zh-Hant-TW", changed: true });
  // The modification time shows that storing the same language again leaves the file alone.
  const { mtimeMs } = await stat(file);
  assert.deepEqual(await write("zh-Hant-TW"), { locale: "zh-Hant-TW", changed: false });
  assert.equal((await stat(file)).mtimeMs, mtimeMs);
  // The underscore, too few letters and a first part of more than three letters all fail;
  // `undefined` vanishes from the JSON, so the field is missing.
  for (const locale of ["en_US", "", "s", "english1", undefined]) {
    assert.equal((await write(locale))["code"], "invalid_payload", locale);
  }
  assert.deepEqual((await ask("GET /app/locale")).body, { locale: "zh-Hant-TW" });
  assert.deepEqual(await write(null), { locale: null, changed: true });
});
