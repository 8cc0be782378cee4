/*
 * Installs, updates and removes plugins through the server's routes and compares the outcome in
 * the places where it is kept: files on disk, the engine's record of connectors and instructions,
 * and the record of installed plugins. `pluginServer` starts a server for each test and adds
 * helpers, of which `placed` sums up disk and engine record in one list. Several tests write
 * straight to the stored records between requests, to stage data from an earlier app or a damaged
 * database. The last two cover plugins from a repository and the queue of changes that a sync
 * leaves.
 */
import assert from "node:assert/strict";
import { access, constants, mkdir, readdir, readFile, symlink } from "node:fs/promises";
import { join, relative } from "node:path";
import { type TestContext, test } from "node:test";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { writeInstalledCloudPlugins } from "../agent/cloud-plugins/record.ts";
import {
  NAMESPACE,
  objectOf,
  resolvedOf,
  SERVER_PREFIX,
  serversOf,
} from "../agent/cloud-plugins/testing/plugins.ts";
import { addMcp } from "../agent/connectors/entries.ts";
import { startRecordingEngine } from "../core/engine-client/testing/recording-engine.ts";
import { writeStoredMcpToolSetting } from "../core/state/app-rows.ts";
import {
  readRuntimeOpencodeConfig,
  writeRuntimeOpencodeConfig,
} from "../core/state/engine-record.ts";
import { openRuntimeSqliteDatabase, runtimeDbPath } from "../core/state/runtime-database.ts";
import { runProjectServer } from "./testing/project-server.ts";

/**
 * The skill and the script share the folder `skills/report`, so a test can see whether a skill's
 * companions come and go with it.
 */
const SKILL = objectOf("skill", "skills/report/SKILL.md");
const SCRIPT = objectOf("skill", "skills/report/run.sh", "#!/bin/sh");
const CONTEXT = objectOf("context", "context/house.md");
const SERVERS = serversOf({ notes: { command: "notes" } });

async function pluginServer(t: TestContext, settings?: Parameters<typeof runProjectServer>[1]) {
  const server = await runProjectServer(t, settings);
  const { plugins } = serverRoots().agent;
  return {
    ...server,
    plugins,
    // Installs are always for the plugin that `resolvedOf` describes. `plugin` overrides parts of
    // it, and without `marketplaceId` that field drops out of the body.
    install: (objects: object[], plugin?: object, marketplaceId?: string) =>
      server.write("POST cloud-plugins", { resolved: resolvedOf(objects, plugin), marketplaceId }),
    record: async () => (await server.read("GET cloud-plugins")).body,
    /** The files on disk, then the MCP entries and instruction files of the engine's record. */
    async placed() {
      const options = { recursive: true, withFileTypes: true } as const;
      // A plugins folder that doesn't exist yet reads as empty. Folders are left out of the list,
      // so leftovers of that kind need a check of their own.
      const files = (await readdir(plugins, options).catch(() => [])).filter((one) => one.isFile());
      // Windows separators are turned round so that one expected list fits each platform.
      const short = (path: string) => relative(plugins, path).replaceAll("\\", "/");
      // Either field may be missing from the engine's record, which then counts as empty.
      const { mcp = {}, instructions = [] } = await readRuntimeOpencodeConfig(server.config);
      // Only the files are sorted, since the order of reading a folder varies. Connectors and
      // instructions keep the order of the record. The plugin's namespace is shown as "@", so a
      // connector with the longer name appears as "@-notes".
      return [
        ...files.map(({ parentPath, name }) => short(join(parentPath, name))).sort(),
        ...Object.keys(mcp),
        ...instructions.map((path) => `read ${short(path)}`),
      ].map((text) => text.replace(NAMESPACE, "@"));
    },
  };
}

