/*
 * Builds an older installation in a temporary home folder, runs the move on it and compares the
 * resulting files and database rows with what is expected. Each test writes its old files first,
 * then calls `start`, which builds a new move every time, so whatever one start remembers for the
 * next is read from disk. `old` holds the places that the move reads and `roots` those it fills.
 * The beta tests set up two editions in one home: the normal edition's `roots` are then the
 * source, and a copy must leave them as they were.
 */
import assert from "node:assert/strict";
import { hash } from "node:crypto";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { createRecordTables, upsertJsonRow } from "@ombrelay/foundation/database/tables";
import { resolveCopySource } from "@ombrelay/foundation/layout/copy-source";
import { readChatsState } from "@ombrelay/foundation/move/chats-state";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import { MIB } from "@ombrelay/foundation/values/amounts";
import { copyOptions } from "../move.ts";
import { MOVE_STEPS } from "../step-lists.ts";
import {
  filesIn,
  inDatabase,
  olderInstallation,
  put,
  putChats,
  readJson,
  select,
} from "../testing/older-installation.ts";

const install = async (t: TestContext) => olderInstallation(await temporaryFolder(t));
const RAIL = { type: "remote", url: "https://mcp.brivane.example/rail" };
/**
 * The header makes this entry secret in part: the move keeps it whole, while the beta's copy keeps
 * the address and drops `headers`.
 */
const WIKI = { type: "remote", url: "https://wiki.example/mcp", headers: { authorization: "key" } };
/**
 * Here the secret is in the address itself, so the beta's copy leaves out the whole entry.
 */
const KEYED = { type: "remote", url: "https://crm.example/mcp?token=1" };

/**
 * Fills a runtime database whose tables have fewer columns than `createRecordTables` gives them.
 * It serves as the old database of a move and as the normal edition's database for a beta copy,
 * and the tests count on these exact rows.
 */
function putRecords(file: string, project: string) {
  // The third path climbs out of `.opencode` to the project's own `secret.md`. A record like this
  // must lead neither to an instruction in the new setup nor to the removal of that file.
  const files = [
    { path: ".opencode/context/tone.md", objectType: "context" },
    { path: ".opencode/context/edited.md", objectType: "context" },
    { path: ".opencode/../secret.md", objectType: "context" },
    ...["wiki", "keyed", "brivane-cloud"].map((name) => ({
      path: `opencode.jsonc#mcp.${name}`,
      objectType: "mcp",
    })),
  ];
  inDatabase(file, (database) => {
    createRecordTables(database);
    // The key is wrapped before it is stored, so "app" becomes the row `__ombrelay_app__`;
    // `documentIn` wraps it the same way when it reads.
    const write = (table: string, key: string, value: object) =>
      database.prepare(upsertJsonRow(table)).run(`__ombrelay_${key}__`, JSON.stringify(value), 1);
    write("ombrelay_workspace_configs", "app", { brivaneOrgId: "org", desktopCloudSync: {} });
    write("cloud_plugin_install_configs", "app", { plugins: { kit: { files } } });
    write("runtime_opencode_configs", "locale_preference", { locale: "sv" });
    write("runtime_opencode_configs", "telemetry", { choice: "off" });
    const mcp = { wiki: WIKI, keyed: KEYED, "brivane-cloud": RAIL };
    write("runtime_opencode_configs", "engine_global", { mcp, provider: {} });
    // The columns go before the rows come, because the inserts into the two artifact tables name
    // no columns and must match what is left. Two rows are orphans on purpose: 'b.md' belongs to a
    // workspace that no list has, and the run 'stray' to a task that doesn't exist. Neither may
    // arrive.
    database.exec(`
      ALTER TABLE workspace_artifacts DROP COLUMN kind;
      ALTER TABLE published_artifacts DROP COLUMN key_path;
      ALTER TABLE published_artifacts DROP COLUMN member_id;
      INSERT INTO workspace_artifacts VALUES ('ws', 'a.md', NULL, 1, 1, 's', 1, NULL), ('gone', 'b.md', NULL, 1, 1, 's', 1, NULL);
      INSERT INTO published_artifacts VALUES ('org', '${project}', 'a.html', 'id', 'l', 1, 'org', 'f', 1, NULL);
      INSERT INTO scheduled_tasks (id, org_id, member_id, name, prompt, model_provider, model_id, created_at)
        VALUES ('task', 'org', 'me', 'Daily', 'Go', 'p', 'm', 1);
      INSERT INTO scheduled_task_runs (id, task_id, session_id, started_at, status)
        VALUES ('run', 'task', 'chat', 1, 'x'), ('stray', 'gone', NULL, 1, 'x');`);
  });
}

