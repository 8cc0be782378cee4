/*
 * Checks the app-wide rows against a temporary server: what the readers make of damaged or
 * half-valid text, what a write reports as `changed`, and whether the listeners for the engine's
 * configuration hear of it. Damaged text is put straight into the table, past the writers. Each
 * test asks for a server of its own and counts only that server's notices.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import type { ServerConfig } from "../config/server-config.ts";
import {
  APP_ARTIFACTS_CAPABILITY_ID,
  APP_LOCALE_PREFERENCE_ID,
  APP_MCP_TOOL_SETTINGS_ID,
  APP_ORG_CONTROLS_ID,
  APP_TELEMETRY_ID,
  APP_USAGE_ID,
  CLOUD_MCP_TOKEN_ORG_ID,
  readCloudMcpTokenOrg,
  readRuntimePublishPermission,
  readStoredArtifactsAvailable,
  readStoredArtifactsOffer,
  readStoredLocale,
  readStoredMcpToolSettings,
  readStoredModelLock,
  readStoredOrgControls,
  readStoredOrgModel,
  readStoredTelemetry,
  readStoredUsage,
  updateStoredArtifactsOffer,
  writeCloudMcpTokenOrg,
  writeRuntimePublishPermission,
  writeStoredArtifactsOffer,
  writeStoredLocale,
  writeStoredMcpToolSetting,
  writeStoredOrgControls,
  writeStoredTelemetry,
  writeStoredUsage,
} from "./app-rows.ts";
import {
  onRuntimeOpencodeConfigWrite,
  readRuntimeOpencodeConfig,
  runtimeRows,
  writeRuntimeOpencodeConfig,
} from "./engine-record.ts";
import { openRuntimeSqliteDatabase, runtimeDbPath } from "./runtime-database.ts";
import { temporaryServer } from "./testing/temporary-server.ts";

async function listeningServer(t: TestContext) {
  const { config } = await temporaryServer(t);
  let heard = 0;
  // The listener is told whose configuration was written, so writes for other servers stay out of
  // the count.
  const stop = onRuntimeOpencodeConfigWrite((of) => {
    if (of === config) heard += 1;
  });
  t.after(stop);
  // `heard` is a function because a plain number would stay at the zero it had on return.
  return { config, heard: () => heard };
}

/**
 * Stores the text as it is, without the conversion that a writer applies, so that it may be
 * invalid JSON or have fields of the wrong type.
 */
async function storeText(config: ServerConfig, key: string, text: string) {
  await runtimeRows.readText(config, key); // makes the table
  const { sqlite } = await openRuntimeSqliteDatabase(runtimeDbPath(config));
  sqlite.prepare("INSERT INTO runtime_opencode_configs VALUES (?, ?, 0)").run(key, text);
}

const pick = { chat: "large", effort: "high" };
/**
 * Fixes the organisation, so that the lock can be read with a config alone like the other rows of
 * the table. Its name also appears in the test's title.
 */
const readModelLock = (config: ServerConfig) => readStoredModelLock(config, "org");