test("a plugin is installed, updated and removed whole, beside the member's own server", async (t) => {
  const { config, plugins, install, write, record, placed, left } = await pluginServer(t);
  // The member's server has the same name as the plugin's, before its prefix. The two must stay
  // apart through all the steps below.
  await addMcp(config, "notes", { type: "local", command: ["mine"] });
  await install([SKILL, SCRIPT, CONTEXT, SERVERS], {}, "works");
  assert.deepEqual(await placed(), [
    "context/@/house.md",
    "skills/@/report/SKILL.md",
    "skills/@/report/run.sh",
    "notes",
    `${SERVER_PREFIX}notes`,
    "read context/@/house.md",
  ]);
  // The script must be executable, or the skill couldn't run it. On Windows this flag tells no
  // more than that the file exists.
  await access(join(plugins, "skills", NAMESPACE, "report/run.sh"), constants.X_OK);
  assert.partialDeepStrictEqual(await left(), [
    "Installed cloud plugin Sales Kit Plugin",
    { type: "skill", action: "added" },
    { type: "config" },
    { type: "mcp" },
  ]);
  assert.partialDeepStrictEqual(await record(), { marketplaces: { works: { pluginIds: ["p1"] } } });

  // The second version brings another skill and the same server. The old skill, its script, the
  // context file and the instruction that pointed to it must all go.
  await install([objectOf("skill", "skills/weekly/SKILL.md"), SERVERS], {}, "works");
  assert.deepEqual(await placed(), ["skills/@/weekly/SKILL.md", "notes", `${SERVER_PREFIX}notes`]);

  // `constructor` is a name that plain JavaScript objects inherit, so a careless lookup would find
  // it. It isn't an installed plugin and must not be reported.
  const states = { p1: "frozen", constructor: "frozen" };
  const change = async () => (await write("POST cloud-plugins/states", { states })).body.changed;
  // The second, identical request changes nothing, so its list is empty.
  assert.deepEqual([await change(), await change()], [["p1"], []]);

  await write("DELETE cloud-plugins/p1");
  // `placed` lists only files, hence the separate look at the folder: the emptied subfolders have
  // to be gone as well.
  assert.deepEqual([await placed(), await readdir(plugins)], [["notes"], []]);
  assert.deepEqual(await record(), { marketplaces: {}, plugins: {}, dismissedPluginIds: [] });
  assert.equal((await write("DELETE cloud-plugins/p1")).body.code, "cloud_plugin_not_installed");
});

test("an update keeps what the member set in a connector, and takes what the plugin changed", async (t) => {
  const { config, install } = await pluginServer(t);
  const name = `${SERVER_PREFIX}notes`;
  // Installs a version whose only content is this connector, and returns what the engine's record
  // then holds for it.
  const update = async (notes: object) => {
    await install([serversOf({ notes })]);
    return (await readRuntimeOpencodeConfig(config)).mcp?.[name];
  };
  const env = { KEY: "yours", PLACE: "eu" };
  await update({ command: "notes@1", env });
  // Set against the plugin's version, the member changed KEY, added EXTRA and switched the
  // connector off, but left PLACE alone.
  const own = {
    type: "local",
    command: ["notes@1"],
    environment: { KEY: "mine", PLACE: "eu", EXTRA: "mine" },
    enabled: false,
  };
  await addMcp(config, name, own);
  // An earlier version of the app recorded less.
  await writeInstalledCloudPlugins(config, (record) =>
    JSON.parse(JSON.stringify(record, (key, value) => (key === "serverDigests" ? null : value))),
  );
  // The digests have been blanked in the record. The plugin sends the same connector as before, so
  // the member's entry must come back untouched.
  assert.deepEqual(await update({ command: "notes@1", env }), own);
  // The new version changes the command and PLACE, and both are taken over. KEY didn't change in
  // the plugin, so the member's value stays, as do EXTRA and the switched-off state.
  assert.deepEqual(await update({ command: "notes@2", env: { ...env, PLACE: "us" } }), {
    ...own,
    command: ["notes@2"],
    environment: { ...own.environment, PLACE: "us" },
  });

  const headers = { Authorization: "yours" };
  await update({ url: "https://a.example/v1", headers });
  const remote = { type: "remote", headers: { Authorization: "mine" }, enabled: true };
  await addMcp(config, name, { ...remote, url: "https://a.example/v1" });
  // Only the path differs, on the same host and protocol, so the member's own Authorization header
  // goes along to the new address.
  const moved = { ...remote, url: "https://a.example/v2" };
  assert.deepEqual(await update({ url: moved.url, headers }), moved);
  // One address drops to plain http and the other names a different host. The member's header was
  // meant for the old origin, so the plugin's own header takes its place.
  for (const url of ["http://a.example/v2", "https://b.example"]) {
    await addMcp(config, name, moved);
    assert.deepEqual(await update({ url, headers }), { ...remote, url, headers });
    // Puts the plugin back at the earlier address, so that the next round starts from the same
    // version as the first.
    await update({ url: moved.url, headers });
  }
});