/**
 * A missing row gives null instead of an error, since the default text "null" is then what gets
 * parsed.
 */
const documentIn = (file: string, table: string, key: string) => {
  const [text = "null"] = select(
    file,
    `SELECT config_json FROM ${table} WHERE workspace_id = '__ombrelay_${key}__'`,
  );
  return JSON.parse(String(text));
};

test("what is closed to the member comes at the first start after it was opened", {
  skip: process.getuid?.() === 0 && "to root no file is closed",
}, async (t) => {
  const { roots, old, start, entryOf } = await install(t);
  const { envFile } = roots.server;
  const skill = join(roots.content.skills, "tea/SKILL.md");
  put(old.server.envFile, { variables: [{ key: "TEA" }] });
  put(join(old.member.skills, "tea/SKILL.md"), "---\nname: tea\n---\n");
  // Mode 0 closes the file, and below it the folder, to their own owner as well, but not to root,
  // hence the skip above.
  chmodSync(old.server.envFile, 0);
  chmodSync(old.member.skills, 0);
  await start();
  // `filter` keeps the paths that exist, so the empty list says that neither arrived, and the next
  // start shows that both were still owed.
  assert.deepEqual([envFile, skill].filter(existsSync), []);
  assert.match(entryOf("environment")?.note ?? "", /is closed to you\. To open it, run/);

  chmodSync(old.server.envFile, 0o600);
  chmodSync(old.member.skills, 0o700);
  await start();
  assert.deepEqual([envFile, skill].filter(existsSync), [envFile, skill]);
});

