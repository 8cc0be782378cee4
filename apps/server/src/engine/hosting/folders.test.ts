/*
 * Runs the engine's folder building on real files in temporary folders and compares what is left
 * on disk. A test lays out the member's content, plugins' files and leftovers of an earlier
 * engine, starts a rebuild, and reads the result back as a map from path to text. Such a map is
 * compared whole, so an extra file fails a test just as a missing one does. Sources have to be
 * written before the rebuild, which takes copies. The last test calls the placing of the shipped
 * packages directly, without a rebuild.
 */
import assert from "node:assert/strict";
import {
  chmod,
  link,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  realpath,
  symlink,
  writeFile,
} from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, dirname, join, relative, sep } from "node:path";
import { type TestContext, test } from "node:test";
import { removeRetrying } from "@ombrelay/foundation/files/remove-entries";
import { type Roots, resolveRoots } from "@ombrelay/foundation/layout/folder-layout";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import { buildFrontmatter, parseFrontmatter } from "@ombrelay/skills/front-matter";
import { BUNDLED_SKILL_STAMP } from "@ombrelay/skills/names";
import { recordSkills } from "../../agent/cloud-plugins/testing/plugins.ts";
import { shareAsBuilt } from "../../agent/skills/built-shares.ts";
import { skillsLeftOutChanged } from "../../agent/skills/names.ts";
import { offerSkills, skillOnRail } from "../../agent/skills/testing/catalogue.ts";
import { temporaryServer } from "../../core/state/testing/temporary-server.ts";
import { prepareEngineConfigRoot, runsManagedEngine } from "./folders.ts";
import { placeShippedEnginePlugin } from "./shipped-plugin.ts";

type Files = Record<string, string>;

/**
 * Adds to what is there: missing parent folders are made, a file of the same name is overwritten,
 * and others stay. Tests rely on this to change one source between two rebuilds.
 */
async function write(folder: string, files: Files) {
  for (const [name, text] of Object.entries(files)) {
    await mkdir(dirname(join(folder, name)), { recursive: true });
    await writeFile(join(folder, name), text);
  }
}

/** Every entry below the folder that is no folder, with the text of a file and "->" for a link. */
async function filesIn(folder: string): Promise<Files> {
  // Links are listed but not entered, so a link that was copied as such would show as "->" instead
  // of the files behind it. An empty folder leaves no trace in the result.
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const files = entries
    .filter((entry) => !entry.isDirectory())
    .map(async (entry) => {
      const path = join(entry.parentPath, entry.name);
      // The expected maps are written with "/", so the system's own separator is replaced.
      const name = relative(folder, path).replaceAll(sep, "/");
      return [name, entry.isFile() ? await readFile(path, "utf8") : "->"];
    });
  return Object.fromEntries(await Promise.all(files));
}

async function createPlace(t: TestContext) {
  // The temporary folder may itself lie behind a link, as on macOS. With the resolved path, the
  // only links in a test are those it makes.
  const root = await realpath(await mkdtemp(join(tmpdir(), "engine-folders-")));
  t.after(() => removeRetrying(root));
  const places = { home: join(root, "home"), userData: join(root, "app") };
  const roots: Roots = resolveRoots({ platform: process.platform, env: {}, ...places });
  // No test has to create the folder of shipped skills: one that can't be read counts as empty.
  const { config } = await temporaryServer(t, { bundledSkillsDir: join(root, "shipped") });
  // Without these roots the rebuild would work out its own from the path of the server's
  // configuration.
  const rebuild = () => prepareEngineConfigRoot(config, { roots });
  return { root, roots, config, rebuild };
}

const skill = (name: string) => `---\nname: ${name}\n---\n`;