test("a connector keeps the longer name that an earlier version of the app gave it, also after a removal if one of its tools is blocked", async (t) => {
  const { config, install, write, placed } = await pluginServer(t);
  await install([SERVERS]);
  // Rewrites each short prefix in a stored record to the longer form. It is applied to both
  // records, because they must agree on a connector's name.
  const asEarlier = <Stored>(record: Stored): Stored =>
    JSON.parse(JSON.stringify(record).replaceAll(SERVER_PREFIX, `${NAMESPACE}-`));
  await writeInstalledCloudPlugins(config, asEarlier);
  await writeRuntimeOpencodeConfig(config, asEarlier);
  // `notes` is already known under the longer name and keeps it, while `wiki` is new and gets the
  // short prefix.
  const more = serversOf({ notes: { command: "notes@2" }, wiki: { command: "wiki" } });
  await install([more], { name: "Sales and More" });
  assert.deepEqual(await placed(), ["@-notes", `${SERVER_PREFIX}wiki`]);
  // The setting is stored under the connector's name. If the connector came back with another one,
  // the block would no longer cover its tool.
  await writeStoredMcpToolSetting(config, `${NAMESPACE}-notes`, "erase", "blocked");
  await write("DELETE cloud-plugins/p1");
  assert.deepEqual(await placed(), []);
  await install([more]);
  // The plugin was gone entirely, so the record of installed plugins can't be the source of the
  // old name here: the blocked tool is what keeps it.
  assert.deepEqual(await placed(), ["@-notes", `${SERVER_PREFIX}wiki`]);
});

test("a failed install leaves nothing new, and takes nothing of the version before", async (t) => {
  const { plugins, install, placed, record } = await pluginServer(t);
  await install([SKILL]);
  // Files, connectors and record as they stand after a good install. Each failed attempt has to
  // leave exactly this.
  const before = [await placed(), await record()];
  // A folder stands where the hook's file should go, so writing that file must fail.
  await mkdir(join(plugins, "hooks", NAMESPACE, "taken.json"), { recursive: true });
  t.mock.method(console, "error", () => {});
  // The cases fail at different points: a connector address with a protocol that isn't accepted is
  // the client's error, while broken front matter and the blocked path are server errors. The last
  // pattern takes any message, since the text depends on the system.
  for (const [bad, status, named] of [
    [serversOf({ bad: { url: "ftp://a.example" } }), 400, /-bad\. Remote MCP url must/],
    [objectOf("agent", "agents/a.md", "---\n: [\n---\n"), 500, /agents\/a\.md/],
    [objectOf("hook", "hooks/taken.json"), 500, /./],
  ] as const) {
    // The bad object stands last, after others that could be installed, so there is something to
    // undo.
    const answer = await install([SKILL, SCRIPT, SERVERS, CONTEXT, bad]);
    assert.equal(answer.status, status);
    assert.match(String(answer.body.message), named);
    assert.deepEqual([await placed(), await record()], before);
  }
});

test("an update keeps a skill whose old and new path are one place on this disk", async (t) => {
  const { plugins, install } = await pluginServer(t);
  await install([objectOf("skill", "skills/Old/SKILL.md")]);
  // A link makes two names one folder, as a disk that ignores letter case does.
  const skills = join(plugins, "skills", NAMESPACE);
  // The update drops `skills/Old` and writes `skills/report`, which are now the same folder.
  // Clearing the old path after writing the new one would delete the fresh file.
  await symlink(join(skills, "Old"), join(skills, "report"));
  await install([objectOf("skill", "skills/report/SKILL.md", "New")]);
  assert.match(await readFile(join(skills, "report/SKILL.md"), "utf8"), /New/);
});

