/*
 * Drives the skill commands as the app's pages would, on real files below a temporary home. Each
 * test gets its folders and commands from `skillsDesk`, lays out files with `put`, calls a
 * command, and compares the whole tree with `filesBelow`, so that leftovers and losses show as
 * well as wrong content. Expected refusals come back as values with a code, while broken names and
 * disk errors reject. Where a test needs a crash or a disk error, it passes its own rename to the
 * desk and refuses chosen moves. Several tests build on the state that their earlier steps left,
 * so the order of the steps matters.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import {
  access,
  chmod,
  constants,
  link,
  lstat,
  mkdir,
  readdir,
  rename,
  rm,
  symlink,
} from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { makeZip } from "@ombrelay/foundation/zip/testing/make-zip";
import { filesBelow, put, skillMd, skillsDesk } from "./testing/skills-desk.ts";

/**
 * A nested file and a hidden one are there so that comparing trees shows whether a skill was
 * copied whole.
 */
const REPORT = { "SKILL.md": skillMd("report"), "scripts/run.sh": "echo", ".hidden": "" };

test("a folder or an archive is imported whole, under its skill's name", async (t) => {
  const { home, skills, commands } = await skillsDesk(t);
  await put(join(home, "picked/Report copy"), REPORT);
  // The picked folder holds the skill one level down, next to the extra folder that macOS puts
  // into archives. That folder must not count as a second candidate.
  await put(join(home, "picked"), { "__MACOSX/x": "" });
  assert.partialDeepStrictEqual(await commands.importSkill(null, join(home, "picked")), {
    ok: true,
    name: "report",
  });
  assert.deepEqual(await filesBelow(join(skills, "report")), REPORT);

  const bare = "---\nname: report\n---\n";
  // Method 8 is deflate, so this archive also covers unpacking compressed data.
  await put(home, { "a.skill": makeZip([{ name: "top/SKILL.md", data: bare, method: 8 }]) });
  const archive = join(home, "a.skill");
  assert.partialDeepStrictEqual(await commands.importSkill(null, archive), {
    refusal: { code: "exists" },
    name: "report",
  });
  // The archive's text has no description, which is worth a note but is no reason to refuse it.
  const replaced = await commands.importSkill(null, archive, { overwrite: true });
  assert.equal(replaced.note, "no_description");
  // The script and the hidden file of the earlier import are gone: overwriting replaces the folder
  // and doesn't merge into it.
  assert.deepEqual(await filesBelow(skills), { "report/SKILL.md": bare });

  // Source and target are the same folder here. The import has to copy the source before it moves
  // the old skill away, or there would be nothing left to copy.
  const itself = await commands.importSkill(null, join(skills, "report"), { overwrite: true });
  assert.equal(itself.ok, true);
  assert.deepEqual(await filesBelow(skills), { "report/SKILL.md": bare });
});

test("the agent can run an archive's scripts by their path alone", async (t) => {
  const { home, skills, commands } = await skillsDesk(t);
  const files = { "SKILL.md": skillMd("report"), "run.sh": "#!/bin/sh" };
  const entries = Object.entries(files).map(([name, data]) => ({ name, data }));
  await put(home, { "a.skill": makeZip(entries) });
  await commands.importSkill(null, join(home, "a.skill"));
  // The entries were made without naming a file mode, yet the script must end up executable.
  // `access` rejects if it isn't.
  await access(join(skills, "report/run.sh"), constants.X_OK);
});

test("an archive is imported also after the temporary folder was cleaned away", async (t) => {
  const { home, commands } = await skillsDesk(t);
  await put(home, { "a.skill": makeZip([{ name: "SKILL.md", data: skillMd("report") }]) });
  const usual = process.env["TMPDIR"] ?? "";
  t.after(() => void (process.env["TMPDIR"] = usual));
  // Node's `tmpdir()` follows this variable on POSIX systems, and the folder that it now names
  // doesn't exist.
  process.env["TMPDIR"] = join(home, "cleaned/away");
  assert.equal((await commands.importSkill(null, join(home, "a.skill"))).ok, true);
});