test("projects, records and variables come once, and the cleanup removes only the app's own", async (t) => {
  const { home, roots, old, start, reasonsOf } = await install(t);
  const project = join(home, "garden");
  put(join(project, ".opencode/context/tone.md"), "kind");
  put(join(project, ".opencode/context/edited.md"), "as installed");
  put(join(project, ".opencode/ombrelay.json"), { version: 1, workspace: {} });
  put(join(project, "opencode.jsonc"), '// mine\n{"$schema": "x"}');
  put(join(project, "secret.md"), "mine");
  // A second way to the same folder: the entry 'twice' goes through this link and must not become
  // a second project.
  symlinkSync(project, join(home, "link"));
  const workspaces = [
    { id: "ws", path: project },
    { id: "twice", path: join(home, "link") },
    { id: "far", path: "/far", workspaceType: "remote" },
  ];
  put(old.desktop.workspacesFile, { workspaces });
  // The server's list has the same folder under another id. The one project that arrives is called
  // 'served' and keeps its extra folder, yet the artifact recorded under 'ws' still comes along.
  put(old.server.configFile, {
    workspaces: [{ id: "served", path: project, extraFolders: ["/more"] }],
  });
  // One variable for each case: API_KEY already has a newer value and keeps it, TEA is added
  // behind it, and the one with the app's own prefix stays out.
  put(old.server.envFile, {
    variables: [{ key: "API_KEY", value: "old" }, { key: "TEA" }, { key: "ombrelay_x" }],
  });
  put(roots.server.envFile, { variables: [{ key: "API_KEY", value: "new" }] });
  put(old.files.mcpAuthFile, { "brivane-cloud": {}, mine: {} });
  // The name is the app's own but the address isn't, so the cleanup has to keep the entry and say
  // why.
  put(old.server.runtimeConfigFile, {
    mcp: { "brivane-cloud": { url: "https://notbrivane.example" } },
  });
  putRecords(old.server.runtimeDb, project);
  // Both marks hold the hash of "as seeded". The text of `seeded` still matches its mark, so the
  // cleanup removes that skill; the text of `edited` doesn't, so it counts as the member's and
  // stays.
  for (const [name, text] of Object.entries({ seeded: "as seeded", edited: "edited" })) {
    put(join(old.member.skills, name, "SKILL.md"), text);
    put(join(old.member.skills, name, ".brivane-work-bundled"), hash("sha256", "as seeded"));
  }
  const before = filesIn(old.server.dir);
  const lowered: string[] = [];

  // Without the last step nothing old is removed yet, so the old server folder can be compared
  // byte for byte. The full start further down does the cleanup.
  await start({ steps: MOVE_STEPS.slice(0, -1), lowerTelemetry: (level) => lowered.push(level) });
  assert.deepEqual([filesIn(old.server.dir), lowered], [before, ["off"]]);
  assert.deepEqual(readJson(roots.server.configFile).workspaces, [
    {
      id: "served",
      path: project,
      name: "garden",
      preset: "starter",
      workspaceType: "local",
      extraFolders: ["/more"],
    },
  ]);
  assert.deepEqual(readJson(roots.server.envFile).variables, [
    { key: "API_KEY", value: "new" },
    { key: "TEA" },
  ]);
  const { runtimeDb } = roots.server;
  // The mask cuts off the file type bits, so 0o100600 becomes 0o600: only the member may read the
  // database.
  assert.equal(statSync(runtimeDb).mode & 0o777, 0o600);
  assert.deepEqual(documentIn(runtimeDb, "ombrelay_workspace_configs", "app"), {
    brivaneOrgId: "org",
  });
  // The cloud entry and the empty `provider` are gone, and the two context files have become
  // instructions that point into the plugins folder.
  assert.deepEqual(documentIn(runtimeDb, "runtime_opencode_configs", "engine_global"), {
    mcp: { wiki: WIKI, keyed: KEYED },
    instructions: ["tone.md", "edited.md"].map((name) =>
      join(roots.agent.plugins, "context", name),
    ),
  });
  const rows = `SELECT path FROM workspace_artifacts UNION ALL SELECT path FROM published_artifacts
    UNION ALL SELECT id FROM scheduled_tasks UNION ALL SELECT id FROM scheduled_task_runs`;
  // The four selects follow one another, so this is one row from each table, with both orphans
  // left out.
  assert.deepEqual(select(runtimeDb, rows), ["a.md", "a.html", "task", "run"]);

  // Changed between the copy and the cleanup: the cleanup must compare the file as it is now, or
  // it would delete the member's edit.
  put(join(project, ".opencode/context/edited.md"), "by the member");
  const move = await start();
  // `tone.md` and `ombrelay.json` were the app's and are gone. `secret.md` is still here although
  // a plugin record pointed at it.
  assert.deepEqual(Object.keys(filesIn(project)).sort(), [
    ".opencode/context/edited.md",
    "opencode.jsonc",
    "secret.md",
  ]);
  assert.deepEqual(Object.keys(filesIn(old.member.skills)).sort(), [
    "edited/.brivane-work-bundled",
    "edited/SKILL.md",
  ]);
  assert.deepEqual(readJson(old.files.mcpAuthFile), { mine: {} });
  // The cleanup takes only the cloud entry out of the old database too, and leaves the member's
  // two servers with their header and token.
  assert.deepEqual(
    documentIn(old.server.runtimeDb, "runtime_opencode_configs", "engine_global").mcp,
    { wiki: WIKI, keyed: KEYED },
  );
  assert.ok(
    reasonsOf("cleanup")?.includes(
      "the brivane-cloud entry does not point at a Brivane address, kept",
    ),
  );

  // The owner and report files are the move's own bookkeeping, which a further run may rewrite, so
  // they are left out of the comparison.
  const data = () =>
    Object.entries(filesIn(home)).filter(([name]) => !/(owner|move-report)\.json$/.test(name));
  const moved = data();
  // Without "TEA", which comes back.
  put(roots.server.envFile, { variables: [{ key: "API_KEY", value: "new" }] });
  assert.ok((await move.runAgain()).steps.every(({ status }) => status === "done"));
  // Equal to the state before TEA was taken out: the repeated run restored it from the old file,
  // left API_KEY at "new" and changed nothing else.
  assert.deepEqual(data(), moved);

  if (process.getuid?.() === 0) return; // to root no file is closed
  // With the task gone from the new database and the old one closed, the repeated run has to fail.
  // The following start must then make up for it without being asked again.
  inDatabase(runtimeDb, (database) => database.exec("DELETE FROM scheduled_tasks"));
  chmodSync(old.server.runtimeDb, 0);
  assert.ok((await move.runAgain()).steps.some(({ status }) => status === "failed"));
  chmodSync(old.server.runtimeDb, 0o600);
  await start();
  // The task is back exactly once, and switched off.
  assert.deepEqual(select(runtimeDb, "SELECT enabled FROM scheduled_tasks"), [0]);
});