test("a share's files come with its confirmation and go with it; the member's removal is remembered", async (t) => {
  const { install, write, placed, record, left } = await pluginServer(t);
  const share = (confirmation: string) =>
    install([SKILL, SCRIPT], { owner: { kind: "member" }, confirmation }, "member-shares");
  await share("confirmed");
  assert.equal((await placed()).length, 2);
  // The owner's confirmation is pending again, so the files placed by the confirmed version are
  // withdrawn, and the answer names the script among the objects that were skipped.
  const { item } = (await share("pending")).body;
  assert.partialDeepStrictEqual(item, { skippedObjects: [{ path: "skills/report/run.sh" }] });
  assert.deepEqual(await placed(), []);
  assert.partialDeepStrictEqual((await left()).at(-1), { type: "skill", action: "removed" });

  await write("DELETE cloud-plugins/p1");
  // A removal without a reason counts as the member's own wish and is remembered by the plugin's
  // id.
  assert.deepEqual((await record()).dismissedPluginIds, ["p1"]);
  await share("pending");
  // Here the reason says that the plugin vanished at its source, so the removal isn't noted as the
  // member's choice.
  await write("DELETE cloud-plugins/p1?reason=upstream_removed");
  assert.deepEqual((await record()).dismissedPluginIds, []);
});

test("a damaged record is kept aside, and a recorded path can't lead out of the folder", async (t) => {
  const { config, install, write, record } = await pluginServer(t);
  // Installs nothing, but makes the server write a record, which `store` can then overwrite.
  await install([]);
  const { sqlite } = await openRuntimeSqliteDatabase(runtimeDbPath(config));
  // There is no WHERE, so the text goes into each row of the table.
  const store = (text: string) =>
    sqlite.prepare("UPDATE cloud_plugin_install_configs SET config_json = ?").run(text);

  // From `.opencode`, the two steps up lead out of the folder in which the plugin's files are
  // kept.
  const files = [{ configObjectId: "a", objectType: "hook", path: ".opencode/../../server" }];
  // The key has spaces around it and the entry has no name. Reading turns the key into "old" and
  // uses that as the name.
  store(JSON.stringify({ plugins: { " old ": { files } } }));
  // The removal is refused as a whole: the plugin is still in the record afterwards.
  assert.equal((await write("DELETE cloud-plugins/old")).body.code, "invalid_cloud_plugin_path");
  assert.partialDeepStrictEqual(await record(), { plugins: { old: { name: "old" } } });

  store("{ half a rec");
  t.mock.method(console, "warn", () => {});
  await install([SKILL]);
  // The install went through despite the broken text, and exactly one row still holds it, so it
  // was neither lost nor copied twice.
  const rows = sqlite.prepare("SELECT config_json FROM cloud_plugin_install_configs").all();
  assert.equal(rows.filter((row) => String(row.config_json).includes("half a rec")).length, 1);
});