test("a skill from read-only folders can be imported, edited, replaced and removed", {
  skip: process.getuid?.() === 0 && "to root no file is closed",
}, async (t) => {
  const { home, skills, commands } = await skillsDesk(t);
  const picked = await put(join(home, "picked"), REPORT);
  // Files become readable only, and folders lose the write permission that adding, renaming or
  // removing their entries needs.
  const close = async (folder: string) => {
    for (const name of ["SKILL.md", "scripts/run.sh"]) await chmod(join(folder, name), 0o444);
    for (const name of ["scripts", "."]) await chmod(join(folder, name), 0o555);
  };
  await close(picked);
  assert.equal((await commands.importSkill(null, picked)).ok, true);
  const edited = skillMd("report", "Do it well.");
  // Works only if the import didn't carry the source's closed permissions over to the copy.
  assert.equal((await commands.writeLocalSkill(null, "report", edited)).ok, true);

  // As a copy that wasn't made by the app.
  await close(join(skills, "report"));
  assert.equal((await commands.importSkill(null, picked, { overwrite: true })).ok, true);
  assert.deepEqual(await filesBelow(join(skills, "report")), REPORT);
  await close(join(skills, "report"));
  await commands.uninstallSkill(null, "report");
  assert.deepEqual(await readdir(skills), []);
});

test("a skill never replaces those of other names that its folder holds", async (t) => {
  const { home, skills, commands } = await skillsDesk(t);
  const picked = await put(join(home, "picked"), REPORT);
  // In both cases the folder "report" is taken, but not by a skill named "report": first it merely
  // groups two others, then its own skill has another name. Consent to overwrite "report" doesn't
  // cover those.
  const cases: Record<string, string>[] = [
    { "report/a/SKILL.md": skillMd("a"), "report/b/SKILL.md": skillMd("b") },
    { "report/SKILL.md": skillMd("renamed") },
  ];
  for (const taken of cases) {
    await put(skills, taken);
    const { refusal } = await commands.importSkill(null, picked, { overwrite: true });
    assert.deepEqual(refusal, { code: "exists" });
    assert.deepEqual(await filesBelow(skills), taken);
    // Clears the way, so that the next case isn't judged with this one's files around.
    await rm(join(skills, "report"), { recursive: true });
  }

  // An imported skill can't bring others, so those inside the old one are the member's.
  const inner = { "report/more/a/SKILL.md": skillMd("a"), "report/more/a/b.txt": "b" };
  // The old skill's own "old.txt" has to go, while the skill nested deeper must outlive the
  // replacement with all its files.
  await put(skills, { "report/SKILL.md": skillMd("report"), "report/old.txt": "", ...inner });
  assert.equal((await commands.importSkill(null, picked, { overwrite: true })).ok, true);
  const imported = Object.entries(REPORT).map(([path, text]) => [`report/${path}`, text]);
  assert.deepEqual(await filesBelow(skills), { ...Object.fromEntries(imported), ...inner });
});

test("what breaks a rule is refused by its code, and nothing is written", async (t) => {
  const { home, skills, commands } = await skillsDesk(t);
  // Each key is both the expected code and the name of the source folder. The case "link" gets its
  // link below, as `put` gets only texts here.
  const cases: Record<string, Record<string, string>> = {
    no_skill_md: { "a/SKILL.md": skillMd("a"), "b/SKILL.md": skillMd("b") },
    second_skill_md: { ...REPORT, "docs/Skill.md": "" },
    plain_opening: { "SKILL.md": "---js\nname: report\n---\n" },
    no_name: { "SKILL.md": "---\ndescription: x\n---\n" },
    folder_name: { "SKILL.md": skillMd("../Report") },
    link: { ...REPORT, ".git/HEAD": "" },
  };
  for (const [code, files] of Object.entries(cases)) {
    const folder = await put(join(home, code), files);
    // The link sits in a hidden folder, which shows that such folders are searched too.
    if (code === "link") await symlink(home, join(folder, ".git/out"));
    assert.equal((await commands.importSkill(null, folder)).refusal?.code, code);
  }
  const small = await put(join(home, "small"), { "skill.md": skillMd("report") });
  assert.match(
    (await commands.importSkill(null, small)).stderr,
    /^Rename `skill.md` to `SKILL.md`/,
  );
  // The first entry alone would be a candidate. The second leads out of the target folder, and the
  // archive is refused as a whole with the offending path.
  await put(home, { "bad.zip": makeZip([{ name: "SKILL.md" }, { name: "../out" }]) });
  const { archive } = await commands.importSkill(null, join(home, "bad.zip"));
  assert.deepEqual(archive, { code: "unsafe_path", path: "../out" });
  // Checked once for all the cases above: not one of them may have left a file.
  assert.deepEqual(await filesBelow(skills), {});
});

