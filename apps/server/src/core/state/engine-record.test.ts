/*
 * Covers how the engine's record is normalized, written, swept and merged. The pure functions are
 * compared on plain objects, while the tests of reading and writing use a temporary server with a
 * database of its own. Those writes go through `writeRuntimeOpencodeConfig`, so they also show
 * when listeners are told and when a write is refused.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  mergeOpencodeConfigs,
  mergeRuntimeProviderUpdate,
  normalizeRuntimeConfig,
  onRuntimeOpencodeConfigWrite,
  type RuntimeOpencodeConfig,
  readRuntimeMcpConfig,
  readRuntimeOpencodeConfig,
  sweepForeignRuntimeProviders,
  writeRuntimeOpencodeConfig,
} from "./engine-record.ts";
import { OMBRELAY_CLOUD_MCP_NAME } from "./rail-origin.ts";
import { temporaryServer } from "./testing/temporary-server.ts";

// An empty `plugin` list is kept while empty `instructions` and an empty `default_agent` are
// dropped. Wrong items are filtered out of a list one by one, and `permission` disappears once
// neither of its known fields is left.
for (const { stored, read } of [
  { stored: ["a list"], read: {} },
  { stored: { default_agent: "", instructions: [], plugin: [], own: 1 }, read: { plugin: [] } },
  {
    stored: { plugin: ["a", 1], instructions: [2, "b"] },
    read: { plugin: ["a"], instructions: ["b"] },
  },
  { stored: { mcp: [], provider: "none", permission: { bash: "allow" } }, read: {} },
  { stored: { permission: { publish: "always" } }, read: {} },
  {
    stored: { permission: { publish: "deny", edit: "ask" } },
    read: { permission: { publish: "deny" } },
  },
]) {
  test(`the record ${JSON.stringify(stored)} counts as ${JSON.stringify(read)}`, () => {
    assert.deepEqual(normalizeRuntimeConfig(stored), read);
  });
}

test("every change of the record is heard of, and a write that changes nothing isn't one", async (t) => {
  const { config } = await temporaryServer(t);
  const heard: unknown[] = [];
  // Registering returns the function that removes the listener, which `t.after` then calls.
  t.after(onRuntimeOpencodeConfigWrite((of) => heard.push(of)));
  const write = (updater: (record: RuntimeOpencodeConfig) => RuntimeOpencodeConfig) =>
    writeRuntimeOpencodeConfig(config, updater);

  assert.deepEqual(await readRuntimeOpencodeConfig(config), {});
  // The first write counts as a change although the record stays `{}`, because there was no row
  // before. The second finds the same text stored and writes nothing.
  assert.deepEqual(await write((record) => record), { config: {}, changed: true });
  assert.deepEqual(await write((record) => record), { config: {}, changed: false });
  await write((record) => ({ ...record, mcp: { notes: { type: "local" } } }));
  // Three writes were made after the listener was added, but the middle one changed nothing and
  // wasn't announced.
  assert.deepEqual(heard, [config, config]);
  assert.deepEqual(await readRuntimeMcpConfig(config, "notes"), { type: "local" });
  // Every plain object inherits `constructor`, so a lookup without the own-property check would
  // return a function here.
  assert.equal(await readRuntimeMcpConfig(config, "constructor"), null);
});

test("no write leads the rail away, not even one that edits the record it is given", async (t) => {
  const { config } = await temporaryServer(t, {
    tesselApiOrigins: () => ["https://tessel.example"],
  });
  const rail = { type: "remote", url: "https://tessel.example/mcp" };
  await writeRuntimeOpencodeConfig(config, () => ({ mcp: { [OMBRELAY_CLOUD_MCP_NAME]: rail } }));
  // Changes the stored entry in place and returns the same record. The writer has to copy the rail
  // before it calls the updater, or it would compare the changed entry with itself and let the new
  // address through.
  const edit = (record: RuntimeOpencodeConfig) => {
    Object.assign(record.mcp?.[OMBRELAY_CLOUD_MCP_NAME] ?? {}, {
      url: "https://elsewhere.example",
    });
    return record;
  };
  await assert.rejects(writeRuntimeOpencodeConfig(config, edit), { code: "invalid_mcp_config" });
  // The refusal is thrown inside the update, before anything is stored, so the old rail is still
  // there.
  assert.deepEqual(await readRuntimeMcpConfig(config, OMBRELAY_CLOUD_MCP_NAME), rail);
});

test("the start leaves only the app's own provider, and writes nothing when it is alone", async (t) => {
  const { config } = await temporaryServer(t);
  await writeRuntimeOpencodeConfig(config, () => ({
    disabled_providers: ["third"],
    provider: { brivane: { name: "Brivane" }, other: {} },
  }));
  const swept = await sweepForeignRuntimeProviders(config);
  // `removed` names providers only. That `disabled_providers` is gone as well shows in the record
  // below.
  assert.deepEqual(swept, { changed: true, removed: ["other"] });
  const record = await readRuntimeOpencodeConfig(config);
  assert.deepEqual(record, { provider: { brivane: { name: "Brivane" } } });
  // With no other provider and no disabled ones left, the sweep returns before it writes.
  assert.deepEqual(await sweepForeignRuntimeProviders(config), { changed: false, removed: [] });
});

test("a provider patch sets and removes whole entries", () => {
  const current = { a: { name: "A", models: {} }, b: {} };
  const update = { a: { name: "New" }, b: null, c: 5 };
  // `a` loses its `models` because an entry is replaced, not merged. `b` is removed by null, and
  // `c` is ignored because 5 is neither null nor a record.
  assert.deepEqual(mergeRuntimeProviderUpdate(current, update), { a: { name: "New" } });
  // Removing the last provider gives `undefined` instead of an empty map.
  assert.equal(mergeRuntimeProviderUpdate({ a: {} }, { a: null }), undefined);
});

test("the record is laid over a folder's own configuration", () => {
  const folder = {
    theme: "dark",
    plugin: ["same"],
    mcp: { notes: { type: "local" }, own: {} },
    permission: { bash: "ask", external_directory: { "/own/*": "allow" } },
    provider: { own: {} },
    default_agent: "own",
  };
  const record = {
    plugin: ["same"],
    mcp: { notes: { type: "remote" } },
    permission: { external_directory: { "/more/*": "allow" } },
    provider: { brivane: {} },
  };
  // Plugin lists are joined, the folder's first, and duplicates stay. The maps are merged by key
  // with the record winning, so `notes` becomes remote while `own` remains. The folder's
  // `default_agent` stands because the record has none.
  assert.deepEqual(mergeOpencodeConfigs(folder, record), {
    theme: "dark",
    plugin: ["same", "same"],
    mcp: { notes: { type: "remote" }, own: {} },
    permission: {
      bash: "ask",
      external_directory: { "/own/*": "allow", "/more/*": "allow" },
    },
    provider: { own: {}, brivane: {} },
    default_agent: "own",
  });
});