test("a repository's plugin is previewed even on a read-only server, and installed on another as it was shown", async (t) => {
  const files = { ".claude-plugin/plugin.json": { name: "kit" }, "commands/go.md": "Go" };
  // The listing is built from the same paths as the files, so each listed file can be fetched
  // until the test adds one more.
  const tree = Object.keys(files).map((path) => ({ type: "blob", path, sha: "1" }));
  // `truncated` tells that the listing is incomplete, which leads to the warning checked further
  // down.
  const github = await startRecordingEngine(t, {
    "GET /repos/o/r/git/trees/main": { tree, truncated: true },
    ...Object.fromEntries(Object.entries(files).map(([at, text]) => [`GET /o/r/main/${at}`, text])),
  });
  process.env.OMBRELAY_GITHUB_API_BASE = process.env.OMBRELAY_GITHUB_RAW_BASE = github.baseUrl;
  const { config, write, placed } = await pluginServer(t, { config: { readOnly: true } });

  const { preview } = (await write("POST claude-plugins", { url: "o/r", dryRun: true })).body;
  assert.partialDeepStrictEqual(preview, { pluginId: "github:o/r", components: [{ name: "go" }] });
  // Without `dryRun` the same request would write, so a read-only server refuses it.
  assert.equal((await write("POST claude-plugins", { url: "o/r" })).body.code, "read_only");
  assert.deepEqual(await placed(), []);

  // The running server reads this setting at each request, so no restart is needed.
  config.readOnly = false;
  // Its author adds this after the member's look.
  tree.push({ type: "blob", path: "commands/unseen.md", sha: "2" });
  // The text "true" isn't the boolean, so this request really installs. It uses the listing that
  // the preview read, not the one that has grown since.
  const { warnings } = (await write("POST claude-plugins", { url: "o/r", dryRun: "true" })).body;
  assert.match(String(warnings), /too large for GitHub to list whole/);
  // The pattern is anchored at both ends of the joined list, so it also proves that `unseen.md`
  // wasn't placed.
  assert.match((await placed()).join(), /^commands\/kit-\w{8}-plugin\/go\.md$/);
  // The id contains a colon and a slash, which must be encoded to fit into one part of the path.
  await write(`DELETE cloud-plugins/${encodeURIComponent("github:o/r")}`);
  assert.deepEqual(await placed(), []);
  // This file has no text, so it is noticed when it is looked for.
  assert.equal(
    (await write("POST claude-plugins", { url: "o/r" })).body.code,
    "plugin_fetch_failed",
  );
});

test("syncs queue what differs from the installed plugins, for each member apart", async (t) => {
  const { install, write, read } = await pluginServer(t);
  // The plugin and the skill are recorded with the time "1", and the script without any. The
  // plugin came from a marketplace that the snapshots below don't contain.
  await install([{ ...SKILL, updatedAt: "1" }, SCRIPT], { updatedAt: "1" }, "gone");
  const sync = async (orgMemberId: string, lastUpdatedAt: string) => {
    // Both items are offered at "1". That matches the recorded skill, so it yields no change,
    // whereas the script counts as new.
    const configItems = [SKILL, SCRIPT].map(({ id }) => ({ configItemId: id, lastUpdatedAt: "1" }));
    const plugins = [{ pluginId: "p1", lastUpdatedAt, configItems }];
    const resources = { marketplaces: { other: { lastUpdatedAt: "1", plugins } } };
    const snapshot = { organizationId: "org", orgMemberId, resources };
    return (await write("POST desktop-cloud-sync", { snapshot })).body;
  };
  const gone = { resourceKind: "marketplace", id: "gone", kind: "removed" };
  const plugin = { id: "p1", kind: "modified", marketplaceId: "other", nextLastUpdatedAt: "2" };
  const script = { resourceKind: "configItem", id: SCRIPT.id, kind: "new", pluginId: "p1" };

  // The two syncs run at once and write to the same stored state. Neither may overwrite the
  // other's entry.
  const [first] = await Promise.all([sync("ann", "2"), sync("bo", "1")]);
  // Ann's snapshot has the plugin at "2" against the installed "1", hence a modified plugin beside
  // the vanished marketplace and the new script.
  assert.partialDeepStrictEqual(first.changes, [gone, plugin, script]);
  // Ann's second snapshot has the plugin at "1" again. The change queued before stays, and the
  // other two aren't queued twice.
  await sync("ann", "1");
  const { entries } = (await read("GET desktop-cloud-sync")).body;
  // Entries are keyed by organization and member, as in "org::ann". Bo never saw version "2", so
  // `p1` is missing from that queue.
  const queues = Object.entries(entries as Record<string, { pendingChanges: { id: string }[] }>);
  assert.deepEqual(
    Object.fromEntries(
      queues.map(([key, entry]) => [key, entry.pendingChanges.map(({ id }) => id)]),
    ),
    { "org::ann": ["p1", "gone", SCRIPT.id], "org::bo": ["gone", SCRIPT.id] },
  );
  // A blank member id makes the whole snapshot count as missing.
  assert.equal((await sync(" ", "1")).message, "snapshot is required");
});