test("a link is replaced or removed as a link, and its target is never touched", async (t) => {
  const { home, skills, commands } = await skillsDesk(t);
  const theirs = { "report/SKILL.md": skillMd("report", "theirs") };
  const other = await put(join(home, "other-app"), theirs);
  const picked = await put(join(home, "picked"), REPORT);
  await mkdir(skills, { recursive: true });

  // The skill "report" is now reachable only through the link "group". Importing over it would
  // write into the other app's folder, so it is refused with the link's path.
  await symlink(other, join(skills, "group"));
  const behindGroup = await commands.importSkill(null, picked, { overwrite: true });
  assert.deepEqual(behindGroup.refusal, { code: "link", path: "group" });
  // Removing takes away the link "group" itself. The last line of this test shows that the files
  // behind it are still there.
  assert.equal((await commands.uninstallSkill(null, "report")).ok, true);
  assert.deepEqual(await readdir(skills), []);

  // Here the link is the skill's own entry, so it can simply give way to a real folder.
  await symlink(join(other, "report"), join(skills, "report"));
  await commands.importSkill(null, picked, { overwrite: true });
  assert.ok((await lstat(join(skills, "report"))).isDirectory());
  assert.deepEqual(await filesBelow(other), theirs);
});

test("a failed swap puts the old skill back, or the next write does", async (t) => {
  let refusedRenames: RegExp | undefined;
  // Stands in for the rename that the commands use. The pattern is tested against the path that is
  // moved away, so a test can fail one step of the swap and let the others pass.
  const { skills, staging, commands } = await skillsDesk(t, async (from, to) => {
    if (refusedRenames?.test(from)) throw Object.assign(new Error("no"), { code: "EIO" });
    await rename(from, to);
  });
  await put(join(skills, "report"), REPORT);
  const install = async (overwrite: boolean) =>
    commands.installSkillTemplate(null, "report", skillMd("report", "new"), { overwrite });

  // The new version can't move in after the old one has made room, so the old one has to come back
  // by itself.
  refusedRenames = /saving/;
  await assert.rejects(install(true), { code: "EIO" });
  assert.deepEqual(await filesBelow(join(skills, "report")), REPORT);

  // Now the way back is refused as well. The old skill stays under its temporary name, and the
  // error has to say where.
  refusedRenames = /saving|replaced/;
  await assert.rejects(install(true), /could not be put back: it is at .*\.report\.replaced-/);
  refusedRenames = undefined;
  // This write is refused because the skill exists, which can be true only if it first put the
  // stranded one back.
  assert.match((await install(false)).stderr, /^Skill already exists at /);
  assert.deepEqual(await filesBelow(join(skills, "report")), REPORT);

  // Swaps of the same skill that start together must wait for each other; otherwise one would find
  // the folder gone while another is replacing it.
  const together = await Promise.all([install(true), install(true), install(true)]);
  assert.ok(together.every(({ ok }) => ok));
  assert.deepEqual(await filesBelow(skills), { "report/SKILL.md": skillMd("report", "new") });
  assert.deepEqual(await readdir(staging), []);
});

