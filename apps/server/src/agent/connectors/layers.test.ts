import assert from "node:assert/strict";
import { mkdir, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { temporaryServer } from "../../core/state/testing/temporary-server.ts";
import { addMcp } from "./entries.ts";
import { inspectMcpLayersFromRuntimeSnapshot, listMcp } from "./layers.ts";

const notes = { type: "local", command: ["notes"] };

async function serverWithMemberConfig(t: TestContext, text?: string) {
  const { config, folder } = await temporaryServer(t);
  process.env.OMBRELAY_CONTENT_ROOT = folder;
  if (text !== undefined) await writeFile(join(folder, "opencode.json"), text);
  return { config, folder };
}

test("the list shows the member's own servers first, and which rules take their tools away", async (t) => {
  const { config } = await serverWithMemberConfig(
    t,
    `{
      // my own
      "mcp": { "notes": { "type": "remote", "url": "https://n.example" }, "odd": 7 },
      "tools": { "notes": false },
    }`,
  );
  await addMcp(config, "notes", notes);
  await addMcp(config, "mail", notes);
  const toolDenies = [
    { source: "config.global", style: "tools", pattern: "notes", matched: "notes" },
  ];
  const disabled = { disabledByTools: true, toolDenies };
  const own = { type: "remote", url: "https://n.example" };
  assert.deepEqual(await listMcp(config), [
    { name: "notes", config: own, source: "config.global", ...disabled },
    { name: "notes", config: notes, source: "config.remote", ...disabled },
    { name: "mail", config: notes, source: "config.remote" },
  ]);
});

test("a damaged configuration of the member's hides no server of the app's", async (t) => {
  t.mock.method(console, "warn", () => {});
  const { config, folder } = await serverWithMemberConfig(t, "{");
  await addMcp(config, "notes", notes);
  const shown = [{ name: "notes", config: notes, source: "config.remote" }];
  assert.deepEqual(await listMcp(config), shown);
  await rm(join(folder, "opencode.json"));
  await mkdir(join(folder, "opencode.json"));
  assert.deepEqual(await listMcp(config), shown);
});

const toolPolicy = { agentName: "ombrelay", mcpName: "rail", toolIds: ["rail_x", "rail_x", "y"] };
const record = { mcp: { rail: {}, notes: {} } };

test("diagnostics see what collides and what is denied", async (t) => {
  await serverWithMemberConfig(
    t,
    JSON.stringify({ mcp: { notes: {} }, permission: { "rail_*": "deny", "notes_*": "deny" } }),
  );
  const found = await inspectMcpLayersFromRuntimeSnapshot(record, { toolPolicy });
  assert.deepEqual(found, {
    items: [
      { name: "notes", config: {}, source: "config.global", disabledByTools: true },
      { name: "rail", config: {}, source: "config.remote", disabledByTools: true },
      { name: "notes", config: {}, source: "config.remote", disabledByTools: true },
    ],
    collisions: [{ name: "notes", sources: ["config.global", "config.remote"] }],
    layerStatus: { project: "missing", global: "available" },
    toolPolicy: {
      scope: "passive-static-subset",
      status: "available",
      inspectedToolIds: ["rail_x", "y"],
      deniedToolIds: ["rail_x"],
    },
  });
});

for (const { holds, text, status } of [
  { holds: "no file", text: undefined, status: "missing" },
  { holds: "half a file", text: "{", status: "invalid" },
  { holds: "an entry that is none", text: '{"mcp":{"a":1}}', status: "invalid" },
  { holds: "a rule that is none", text: '{"agent":{"a":{"permission":"x"}}}', status: "invalid" },
  { holds: "too much", text: `{}${" ".repeat(1024 * 1024)}`, status: "unreadable" },
]) {
  test(`diagnostics call a configuration with ${holds} ${status}`, async (t) => {
    await serverWithMemberConfig(t, text);
    const found = await inspectMcpLayersFromRuntimeSnapshot(record, { toolPolicy });
    assert.equal(found.layerStatus.global, status);
    assert.equal(found.toolPolicy.status, status === "missing" ? "available" : "unavailable");
    assert.equal(found.items.length, 2);
  });
}

test("diagnostics that are called off end with the reason", async (t) => {
  const { folder } = await serverWithMemberConfig(t);
  await mkdir(join(folder, "opencode.jsonc"));
  const { layerStatus } = await inspectMcpLayersFromRuntimeSnapshot({}, { toolPolicy });
  assert.equal(layerStatus.global, "unreadable"); // a folder, which is no failure
  await rm(join(folder, "opencode.jsonc"), { recursive: true });
  const signal = AbortSignal.abort(new Error("called off"));
  const options = { toolPolicy, signal };
  await assert.rejects(inspectMcpLayersFromRuntimeSnapshot({}, options), /called off/);
});