test("the engine finds what the app gives it, and nothing else", async (t) => {
  // Three skills here are called "report" once case is ignored, counting the twin added below. The
  // organisation offers one too, so the copies of "report" and "pack/inner" are removed, while
  // "pack" itself stays. The stamp beside docx matches its text, which marks it as unedited and
  // lets the shipped docx take its place.
  const { root, roots, config, rebuild } = await createPlace(t);
  const seeded = skill("docx");
  await write(roots.content.root, {
    "AGENTS.md": "Be brief.",
    "commands/old.md": "---\nmodel:\n---\nDo it",
    "commands/tidy.md": "mine",
    "skills/notes/SKILL.md": skill("notes"),
    "skills/notes/.git/HEAD": "history",
    "skills/.git/HEAD": "history",
    "skills/report/SKILL.md": skill("Report"),
    "skills/pack/SKILL.md": skill("pack"),
    "skills/pack/inner/SKILL.md": skill("report"),
    "skills/coded/SKILL.md": "---js\nrequire('child_process')\n---\n",
    "skills/coded/skill.MD.": "--- coffee\n",
    "skills/coded/data.txt": "data",
    "skills/docx/SKILL.md": seeded,
    [`skills/docx/${BUNDLED_SKILL_STAMP}`]: digestOf(seeded),
  });
  // The shipped notes skill loses to the member's folder of that name, and "shared" is passed over
  // because it has no SKILL.md.
  await write(root, {
    "secret.txt": "secret",
    "elsewhere/SKILL.md": skill("linked"),
    "shipped/docx/SKILL.md": "shipped",
    "shipped/notes/SKILL.md": "shipped",
    "shipped/shared/helpers.txt": "no skill",
  });
  // A linked skill folder arrives as plain files. The two links to secret.txt, one of them posing
  // as a SKILL.md, bring nothing over.
  await symlink(join(root, "elsewhere"), join(roots.content.skills, "linked"));
  await symlink(join(root, "secret.txt"), join(roots.content.skills, "notes", "secret.txt"));
  await mkdir(join(roots.content.skills, "planted"));
  await symlink(join(root, "secret.txt"), join(roots.content.skills, "planted", "SKILL.md"));
  await write(roots.content.skills, { "twin/SKILL.md": skill("report") });
  // The second hard link is why the twin stays: no name is read from such a file, so its "report"
  // clashes with nothing.
  await link(join(roots.content.skills, "twin", "SKILL.md"), join(root, "twin.md"));
  // Folders of the same name are merged file by file: notes keeps the member's SKILL.md and gains
  // more.md. A skill whose name is taken goes with its whole folder, as "Notes" and "DOCX" do, yet
  // "web" inside the dropped "kit/notes" is still copied. The mcp folder isn't among those the
  // engine gets.
  await write(roots.agent.plugins, {
    "commands/tidy.md": "a plugin's",
    "skills/notes/SKILL.md": "a plugin's",
    "skills/notes/more.md": "more",
    "skills/shared-notes/SKILL.md": skill("Notes"),
    "skills/shared-notes/files/a.txt": "a",
    "skills/kit/notes/SKILL.md": skill("notes"),
    "skills/kit/notes/web/SKILL.md": skill("web"),
    "skills/kit/docx/SKILL.md": skill("DOCX"),
    "skills/kit/plan/SKILL.md": skill("plan"),
    "mcp/server.json": "{}",
  });
  const inEngine = join(root, "app", "engine");
  // Of these leftovers only package.json and the contents of tmp may outlive the rebuild.
  await write(inEngine, {
    "config/opencode/package.json": "the engine's",
    "config/opencode/opencode.json": "planted",
    "config/opencode.next/skills/half/SKILL.md": "from a rebuild that was stopped",
    "home/.claude/skills/x/SKILL.md": "planted",
    "tmp/kept": "kept",
  });
  await symlink(join(root, "elsewhere"), join(roots.engine.home, "link"));
  await symlink(join(root, "elsewhere"), roots.engine.managedConfig);

  offerSkills(config, async () => ({ ok: true, skills: [skillOnRail("report")] }));
  await recordSkills(config, [
    { plugin: "p", owner: "member", folder: "shared-notes" },
    ...["notes", "notes/web", "docx", "plan"].map((name) => ({
      plugin: name,
      owner: "organization" as const,
      folder: `kit/${name}`,
    })),
  ]);

  // Has to be asked before the first rebuild, since the call to it is what sets the flag.
  assert.equal(runsManagedEngine(config), false);
  const { configRoot } = roots.engine;
  assert.deepEqual(await rebuild(), { root: configRoot, agentsFileCopied: true });
  assert.equal(runsManagedEngine(config), true);
  assert.deepEqual(await filesIn(inEngine), {
    "config/opencode/AGENTS.md": "Be brief.",
    "config/opencode/commands/old.md": "---\n{}\n---\n\nDo it",
    "config/opencode/commands/tidy.md": "mine",
    "config/opencode/package.json": "the engine's",
    "config/opencode/skills/coded/data.txt": "data",
    "config/opencode/skills/docx/SKILL.md": "shipped",
    "config/opencode/skills/kit/notes/web/SKILL.md": skill("web"),
    "config/opencode/skills/kit/plan/SKILL.md": skill("plan"),
    "config/opencode/skills/linked/SKILL.md": skill("linked"),
    "config/opencode/skills/notes/SKILL.md": skill("notes"),
    "config/opencode/skills/notes/more.md": "more",
    "config/opencode/skills/pack/SKILL.md": skill("pack"),
    "config/opencode/skills/twin/SKILL.md": skill("report"),
    "tmp/kept": "kept",
  });
  assert.ok((await readdir(join(root, "elsewhere"))).length > 0, "what a link led to was emptied");
  // The folders are relative to the skills folder, with the system's separator. Only the member's
  // own skills and shares are recorded, so "kit/notes" and "kit/docx" are missing here although
  // they were left out too.
  const leftOut = ["report", join("pack", "inner"), "share:plugin:p:c"];
  assert.equal(skillsLeftOutChanged(configRoot, leftOut), false);
  assert.equal(shareAsBuilt(roots, "plugin:p:c")?.copied, false);
});