test("the member's own content comes whole or stays behind with its reason, and nothing is replaced", async (t) => {
  const { home, roots, old, start, reasonsOf } = await install(t);
  const { skills, commands, configDir, agentsFile } = old.member;
  // The last name leaves `skills` for the folder `skill` beside it. Its `deploy` differs from
  // `Deploy` only in case, and the two would be one folder on many file systems.
  for (const name of ["Deploy", "mine", "team/a", "../skill/deploy"])
    put(join(skills, name, "SKILL.md"), "old");
  put(join(skills, "Deploy/scripts/run.sh"), "run");
  // The same skill lies in the old folder and among the plugins that have already come, so it must
  // not turn up in the member's content as well.
  for (const folder of [skills, join(roots.agent.plugins, "skills")])
    put(join(folder, "kit/of-a-plugin/SKILL.md"), "old");
  // The plugin has the name of the member's own skill.
  put(join(roots.agent.plugins, "skills/Deploy/of-a-plugin/SKILL.md"), "old");
  put(join(home, "elsewhere/SKILL.md"), "linked");
  mkdirSync(join(skills, "empty"));
  // Three links to the home folder at three depths: as a skill, inside a group and inside a skill.
  // Following any of them would copy the whole home, and each has its own reason below. `Deploy`
  // still arrives, without its link.
  for (const name of ["home", "team/b", "Deploy/link"]) symlinkSync(home, join(skills, name));
  // A link to an ordinary folder is followed, and its files arrive as real files.
  symlinkSync(join(home, "elsewhere"), join(configDir, "skill/linked"));
  put(agentsFile, "be brief");
  for (const name of ["weekly.md", "mine.md", "kit/of-a-plugin.md"])
    put(join(commands, name), "old");
  // This command and the skill below it exist on both sides; the text "new" must survive.
  put(join(roots.member.commands, "mine.md"), "new");
  put(join(roots.content.skills, "mine/SKILL.md"), "new");
  // Such a remainder must neither block the skill `Deploy` nor stay behind in the content folder.
  put(join(roots.content.skills, "Deploy.move-staging/half"), "of a run that was cut off");

  await start();
  // The whole tree is compared, so a file too many fails the test just as a missing one does.
  assert.deepEqual(filesIn(roots.content.root), {
    "AGENTS.md": "be brief",
    "commands/mine.md": "new",
    "commands/weekly.md": "old",
    "skills/Deploy/SKILL.md": "old",
    "skills/Deploy/scripts/run.sh": "run",
    "skills/linked/SKILL.md": "linked",
    "skills/mine/SKILL.md": "new",
    "skills/team/a/SKILL.md": "old",
  });
  // The order counts. The reasons belong to `Deploy/link`, `empty`, `home`, `kit`, `mine` and
  // `team/b`, and then to `deploy` from the second folder.
  assert.deepEqual(reasonsOf("skills"), [
    "a link inside a skill is not followed",
    "no SKILL.md in it",
    "a link to the home folder or a folder holding it, not followed",
    "a plugin's skill, which came with its plugin",
    "already in Your content, not replaced",
    "a link inside a group is not followed",
    `the name is the same as ${join(skills, "Deploy")} apart from case, not merged`,
  ]);
});