test("an interrupted import is finished or undone in the folder where the skill lay", async (t) => {
  // Refusing both moves leaves the new version outside and the old one unable to return, so "old"
  // must survive. Refusing only moves of the replaced folder lets the new one in first, so "new"
  // must.
  for (const [refused, survivor] of [
    [/saving|replaced/, "old"], // stopped between the two renames
    [/replaced/, "new"], // stopped after them
  ] as const) {
    let isInterrupted = true;
    const { home, skills, staging, commands } = await skillsDesk(t, async (from, to) => {
      if (isInterrupted && refused.test(from)) throw new Error("interrupted");
      await rename(from, to);
    });
    // The folder is called "weekly" and the skill "report", so recovery can't derive the place
    // from the name and has to know where the skill lay.
    await put(skills, { "group/weekly/SKILL.md": skillMd("report", "old") });
    const picked = await put(join(home, "picked"), { "SKILL.md": skillMd("report", "new") });
    // Whether the interrupted import rejects or resolves doesn't matter here, only what it leaves
    // behind.
    await Promise.allSettled([commands.importSkill(null, picked, { overwrite: true })]);
    isInterrupted = false;
    // The next command does the recovery. Without `overwrite` it then finds the skill in place,
    // whichever version survived.
    assert.equal((await commands.importSkill(null, picked)).refusal?.code, "exists");
    assert.deepEqual(await filesBelow(skills), {
      "group/weekly/SKILL.md": skillMd("report", survivor),
    });
    assert.deepEqual(await readdir(staging), []);
  }
});