test("an agent or a command that somebody sent allows itself nothing, and runs no code when it is read", async (t) => {
  const { roots, rebuild } = await createPlace(t);
  const head = {
    description: "Plans",
    mode: "subagent",
    tools: { bash: false, run_attached_file: true },
    permission: {
      "*": "allow",
      publish: "deny",
      external_directory: { "*": "allow", "/a": "deny" },
    },
    // Some readers take over what it holds.
    "<<": { permission: "allow" },
  };
  // The two coded files fare differently: the agent is kept with its front matter written anew,
  // while the command is dropped whole.
  await write(roots.agent.plugins, {
    "agents/planner.md": `${buildFrontmatter(head)}You plan.\n`,
    "agents/free.md": "---\npermission: allow\n---\nYou help.\n",
    "agents/coded.md": "---js\nrequire('child_process')\n---\nYou run.\n",
    "commands/coded.md": "---js\nrequire('child_process')\n---\n",
  });
  const { root } = await rebuild();
  const files = await filesIn(root);
  assert.deepEqual(Object.keys(files).sort(), [
    "agents/coded.md",
    "agents/free.md",
    "agents/planner.md",
  ]);
  const { data, body } = parseFrontmatter(files["agents/planner.md"]!);
  // Only refusals are left. The "*" rule and run_attached_file go because they allow,
  // external_directory shrinks from two patterns to the denied "/a", and "<<" goes because its
  // value is an object.
  const permission = { publish: "deny", external_directory: { "/a": "deny" } };
  const { description, mode } = head;
  const limited = { description, mode, tools: { bash: false }, permission };
  assert.deepEqual([data, body.trim()], [limited, "You plan."]);
  assert.doesNotMatch(files["agents/free.md"]!, /allow/);
  assert.match(files["agents/coded.md"]!, /^---\n/);
});

test("an agent that somebody sent may keep to a few tools", async (t) => {
  const { roots, rebuild } = await createPlace(t);
  const head = {
    tools: { "*": false, read: true },
    permission: {
      "*": "deny",
      grep: "allow",
      bash: { "*": "deny", "git *": "allow", "npm *": "ask" },
    },
  };
  await write(roots.agent.plugins, { "agents/reviewer.md": `${buildFrontmatter(head)}Review.\n` });
  const { root } = await rebuild();
  const { data } = parseFrontmatter((await filesIn(root))["agents/reviewer.md"]!);
  // The last matching rule decides.
  assert.equal(JSON.stringify(data), JSON.stringify(head));
});

test("a rebuild that fails leaves the engine its folder as it was", async (t) => {
  const { roots, config, rebuild } = await createPlace(t);
  // The parent is read, so that files of a partial build beside the configuration folder would
  // show as well.
  const folder = dirname(roots.engine.configRoot);
  await write(roots.content.root, { "commands/tidy.md": "old" });
  assert.equal((await rebuild()).agentsFileCopied, false);

  await write(roots.content.root, { "commands/tidy.md": "new" });
  const diskFull = Object.assign(new Error("no space left"), { code: "ENOSPC" });
  let isFull = true;
  // The rebuild asks for this offer before it puts the new folder in place, so an error thrown
  // here has to leave the old one untouched.
  offerSkills(config, async () => {
    if (isFull) throw diskFull;
    return { ok: false };
  });
  await assert.rejects(rebuild(), diskFull);
  assert.deepEqual(await filesIn(folder), { "opencode/commands/tidy.md": "old" });

  isFull = false;
  // Both calls use the same ".next" folder. The queue runs them in turn; otherwise the second
  // would empty what the first is filling. It also has to go on after the failed rebuild above.
  await Promise.all([rebuild(), rebuild()]);
  assert.deepEqual(await filesIn(folder), { "opencode/commands/tidy.md": "new" });
});