test("names that are no UTF-8, as archives may bring, keep neither a skill nor the move's end back", {
  skip: process.platform !== "linux" && "only Linux has such names",
}, async (t) => {
  const { roots, old, start, reasonsOf } = await install(t);
  // Latin-1 writes the last letter as the single byte E9, which in UTF-8 would have to be followed
  // by two more. The path must stay a Buffer, because a string would be encoded as UTF-8 on its
  // way to the file system.
  const odd = (folder: string) => Buffer.from(join(folder, "caf\xe9"), "latin1");
  put(join(old.member.skills, "menu/SKILL.md"), "old");
  put(join(old.member.skills, "menu/drinks/tea"));
  writeFileSync(odd(join(old.member.skills, "menu/drinks")), "coffee");
  // Here the skill's folder itself has such a name. It is skipped with a reason, whereas the odd
  // file inside `menu` is copied along with its skill.
  mkdirSync(odd(old.member.skills));
  const move = await start();
  assert.equal(readFileSync(odd(join(roots.content.skills, "menu/drinks")), "utf8"), "coffee");
  // The list is joined with commas and the pattern allows exactly one, which the reason itself
  // contains. A second reason would add another and fail the match.
  assert.match(String(reasonsOf("skills")), /^its name is not UTF-8[^,]*, [^,]*$/);
  // A skipped name is reported but not owed, otherwise the move would try again at every start.
  assert.ok(move.done());
});

test("a skill that the member deleted stays away while another one is still owed", async (t) => {
  const { roots, old, start } = await install(t);
  put(join(old.member.skills, "small/SKILL.md"), "old");
  put(join(old.member.skills, "large/SKILL.md"), "x".repeat(2000));
  const skills = () => Object.keys(filesIn(roots.content.skills));
  // This leaves 1000 bytes above 64 MiB: the 3 bytes of `small` fit, the 2000 of `large` don't and
  // remain owed.
  await start({ freeBytes: async () => 64 * MIB + 1000 });
  assert.deepEqual(skills(), ["small/SKILL.md"]);
  rmSync(join(roots.content.skills, "small"), { recursive: true });
  await start();
  // `small` is missing but was brought once, so the move must go by its record and not by what it
  // finds in the folder.
  assert.deepEqual(skills(), ["large/SKILL.md"]);
});

