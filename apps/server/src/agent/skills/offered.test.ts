/*
 * Runs the skills list on real folders below one temporary folder, with an engine faked by a table
 * of answers. A test writes the member's skills, the copies that the engine is said to have loaded
 * and the places they came from, then compares the rows and the left-out list that come back. The
 * table and the folders are shared and reset before each test, so the tests can't run side by
 * side. Loaded skills are expected first, then those that the agent doesn't get, with the reason
 * in `notUsed` or in the description.
 */
import assert from "node:assert/strict";
import { chmod, mkdir, mkdtemp, realpath, symlink } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test, { after, beforeEach } from "node:test";
import { removeRetrying } from "@ombrelay/foundation/files/remove-entries";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import { temporaryServer } from "../../core/state/testing/temporary-server.ts";
import { recordSkills } from "../cloud-plugins/testing/plugins.ts";
import { recordSharesBuilt } from "./built-shares.ts";
import { type ClashInputs, readClashInputs } from "./clash-inputs.ts";
import { railSkillNames } from "./names.ts";
import { listEngineSkills, skillNameTaken } from "./offered.ts";
import { installedShare, offerSkills, shareOnRail, skillOnRail } from "./testing/catalogue.ts";
import { rootsBelow, write } from "./testing/skill-folders.ts";

/**
 * The system's temporary folder can itself lie behind a link, as on macOS. Resolved here, the
 * expected paths stay equal to those that the code resolves.
 */
const base = await realpath(await mkdtemp(join(tmpdir(), "offered-")));
const roots = rootsBelow(base);
const { skills } = roots.content;
const shipped = join(base, "shipped");
/**
 * A copy keeps its path below this folder. The same path is looked for in the member's skills,
 * then in `shipped`, then in `shares`, and the first that exists is the source.
 */
const copies = join(roots.engine.configRoot, "skills");
const shares = join(roots.agent.plugins, "skills");

/** The engine's responses by path; any other request fails. */
let engine: Record<string, unknown>;
after(() => removeRetrying(base));

beforeEach(async () => {
  engine = { "/skill": [], "/config": {} };
  // This also has to clear the links and closed folders that the previous test left. Only the
  // member's folder is made again, so a test writes whatever copies or plugin files it needs.
  await removeRetrying(base);
  await mkdir(skills, { recursive: true });
});

const skillMd = (name: string) => `---\nname: ${name}\ndescription: It is ${name}\n---\n`;

const nothing: ClashInputs = {
  rail: railSkillNames([]),
  railRead: true,
  installed: [],
  ofPlugins: [],
};
const list = (clash = nothing, isBehind = false) =>
  listEngineSkills({
    isBehind,
    config: { bundledSkillsDir: shipped },
    roots,
    clash: Promise.resolve(clash),
    engine: {
      // The error comes with every answer, even a good one. A path that isn't in the table has
      // undefined data, and that is what makes the request count as failed.
      call: async (_, path) => ({ data: engine[path], error: new Error("The engine failed.") }),
    },
  });

test("each loaded skill leads back to the file it was copied from", async () => {
  for (const folder of ["own", "shipped", "plugin/a", "gone"]) {
    await write(join(copies, folder, "SKILL.md"), "");
  }
  const own = await write(join(skills, "own", "SKILL.md"), skillMd("own"));
  const ships = await write(join(shipped, "shipped", "SKILL.md"), "");
  // The app ships this skill too, but the member's folder is looked in first, so its row must
  // still be "yours".
  await write(join(shipped, "own", "SKILL.md"), "");
  const plugin = await write(join(shares, "plugin", "a", "SKILL.md"), "");
  const gone = join(copies, "gone", "SKILL.md");
  const loaded = (name: string, location: string) => ({ name, location, description: "d" });
  engine = {
    "/skill": [
      loaded("built-in", "<built-in>"),
      loaded("own", join(copies, "own", "SKILL.md")),
      loaded("shipped", join(copies, "shipped", "SKILL.md")),
      loaded("plugin", join(copies, "plugin", "a", "SKILL.md")),
      loaded("gone", gone),
      loaded("outside", "/outside/SKILL.md"),
      loaded("secret-plan", "<x>"),
      { name: "no location" },
    ],
    "/config": {
      agent: { ombrelay: { permission: { skill: { "*": "allow", "secret-*": "deny" } } } },
    },
  };
  const builtIn = { bundled: true, group: "builtin" };
  const answer = await list();
  // "gone" is among the copies but in none of the three sources, and "outside" isn't a copy at
  // all, so both keep the engine's location. "secret-plan" is missing because the last rule that
  // fits it, "secret-*", says deny, and the entry without a location is dropped.
  assert.deepEqual(
    answer?.items.map(({ name, description: _, ...row }) => [name, row]),
    [
      ["built-in", { path: "<built-in>", ...builtIn }],
      ["own", { path: own, group: "yours" }],
      ["shipped", { path: ships, ...builtIn }],
      ["plugin", { path: plugin, group: "plugin" }],
      ["gone", { path: gone, group: "plugin" }],
      ["outside", { path: "/outside/SKILL.md", group: "plugin" }],
    ],
  );
});