// These readers keep what is valid and drop the rest without throwing. Of the tool settings only
// `add` is left: `ask_first` is the default and isn't kept, `mail` then has no tools, and `odd`
// holds no object. The text "false" is no boolean, so `allowBrowser` is dropped and not read as a
// ban. The last row names no organisation, so its models count for the one asked about.
for (const { key, text, read, says } of [
  { key: APP_LOCALE_PREFERENCE_ID, text: "{", read: readStoredLocale, says: undefined },
  {
    key: APP_LOCALE_PREFERENCE_ID,
    text: '{"locale":" "}',
    read: readStoredLocale,
    says: undefined,
  },
  {
    key: CLOUD_MCP_TOKEN_ORG_ID,
    text: '{"brivaneOrgId":"org"}',
    read: readCloudMcpTokenOrg,
    says: undefined,
  },
  {
    key: APP_TELEMETRY_ID,
    text: '{"choice":"everything","lastLevel":"errors"}',
    read: readStoredTelemetry,
    says: { choice: null, lastLevel: "errors" },
  },
  {
    key: APP_MCP_TOOL_SETTINGS_ID,
    text: '{"notes":{"add":"blocked","list":"ask_first"},"mail":{"send":"ask_first"},"odd":1}',
    read: readStoredMcpToolSettings,
    says: { notes: { add: "blocked" } },
  },
  {
    key: APP_ARTIFACTS_CAPABILITY_ID,
    text: '{"available":"true"}',
    read: readStoredArtifactsOffer,
    says: "unknown",
  },
  {
    key: APP_ORG_CONTROLS_ID,
    text: '{"controls":{"allowBrowser":"false","allowWebAccess":false}}',
    read: readStoredOrgControls,
    says: { allowWebAccess: false },
  },
  { key: APP_ORG_CONTROLS_ID, text: "damaged", read: readStoredOrgControls, says: {} },
  {
    key: APP_ORG_CONTROLS_ID,
    text: JSON.stringify({ model: { ...pick, image: "small" }, orgModel: { chat: "large" } }),
    read: readModelLock,
    says: pick,
  },
]) {
  test(`${read.name} answers ${JSON.stringify(says)} for the row ${text}`, async (t) => {
    const { config } = await temporaryServer(t);
    await storeText(config, key, text);
    assert.deepEqual(await read(config), says);
  });
}

test("a damaged usage memory is reported and not taken for an empty one", async (t) => {
  const { config } = await temporaryServer(t);
  // A row that was never written reads as null, which differs from the damaged one below.
  assert.equal(await readStoredUsage(config), null);
  await storeText(config, APP_USAGE_ID, "{");
  await assert.rejects(readStoredUsage(config), SyntaxError);
  // A write still replaces the damaged row, since the new value doesn't depend on the old one.
  await writeStoredUsage(config, { off: true });
  assert.deepEqual(await readStoredUsage(config), { off: true });
});

test("what the engine isn't told of is kept without a notice", async (t) => {
  const { config, heard } = await listeningServer(t);
  const organisation = { brivaneOrgId: "org", tokenHash: "digest" };
  await writeCloudMcpTokenOrg(config, organisation);
  await writeStoredTelemetry(config, { choice: "off", lastLevel: null });
  assert.deepEqual(await readCloudMcpTokenOrg(config), organisation);
  assert.deepEqual(await readStoredTelemetry(config), { choice: "off", lastLevel: null });
  // Both writers update their rows without asking for a notice.
  assert.equal(heard(), 0);
});

test("the language is kept trimmed, and taking it back is a change too", async (t) => {
  const { config, heard } = await listeningServer(t);
  assert.deepEqual(await writeStoredLocale(config, " sv "), { locale: "sv", changed: true });
  // The first write was trimmed before it was stored, so this one brings nothing new.
  assert.deepEqual(await writeStoredLocale(config, "sv"), { locale: "sv", changed: false });
  assert.equal(await readStoredLocale(config), "sv");
  assert.deepEqual(await writeStoredLocale(config, null), { locale: undefined, changed: true });
  assert.equal(await readStoredLocale(config), undefined);
  // Of the three writes, the first and the one that took the language back were changes.
  assert.equal(heard(), 2);
});