test("the beta edition copies chats and setup, but no sign-in, task or share link", async (t) => {
  const { home, roots: normal } = await install(t);
  // Same home, other identity: the beta has its own data folder and finds the normal edition's
  // through `copySource`.
  const { roots, start } = olderInstallation(home, "beta");
  const copySource = resolveCopySource({ platform: "linux", env: {}, home, identityKey: "beta" });
  put(normal.desktop.workspacesFile, { workspaces: [{ id: "ws", path: "/garden" }] });
  put(join(normal.content.skills, "mine/SKILL.md"), "mine");
  put(join(normal.member.commands, "weekly.md"), "mine");
  put(join(normal.agent.plugins, "context/tone.md"), "kind");
  putRecords(normal.server.runtimeDb, "/garden");
  putChats(normal.engine.db, [{ id: "any" }]);
  putChats(normal.engine.harnessDb, [{ id: "harness" }]);
  // Taken before the copy and compared at the end, as the normal edition is still in use and must
  // not change.
  const before = filesIn(normal.userData);

  const move = await start(copyOptions({ ...roots, copySource }));
  // `addChat` gives every chat a share link, so this query finds the chat only if the copy has
  // cleared it.
  assert.deepEqual(select(roots.engine.db, "SELECT id FROM session WHERE share_url IS NULL"), [
    "any",
  ]);
  assert.deepEqual(select(roots.engine.harnessDb, "SELECT id FROM session"), ["harness"]);
  assert.deepEqual(filesIn(roots.content.root), {
    "commands/weekly.md": "mine",
    "skills/mine/SKILL.md": "mine",
  });
  assert.deepEqual(filesIn(roots.agent.plugins), { "context/tone.md": "kind" });
  const { runtimeDb } = roots.server;
  const rows = `SELECT path FROM workspace_artifacts UNION ALL SELECT path FROM published_artifacts
    UNION ALL SELECT id FROM scheduled_tasks UNION ALL SELECT config_json FROM ombrelay_workspace_configs`;
  // Only the artifact came: the published one, the task and the workspace configuration stay with
  // the normal edition.
  assert.deepEqual(select(runtimeDb, rows), ["a.md"]);
  const runChats = "SELECT session_id FROM scheduled_task_runs";
  assert.deepEqual(select(runtimeDb, runChats), ["chat"], "its list leaves them out too");
  const { mcp } = documentIn(runtimeDb, "runtime_opencode_configs", "engine_global");
  // The wiki entry has lost its header, and the entry with a token in its address is missing
  // altogether.
  assert.deepEqual(mcp, { wiki: { type: "remote", url: WIKI.url } });
  assert.deepEqual(await move.copyNotice(), { items: [{ what: "settings", why: "secret" }] });
  // The notice is handed out once, so the second call gives null.
  assert.deepEqual([await move.copyNotice(), await move.copiedLocale()], [null, "sv"]);
  assert.deepEqual([move.available(), filesIn(normal.userData)], [false, before]);
});

test("undo history that a quit kept from the beta's copy comes at its next start", async (t) => {
  const { home, roots: normal } = await install(t);
  const { roots, start, makeMove } = olderInstallation(home, "beta");
  const copySource = resolveCopySource({ platform: "linux", env: {}, home, identityKey: "beta" });
  putChats(normal.engine.db, [{ id: "any" }]);
  put(join(normal.engine.data, "snapshot/garden/HEAD"), "old");
  const options = copyOptions({ ...roots, copySource });
  // A promise that never settles stands for the quit: whatever awaits it gets no further.
  const quit = () => new Promise<never>(() => {});
  const freeBytes = async (folder: string) => (folder === roots.engine.data ? quit() : 1e9);
  // `start` would wait for the background work, which hangs here for good, so only the boot part
  // is awaited.
  await makeMove({ ...options, freeBytes }).runAtBoot();
  // The chat is deleted in the beta before its undo history has come. The next start must bring
  // the history and not the chat.
  select(roots.engine.db, "DELETE FROM session");

  await start(options);
  assert.deepEqual(readChatsState(roots.owner.chatsFile).snapshots, { garden: "done" });
  assert.deepEqual(select(roots.engine.db, "SELECT id FROM session"), []);
  assert.equal((await start(options)).shouldRun(), false);
});

test("the beta's copy makes one pass, and says what was too new or found no room", async (t) => {
  const { home, roots: normal } = await install(t);
  const { roots, start } = olderInstallation(home, "beta");
  const copySource = resolveCopySource({ platform: "linux", env: {}, home, identityKey: "beta" });
  // A version above what this app knows, which makes the copy leave the settings alone and report
  // them as "newer".
  inDatabase(normal.server.runtimeDb, (database) => database.exec("PRAGMA user_version = 2"));
  putChats(normal.engine.db, [{ id: "any" }]);
  const options = copyOptions({ ...roots, copySource });
  // Room for 20,000 bytes above 64 MiB, which is too little for the chat database.
  await start({ ...options, freeBytes: async () => 64 * 1024 * 1024 + 20_000 });
  // The second start has no such limit and still reports "space": the copy isn't tried again, and
  // the notice comes from what the first pass recorded.
  assert.deepEqual((await (await start(options)).copyNotice())?.items, [
    { what: "settings", why: "newer" },
    { what: "chats", why: "space" },
  ]);
});
