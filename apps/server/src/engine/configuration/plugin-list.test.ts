/*
 * Tests how the member's plugins are identified, added, removed and listed, and which files are
 * reported as unreadable. The package tests go through a temporary server, so each change is
 * written to the engine's record and read back from there. The name that normalizePluginSpec
 * returns ties these steps together, because adding, listing and removing all compare by it.
 */
import assert from "node:assert/strict";
import { chmod, mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { onRuntimeOpencodeConfigWrite } from "../../core/state/engine-record.ts";
import { temporaryServer } from "../../core/state/testing/temporary-server.ts";
import {
  addPlugin,
  listPlugins,
  normalizePluginSpec,
  pluginsLeftOut,
  removePlugin,
} from "./plugin-list.ts";

for (const [spec, name] of [
  ["tool@1.2", "tool"],
  [" @team/tool@1.2 ", "@team/tool"],
  ["@team/tool", "@team/tool"],
  ["https://kim@host.example/tool.js", "https://kim@host.example/tool.js"],
  ["/home/kim@work/tool.js", "/home/kim@work/tool.js"],
] as const) {
  test(`${spec} is the plugin ${name}`, () => assert.equal(normalizePluginSpec(spec), name));
}

test("a plugin is listed once, whatever its version, and removed by its name", async (t) => {
  const { config } = await temporaryServer(t);
  let writes = 0;
  t.after(onRuntimeOpencodeConfigWrite(() => (writes += 1)));
  // The four adds overlap, so each must see the record that the one before it left. "a@2" and "a"
  // are refused only because "a@1" is listed by then.
  const added = await Promise.all(
    ["a@1", "a@2", "@b/c", "a"].map((spec) => addPlugin(config, spec)),
  );
  assert.deepEqual(added, [true, false, true, false]);
  assert.deepEqual(
    [await removePlugin(config, "a"), await removePlugin(config, "a")],
    [true, false],
  );
  // Two adds and one removal changed the list. The three refused calls hand back the record as it
  // was, and must not count as writes.
  assert.equal(writes, 3);
  const { items } = await listPlugins(config, "/site", false);
  assert.deepEqual(items, [{ spec: "@b/c", source: "config", scope: "project" }]);
  await assert.rejects(addPlugin(config, " "), { code: "invalid_plugin_spec" });
});

test("the member's plugin files are listed behind the packages", async (t) => {
  const { folder, config } = await temporaryServer(t);
  process.env.OMBRELAY_MACHINE_ROOT = join(folder, "machine");
  process.env.OMBRELAY_CONTENT_ROOT = join(folder, "content");
  const own = join(folder, "machine/agent/plugins/plugins");
  const global = join(folder, "content/plugins");
  // A folder whose name ends like a plugin's. Only the check for a regular file keeps it off the
  // list, as the ending does for notes.md.
  await Promise.all(
    [own, global].map((path) => mkdir(join(path, "folder.js"), { recursive: true })),
  );
  for (const path of [join(own, "tool.js"), join(own, "notes.md"), join(global, "mine.ts")]) {
    await writeFile(path, "");
  }
  const tool = join(own, "tool.js");
  const mine = join(global, "mine.ts");
  const { items } = await listPlugins(config, join(folder, "machine"), true);
  // A project file's path is relative to the folder passed as the workspace, here "machine"; a
  // global file keeps its absolute path.
  assert.deepEqual(items, [
    {
      spec: `file://${tool}`,
      source: "dir.project",
      scope: "project",
      path: join("agent", "plugins", "plugins", "tool.js"),
    },
    { spec: `file://${mine}`, source: "dir.global", scope: "global", path: mine },
  ]);
});

// Root can read a file whatever its mode, so removing the permissions would refuse nothing.
test("a plugin file that the member may not read has its failure", {
  skip: process.getuid?.() === 0 && "to root no file is closed",
}, async (t) => {
  const folder = await temporaryFolder(t, { "open.js": "", "closed.js": "" });
  await chmod(join(folder, "closed.js"), 0);
  const items = ["open.js", "closed.js"].map((name) => ({
    spec: `file://${join(folder, name)}`,
    source: "dir.project" as const,
    scope: "project" as const,
  }));
  // The empty config has no leavesOutPlugins, so each file is tried. With it set, both files would
  // get the same general reason.
  const [failure, ...others] = Object.entries(await pluginsLeftOut({} as ServerConfig, items));
  assert.equal(failure?.[0], items[1]?.spec);
  assert.match(failure?.[1] ?? "", /closed\.js is closed to you/);
  assert.deepEqual(others, []);
});