test("a tool's setting is kept until it asks first again", async (t) => {
  const { config, heard } = await listeningServer(t);
  const set = async (tool: string, setting: "always_allow" | "ask_first" | "blocked") =>
    (await writeStoredMcpToolSetting(config, "notes", tool, setting)).changed;
  // Every plain object inherits a `constructor`, so a careless look-up would find a setting that
  // nobody made. Asking first is what an unset tool does already, hence no change.
  assert.equal(await set("constructor", "ask_first"), false);
  assert.equal(await set("constructor", "blocked"), true);
  assert.equal(await set("list", "always_allow"), true);
  // Blocking it again must also keep its place before `list`, since a new order would count as a
  // change.
  assert.equal(await set("constructor", "blocked"), false);
  assert.deepEqual(await readStoredMcpToolSettings(config), {
    notes: { constructor: "blocked", list: "always_allow" },
  });
  await set("constructor", "ask_first");
  assert.equal(await set("list", "ask_first"), true);
  // With its last tool gone, the server's own entry goes too.
  assert.deepEqual(await readStoredMcpToolSettings(config), {});
  // Two settings made and two taken back; the other two calls changed nothing.
  assert.equal(heard(), 4);
});

test("the Artifacts offer moves from what is stored", async (t) => {
  const { config, heard } = await listeningServer(t);
  // Decides from the stored offer, so an answer that is already known stays.
  const offerIfUnknown = () =>
    updateStoredArtifactsOffer(config, (before) => (before === "unknown" ? "offered" : before));
  // A missing row counts as "unknown", so the first call stores the offer.
  assert.deepEqual(await offerIfUnknown(), { before: "unknown", offer: "offered", changed: true });
  assert.equal(await readStoredArtifactsAvailable(config), true);
  await writeStoredArtifactsOffer(config, "not-offered");
  const refused = { before: "not-offered", offer: "not-offered", changed: false };
  assert.deepEqual(await offerIfUnknown(), refused);
  // The first offer and the direct write each gave a notice, the refused attempt none.
  assert.equal(heard(), 2);
});

test("the organisation's controls and models count as new only when they say something new", async (t) => {
  const { config, heard } = await listeningServer(t);
  const answered = { ...pick, image: "small" }; // the cloud may name more than is kept
  const write = () =>
    writeStoredOrgControls(
      config,
      { allowBrowser: false },
      { lock: answered, org: answered, organisation: "org" },
    );
  assert.deepEqual(await write(), { changed: true });
  // `image` is dropped before the comparison. Otherwise it would differ from the stored row at
  // every write.
  assert.deepEqual(await write(), { changed: false });
  assert.deepEqual(await readStoredOrgControls(config), { allowBrowser: false });
  assert.deepEqual(await readStoredOrgModel(config, "org"), pick);
  assert.deepEqual(await readModelLock(config), pick);
  // Another organisation may not have this model.
  assert.equal(await readStoredModelLock(config, "org-other"), undefined);
  // What a write leaves out is cleared, the models included, so this counts as a change.
  assert.deepEqual(await writeStoredOrgControls(config, {}), { changed: true });
  assert.equal(await readModelLock(config), undefined);
  assert.equal(heard(), 2);
});

test("the publish policy stands in the engine's record unless it allows", async (t) => {
  const { config, heard } = await listeningServer(t);
  const write = (publish: "allow" | "deny") => writeRuntimePublishPermission(config, publish);
  // Without a record the policy already reads as "allow", so nothing is written and no listener is
  // called.
  assert.deepEqual(await write("allow"), { publish: "allow", changed: false });
  assert.equal(heard(), 0);

  const external_directory = { "/projects/*": "allow" };
  await writeRuntimeOpencodeConfig(config, () => ({ permission: { external_directory } }));
  assert.deepEqual(await write("deny"), { publish: "deny", changed: true });
  assert.equal(await readRuntimePublishPermission(config), "deny");
  const { permission } = await readRuntimeOpencodeConfig(config);
  // Only the policy was changed; the folder permission beside it is carried over.
  assert.deepEqual(permission, { external_directory, publish: "deny" });

  await writeRuntimeOpencodeConfig(config, () => ({ permission: { publish: "deny" } }));
  await write("allow");
  // "allow" is stored by leaving the policy out. Nothing else stood under `permission`, so that
  // goes too and the record is empty again.
  assert.deepEqual(await readRuntimeOpencodeConfig(config), {});
});