test("an engine that fails either question gives no list", async () => {
  // Both questions are asked together and one failure rejects the pair. Without the permission
  // rules, denied skills would show up in the list.
  for (const answers of [{ "/skill": [] }, { "/config": {} }]) {
    engine = answers;
    assert.equal(await list(), null);
  }
});

test("a skill that the member may not read is listed with what opens it", {
  skip: process.getuid?.() === 0 && "to root no file is closed",
}, async () => {
  const closed = await write(join(skills, "letters", "SKILL.md"), skillMd("letters"));
  const closedFolder = join(skills, "notes");
  await write(join(closedFolder, "SKILL.md"), skillMd("notes"));
  await write(join(skills, "whole", "SKILL.md"), skillMd("whole"));
  // A closed folder inside a readable skill is no reason for a row, so "whole" must be missing
  // from the result.
  await mkdir(join(skills, "whole", "parts"), { mode: 0 });
  // The modes change only after all files are written, since a closed folder would refuse them.
  // The names below then come from the folders, as the front matter can't be read.
  for (const path of [closed, closedFolder]) await chmod(path, 0);
  const rows = (await list())?.items.map(({ name, description }) => [name, description]);
  assert.deepEqual(
    rows?.sort(),
    [closed, closedFolder].map((path) => [
      path === closed ? "letters" : "notes",
      `${path} is closed to you. To open it, run in a terminal: chmod u+rwX '${path}'`,
    ]),
  );
  // With the skills folder itself closed, no single skill can be found, so the first row speaks of
  // the whole folder.
  await chmod(skills, 0);
  assert.match((await list())?.items[0]?.description ?? "", /skills is closed to you/);
});

test("while the synced folder that holds the skills is away, the list says so", async () => {
  // The link takes the place of the folder that was made before the test, so that has to go first.
  await removeRetrying(skills);
  await symlink("/nowhere", skills);
  const [row] = (await list())?.items ?? [];
  assert.ok(row?.description.startsWith(`${skills} is a link to a place that isn't there.`));
});

test("a skill with a folder in its file's place is listed with what mends it", async () => {
  const skillFile = join(skills, "letters", "SKILL.md");
  await mkdir(join(skillFile, "odd"), { recursive: true });
  const { name, description } = (await list())?.items[0] ?? {};
  assert.equal(name, "letters");
  assert.ok(description?.startsWith(`${skillFile} is a folder, but the app needs a file there.`));
});

test("what the agent doesn't get is listed with the reason", async (t) => {
  const clash = await write(join(skills, "group", "Mine", "SKILL.md"), skillMd("Weekly"));
  await write(join(skills, "notes", "SKILL.md"), skillMd("notes"));
  const nameless = await write(join(skills, "nameless", "SKILL.md"), "Hi");
  // A SKILL.md below another skill's folder gets no row of its own; only the outer one is
  // expected.
  await write(join(skills, "nameless", "example", "SKILL.md"), "Hi");
  await symlink(join(base, "nowhere"), join(skills, "link"));
  const seed = skillMd("seeded");
  await write(join(skills, "seeded", "SKILL.md"), seed);
  // The stamp matches the file's digest once its newline is trimmed, so the skill counts as
  // unedited. It gets no clash row, although the organisation has a skill of that name.
  await write(join(skills, "seeded", ".brivane-work-bundled"), `${digestOf(seed)}\n`);
  const catalog = [
    skillOnRail("weekly", { pluginName: "Reports" }),
    skillOnRail("seeded"),
    shareOnRail("notes", "plugin:p:c"),
    shareOnRail("carried"),
  ];
  await write(join(shares, "p", "notes_copy", "SKILL.md"), skillMd("notes_copy"));
  const { config } = await temporaryServer(t);
  // This must run before the catalogue and the plugin skills are set up: a server without them has
  // nothing that could clash.
  assert.deepEqual(await readClashInputs(config, roots), nothing);
  offerSkills(config, async () => ({ ok: true, skills: catalog }));
  await recordSkills(config, [
    { plugin: "p", owner: "member", folder: "p/notes_copy" },
    { plugin: "q", owner: "organization", folder: "p/notes_copy" },
  ]);
  const inputs = await readClashInputs(config, roots);
  const answer = await list(inputs);
  assert.deepEqual(answer?.items, [
    {
      name: "Weekly",
      description: "It is Weekly",
      path: clash,
      group: "yours",
      notUsed: { reason: "clash", plugin: "Reports" },
    },
    {
      name: "notes",
      description: "",
      path: "skill://notes",
      group: "plugin",
      notUsed: { reason: "own", capability: "plugin:p:c" },
    },
    {
      name: "link",
      description: "",
      path: join(skills, "link", "SKILL.md"),
      group: "yours",
      notUsed: { reason: "link", refused: "nowhere" },
    },
    {
      name: "nameless",
      description: "",
      path: nameless,
      group: "yours",
      notUsed: { reason: "no_name" },
    },
  ]);
  // Only skills that lose to another are left out here: the member's own by its folder, a share by
  // its capability. The link and the nameless skill have rows but aren't in this list.
  assert.deepEqual(answer?.leftOut, [join("group", "Mine"), "share:plugin:p:c"]);

  const taken = (name: string) => skillNameTaken(answer!.items, name, inputs);
  // "SEEDED" has no row, so the rail's names must be what takes it. "link" is taken by its
  // folder's name, although the link leads nowhere.
  assert.deepEqual(["weekly", "SEEDED", "link"].map(taken), [true, true, true]);
  // A row alone doesn't take a name: the one for "notes" is a share that gives way, and the
  // nameless skill has only its folder's name.
  assert.deepEqual(["notes", "nameless", "free"].map(taken), [false, false, false]);
});