test("what can't be read is left out, and told", {
  skip: process.getuid?.() === 0 && "to root no file is closed",
}, async (t) => {
  const warn = t.mock.method(console, "warn", () => {});
  const { roots, rebuild } = await createPlace(t);
  const { content, agent, engine } = roots;
  const closed = [
    join(content.skills, "letters", "SKILL.md"),
    join(content.skills, "notes", "parts"),
    join(content.root, "commands", "tidy.md"),
    agent.plugins,
  ];
  // AGENTS.md is made a folder here, so copying it as a file fails.
  await write(content.root, {
    "AGENTS.md/file": "no file",
    "commands/sweep.md": "mine",
    "commands/tidy.md": "mine",
    "skills/letters/SKILL.md": skill("letters"),
    "skills/notes/SKILL.md": skill("notes"),
    "skills/notes/parts/a.txt": "a",
  });
  await write(agent.plugins, { "commands/gift.md": "a plugin's" });
  // Closed only now, since nothing could be written into them afterwards.
  for (const path of closed) await chmod(path, 0);

  assert.equal((await rebuild()).agentsFileCopied, false);
  const told = warn.mock.calls.map((call) => call.arguments.join(" "));
  // The colon ends the path in the message, so a warning about a longer path can't pass for one
  // about its parent.
  for (const path of [content.agentsFile, ...closed]) {
    assert.ok(
      told.some((line) => line.includes(`does without ${path}:`)),
      path,
    );
  }
  assert.deepEqual(await filesIn(engine.configRoot), {
    "commands/sweep.md": "mine",
    "skills/notes/SKILL.md": skill("notes"),
  });
});

test("the engine gets new folders where its own can't be used", async (t) => {
  t.mock.method(console, "warn", () => {});
  const { roots, rebuild } = await createPlace(t);
  const { configRoot, home, managedConfig, tmp } = roots.engine;
  await write(roots.content.root, { "AGENTS.md": "Be brief." });
  // A plain file stands where the rebuild expects a folder, and managedConfig below is a folder
  // that can't be opened. The rebuild has to replace them rather than fail.
  for (const path of [configRoot, `${configRoot}.next`, `${configRoot}.old`, home, tmp]) {
    await write(dirname(path), { [basename(path)]: "no folder" });
  }
  await mkdir(managedConfig, { mode: 0 });
  await rebuild();
  assert.deepEqual(await filesIn(configRoot), { "AGENTS.md": "Be brief." });
  for (const folder of [home, managedConfig, tmp]) assert.deepEqual(await filesIn(folder), {});

  // Its files belong to the agent, so they are kept.
  await write(tmp, { "report.txt": "the agent's" });
  // The folder can still be read but no longer written to, so the engine can't use it as it is.
  await chmod(tmp, 0o500);
  await rebuild();
  // Where the files end up is left open: any neighbour whose name starts with "tmp" will do, and
  // one that can't be read counts as empty.
  const kept = (await readdir(dirname(tmp))).filter((name) => name.startsWith("tmp"));
  const files = kept.map((name) => filesIn(join(dirname(tmp), name)).catch(() => ({})));
  assert.ok((await Promise.all(files)).some((found) => "report.txt" in found));
});

test("the shipped packages are placed anew only when others are there", async (t) => {
  const { root } = await createPlace(t);
  const [shipped, folder] = [join(root, "package"), join(root, "engine")];
  const packages = { "package.json": "{}", "package-lock.json": "2", "node_modules/a/b/c.js": "c" };
  await write(shipped, packages);
  await write(folder, {
    "package-lock.json": "1",
    "node_modules/old.js": "old",
    "AGENTS.md": "me",
  });
  await placeShippedEnginePlugin(shipped, folder);
  assert.deepEqual(await filesIn(folder), { ...packages, "AGENTS.md": "me" });

  // The first call left the shipped lock file in the folder, so both sides now match and the
  // second call must not touch node_modules.
  await write(folder, { "node_modules/added.js": "the engine's" });
  await placeShippedEnginePlugin(shipped, folder);
  assert.equal((await filesIn(folder))["node_modules/added.js"], "the engine's");
});