test("a skill is listed, read, saved and removed by its name, never through a link", async (t) => {
  const { home, skills, commands } = await skillsDesk(t);
  assert.deepEqual(await commands.listLocalSkills(null), []);
  // Listing must not create the skills folder as a side effect.
  assert.equal(existsSync(skills), false);
  await put(skills, { "reports/weekly/SKILL.md": skillMd("report"), "linked/x": "" });
  await put(home, { private: "mine" });
  // A hard link looks like a regular file and shares its content with the private one, so saving
  // through it would change that file. The skill is listed without a description, but can be
  // neither read nor written.
  await link(join(home, "private"), join(skills, "linked/SKILL.md"));
  assert.deepEqual(await commands.listLocalSkills(null), [
    { name: "linked", path: join(skills, "linked") },
    { name: "report", path: join(skills, "reports/weekly"), description: "About report" },
  ]);

  const refusal = { code: "link", path: "SKILL.md" };
  assert.partialDeepStrictEqual(await commands.readLocalSkill(null, "linked"), { refusal });
  assert.deepEqual((await commands.writeLocalSkill(null, "linked", "---\n")).refusal, refusal);
  assert.equal((await filesBelow(home)).private, "mine");

  const heading = await commands.writeLocalSkill(null, "report", "# Report");
  assert.equal(heading.refusal?.code, "plain_opening");
  // Twenty mixed characters after "password:" look like a real secret, so reading the skill has to
  // point to the file.
  const edited = skillMd("report", `password: ${"a1B2".repeat(5)}`);
  // The name has spaces around it and the text lacks its trailing white space, yet reading by the
  // plain name gives back `edited` in full.
  await commands.writeLocalSkill(null, " report ", edited.trimEnd());
  assert.partialDeepStrictEqual(await commands.readLocalSkill(null, "report"), {
    content: edited,
    secrets: [{ file: "SKILL.md" }],
  });

  // In Latin-1 "ü" and "ß" are single bytes that don't form valid UTF-8. Decoding them loosely
  // would swap in other characters, and a later save would make that permanent.
  const western = Buffer.from(skillMd("western", "Grüße"), "latin1");
  await put(skills, { "western/SKILL.md": western });
  // The async wrapper makes a command that throws at once look the same to `assert.rejects` as one
  // that rejects.
  const read = async () => commands.readLocalSkill(null, "western");
  await assert.rejects(read, /isn't saved as UTF-8/);

  const newer = skillMd("report", "From another computer.");
  // The file changes behind the app's back after the last save, so the next save is stopped once.
  await put(skills, { "reports/weekly/SKILL.md": newer });
  assert.match(
    (await commands.writeLocalSkill(null, "report", edited)).stderr,
    /^Not saved: since/,
  );
  // Saving the same text a second time goes through, as the member has been told by then. The
  // further save after it isn't stopped either.
  for (const text of [edited.trimEnd(), newer]) {
    assert.equal((await commands.writeLocalSkill(null, "report", text)).ok, true);
  }

  await assert.rejects(async () => commands.uninstallSkill(null, "../x"), /kebab-case/);
  await commands.uninstallSkill(null, "report");
  assert.equal((await commands.uninstallSkill(null, "report")).stderr, "Skill not found");
});

test("a save in one window doesn't silently replace what another window has saved since", async (t) => {
  const { skills, commands } = await skillsDesk(t);
  await put(skills, { "report/SKILL.md": skillMd("report") });
  // The two sender objects stand for two windows, and what each has last seen is kept apart.
  const [one, two] = [{ sender: {} }, { sender: {} }];
  for (const page of [one, two]) await commands.readLocalSkill(page, "report");
  const save = (page: typeof one, text: string) =>
    commands.writeLocalSkill(page, "report", skillMd("report", text));
  // The second window may save twice, because its own save counts as seen. The first still knows
  // the text from before both, so its save is refused.
  const saved = [await save(two, "two"), await save(two, "two again"), await save(one, "one")];
  assert.deepEqual(
    saved.map(({ ok }) => ok),
    [true, true, false],
  );
  assert.equal((await save(one, "one")).ok, true);
});

test("files are listed only for skills in the app's own places", async (t) => {
  const { home, roots, skills, commands } = await skillsDesk(t);
  const only = { "SKILL.md": "1" };
  // Shared skills lie two folders deep, under names of 16 characters each.
  const copy = join(roots.desktop.orgSkills, "a".repeat(16), "b".repeat(16));
  await put(copy, { ...only, ".brivane-org-skill.json": '{"plugin":"p","skill":"s:1"}' });
  for (const folder of [join(skills, "own"), join(home, "shipped/x"), join(home, "outside")]) {
    await put(folder, only);
  }
  // A path may name the skill's file instead of its folder, but one outside the app's places gives
  // null. In "plugin:p:s:1" the skill's own name, "s:1", contains the colon. The last row shows
  // that a capability without a match isn't rescued by a name that would have one.
  for (const [reference, isListed] of [
    [{ name: "own" }, true],
    [{ name: "none", path: join(home, "shipped/x/SKILL.md") }, true],
    [{ path: join(home, "outside") }, false],
    [{ capability: "plugin:p:s:1" }, true],
    [{ capability: "plugin:p:s", name: "own" }, false],
  ] as const) {
    // The size is 1 because the content is the single character "1". The marker file of the shared
    // skill doesn't appear in the list.
    const files = isListed ? [{ path: "SKILL.md", size: 1 }] : null;
    assert.deepEqual(await commands.skillFiles(null, reference), files, JSON.stringify(reference));
  }
});

test("other apps' skills are offered once, unless the member has the name", async (t) => {
  const { home, roots, skills, commands } = await skillsDesk(t);
  // Of the two synced skills, the one whose source is "vendor" must not be offered.
  const entries = [
    { name: "folder", source: "custom" },
    { name: "theirs", source: "vendor" },
  ];
  await put(home, {
    ".claude/skills/both/SKILL.md": skillMd("both", "first"),
    ".agents/skills/both/SKILL.md": skillMd("both", "second"),
    ".agents/skills/had/SKILL.md": skillMd("had"),
    ".claude/skills/synced/account/manifest.json": JSON.stringify({ skills: entries }),
    ".claude/skills/synced/account/folder/SKILL.md": skillMd("synced"),
    ".claude/skills/synced/account/theirs/SKILL.md": skillMd("theirs"),
    "project/.claude/skills/local/SKILL.md": skillMd("local"),
  });
  await put(skills, { "had/SKILL.md": skillMd("had") });
  const inApp = await put(join(roots.agent.scratch, "app"), { "SKILL.md": skillMd("app") });
  // Another app's folder links back to a skill in this app's own storage, so importing it would be
  // going in a circle.
  await symlink(inApp, join(home, ".agents/skills/app"));

  const found = await commands.listSkillsElsewhere(null, join(home, "project"));
  // A refused entry shows its code and the others their name, so "own" stands for the linked skill
  // "app". "both" appears once although two folders have it, and "had" and "theirs" are left out.
  assert.deepEqual(
    found.map(({ name, refused }) => refused ?? name),
    ["own", "both", "local", "synced"],
  );
  const [own, both] = found;
  assert.match((await commands.importSkillElsewhere(null, own!.path)).stderr, /^app cannot be/);
  await commands.importSkillElsewhere(null, both!.path);
  // The text "first" shows that the copy below .claude won over the one below .agents.
  assert.equal((await filesBelow(skills))["both/SKILL.md"], skillMd("both", "first"));
});