test("of two skills with one name in the member's folder, the unused one says why", async () => {
  const names = ["report", "report copy"];
  const [used, copy] = await Promise.all(
    names.map((folder) => write(join(skills, folder, "SKILL.md"), skillMd("report"))),
  );
  // The engine's copy lies under "report", which traces back to the first folder and so decides
  // which of the two is in use.
  const location = await write(join(copies, "report", "SKILL.md"), "");
  engine["/skill"] = [{ name: "report", location }];
  const [first, second, ...more] = (await list())?.items ?? [];
  assert.deepEqual([first?.path, second?.path, more], [used, copy, []]);
  assert.ok(second?.description.includes(`${used} has the same name`));
});

test("while the engine can't load changes, a new skill is listed all the same, and a removed one as such", async () => {
  const loaded = [];
  for (const name of ["kept", "removed"]) {
    loaded.push({ name, location: await write(join(copies, name, "SKILL.md"), "") });
  }
  engine["/skill"] = loaded;
  const kept = await write(join(skills, "kept", "SKILL.md"), skillMd("kept"));
  const added = await write(join(skills, "added", "SKILL.md"), skillMd("added"));
  const items = (await list(nothing, true))?.items ?? [];
  // "removed" has a copy but no source any more, so it keeps the copy's path and the group
  // "plugin". "kept" has an empty description because the engine's answer gives none.
  assert.deepEqual(
    items.map(({ path, group, description }) => [path, group, description.split(" while ")[0]]),
    [
      [kept, "yours", ""],
      [loaded[1]?.location, "plugin", "It was removed. The agent keeps it"],
      [added, "yours", "The agent can't get it"],
    ],
  );
});

test("a plugin's skill that has the name of another is listed as not used", async () => {
  const own = await write(join(copies, "notes", "SKILL.md"), "");
  await write(join(skills, "notes", "SKILL.md"), skillMd("notes"));
  engine["/skill"] = [{ name: "notes", location: own }];
  const ofPlugins = ["Notes", "plan"].map((name) => installedShare(name));
  const items = (await list({ ...nothing, ofPlugins }))?.items;
  // "Notes" folds to the name of the loaded skill and gives way to it. "plan" isn't loaded either,
  // but nothing has its name, so it gets no row.
  assert.deepEqual(
    items?.map(({ name, notUsed }) => [name, notUsed?.reason]),
    [
      ["notes", undefined],
      ["Notes", "own"],
    ],
  );
});

test("of two plugins' skills with one name, the unused one says why", async () => {
  const file = (plugin: string) => join(shares, plugin, "plan", "SKILL.md");
  for (const plugin of ["p", "q"]) await write(file(plugin), skillMd("plan"));
  // Only q's copy is loaded. The engine's answer decides which skill is in use, not the order of
  // the plugins, where p comes first.
  const location = await write(join(copies, "q", "plan", "SKILL.md"), skillMd("plan"));
  engine["/skill"] = [{ name: "plan", location }];
  const ofPlugins = ["p", "q"].map((plugin) => ({ ...installedShare("plan"), file: file(plugin) }));
  const items = (await list({ ...nothing, ofPlugins }))?.items ?? [];
  assert.deepEqual(
    items.map(({ path }) => path),
    [file("q"), file("p")],
  );
  assert.ok(items[1]?.description.includes(`${file("q")} has the same name`));
});

test("while the rail can't be read, the last rebuild's decision stands", async () => {
  const installed = ["a", "b"].map((name) => installedShare(name));
  const unread = { ...nothing, railRead: false, installed };
  // No rebuild is recorded yet, so there is no earlier decision to keep and nothing is left out.
  assert.deepEqual((await list(unread))?.leftOut, []);
  recordSharesBuilt(roots.engine.configRoot, {
    own: new Set(),
    installed,
    rail: [],
    leftOut: installed.slice(1),
  });
  assert.deepEqual((await list(unread))?.leftOut, ["share:plugin:p:b"]);
  // Once the rail is readable, the recorded decision no longer counts. No name clashes now, so "b"
  // is no longer left out.
  assert.deepEqual((await list({ ...unread, railRead: true }))?.leftOut, []);
});
