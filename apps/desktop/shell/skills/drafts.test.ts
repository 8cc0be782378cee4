/*
 * Runs the draft commands, and the template install beside them, against real folders. `drafted`
 * sets up a desk with a two-file draft in a workspace's scratch folder and returns `shown` and
 * `save`, which call the commands as the page would. The save tests take a digest from `shown`,
 * pass it to `save`, and then judge by the result or by the files left in the skills and staging
 * folders. A digest stands for the draft's content at that moment, so after changing the draft a
 * test must call `shown` again before a save can succeed.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { link, readdir, rm, symlink } from "node:fs/promises";
import { dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { filesBelow, put, skillMd, skillsDesk } from "./testing/skills-desk.ts";

/**
 * assertInScratch tests the first folder below the scratch root against SCRATCH_DIR_NAME, so this
 * name has to match that pattern.
 */
const WORKSPACE = "ws_0123456789ab";
const FILES = { "SKILL.md": skillMd("report"), "notes/a.md": "one" };

async function drafted(t: TestContext) {
  const desk = await skillsDesk(t);
  const draft = await put(join(desk.roots.agent.scratch, WORKSPACE, "report"), FILES);
  const shown = async () => {
    const state = await desk.commands.skillDraftState(null, draft);
    // Fails for a missing or invalid draft, so tests of those states call the command directly.
    assert.ok("digest" in state);
    return state;
  };
  const save = async (options: object) => desk.commands.skillDraftSave(null, draft, options);
  return { ...desk, draft, shown, save };
}

test("only the content that was shown is saved, and it replaces a skill only when asked", async (t) => {
  const { skills, staging, draft, shown, save } = await drafted(t);
  const first = await shown();
  assert.equal(first.saved, "none");
  // The edit comes after the digest was taken, so the staged copy no longer matches it and the
  // skills folder stays empty.
  await put(draft, { "notes/a.md": "two" });
  assert.partialDeepStrictEqual(await save({ digest: first.digest }), { code: "changed" });
  assert.deepEqual(await filesBelow(skills), {});

  // The stamp file is what makes the clash "bundled". A clash is only reported: whether the save
  // goes through still depends on `replace`.
  await put(join(skills, "report"), { "SKILL.md": "old", ".brivane-work-bundled": "" });
  const { digest, saved, clash } = await shown();
  assert.deepEqual([saved, clash], ["different", { source: "bundled" }]);
  const error = "A skill named report is already saved.";
  assert.deepEqual(await save({ digest }), { ok: false, error });
  assert.deepEqual(await save({ digest, replace: true }), { ok: true, name: "report" });
  assert.deepEqual(await filesBelow(join(skills, "report")), await filesBelow(draft));
  assert.equal((await shown()).saved, "same");
  assert.deepEqual(await readdir(staging), []);
});

test("a draft or a template replaces the skill of its name wherever that lies", async (t) => {
  const { skills, commands, shown, save } = await drafted(t);
  // The folder is called weekly but its front matter says report, and the name in the front matter
  // is what counts.
  await put(skills, { "group/weekly/SKILL.md": skillMd("report", "old") });
  const { digest, saved } = await shown();
  assert.equal(saved, "different");
  assert.equal((await save({ digest })).ok, false);
  assert.equal((await save({ digest, replace: true })).ok, true);
  // The draft took over the existing folder, and no second one named report appeared at the top.
  assert.deepEqual(Object.keys(await filesBelow(skills)).sort(), [
    "group/weekly/SKILL.md",
    "group/weekly/notes/a.md",
  ]);

  const text = skillMd("report", "new");
  assert.match((await commands.installSkillTemplate(null, "report", text)).stderr, /weekly$/);
  await commands.installSkillTemplate(null, "report", text, { overwrite: true });
  // Overwriting swaps the whole folder, so the notes file that the draft brought is gone.
  assert.deepEqual(await filesBelow(skills), { "group/weekly/SKILL.md": text });
});

test("a saved draft's card says so, also when the skill's folder holds another skill", async (t) => {
  const { skills, shown, save } = await drafted(t);
  await put(skills, { "report/SKILL.md": "old", "report/weekly/SKILL.md": skillMd("weekly") });
  const { digest, saved } = await shown();
  assert.equal(saved, "different");
  await save({ digest, replace: true });
  // The nested skill survives the replacement, and the state below is still "same" although the
  // draft has no such folder.
  assert.ok("report/weekly/SKILL.md" in (await filesBelow(skills)));
  assert.equal((await shown()).saved, "same");
});

test("the next start or save puts back the skill that a crash left set aside", async (t) => {
  const { skills, staging, folder, shown, save } = await drafted(t);
  await folder.restore();
  assert.equal(existsSync(staging), false);
  await folder.ensure();
  const { digest } = await shown();
  // Neither step asks to replace. The save first puts the old skill back, then finds the name
  // taken and leaves it alone.
  for (const next of [() => save({ digest }), folder.restore]) {
    // The replaced folder holds the old skill and must return to its place, while the half-filled
    // saving folder must be dropped.
    await put(staging, {
      ".report.replaced-00000000/SKILL.md": "the only copy",
      ".report.saving-00000000/SKILL.md": "half",
    });
    await next();
    assert.deepEqual(await filesBelow(skills), { "report/SKILL.md": "the only copy" });
    assert.deepEqual(await readdir(staging), []);
    await rm(join(skills, "report"), { recursive: true });
  }
});

test("a plugin's skill of the name is a clash, and a second name of a file is unsafe", async (t) => {
  const { home, roots, draft, shown, save } = await drafted(t);
  await put(roots.agent.plugins, { "skills/sales-kit-0a1b2c3d-plugin/report/SKILL.md": "" });
  // A hard link gives the file a second name outside the draft. The state is still shown, and the
  // refusal comes when the save copies the file.
  await link(join(draft, "notes/a.md"), join(home, "elsewhere"));
  const { digest, clash } = await shown();
  assert.deepEqual(clash, { source: "plugin", from: "sales-kit" });
  assert.partialDeepStrictEqual(await save({ digest }), {
    code: "unsafe",
    refusal: { code: "link", path: "notes/a.md" },
  });
});

test("a draft must really lie below a workspace's scratch folder", async (t) => {
  const { home, roots, draft, commands } = await drafted(t);
  const outside = await put(join(home, "report"), FILES);
  await symlink(outside, join(dirname(draft), "linked"));
  // In turn: a folder outside scratch, the workspace's own folder with nothing below it, and a
  // link inside scratch whose real path lies outside.
  for (const path of [outside, dirname(draft), join(dirname(draft), "linked")]) {
    for (const command of ["skillDraftState", "skillDraftSave", "skillDraftFiles"] as const) {
      await assert.rejects(async () => commands[command](null, path), /not inside a scratch/);
    }
  }
  // A missing draft is a state of its own, answered before the place is checked.
  assert.deepEqual(await commands.skillDraftState(null, `${draft}-gone`), { exists: false });
  // Being judged invalid shows that the older scratch folder was accepted: the place check would
  // have thrown first.
  const older = await put(join(roots.old.desktop.scratch, WORKSPACE, "misnamed"), FILES);
  assert.ok("invalid" in (await commands.skillDraftState(null, older)));
});

test("the panel shows listed files only: text, cut at a whole character, images and binaries", async (t) => {
  const { draft, commands } = await drafted(t);
  // 524287 letters and the two bytes of é make 524289 bytes. The cut after 524288 splits the é, so
  // only the letters are shown.
  const start = "a".repeat(512 * 1024 - 1);
  await put(draft, { "long.txt": `${start}é`, "a.PNG": "png", "a.bin": Buffer.from([0xc3]) });
  const view = async (file: string, side?: string) =>
    commands.skillDraftFile(null, draft, file, side);
  assert.deepEqual(await view("long.txt"), { kind: "text", text: start, truncated: true });
  assert.deepEqual(await view("a.PNG"), { kind: "image", mime: "image/png", base64: "cG5n" });
  assert.deepEqual(await view("a.bin"), { kind: "binary", size: 1 });
  // This path leads back to a real file of the draft, but it isn't written as the listing has it.
  await assert.rejects(view("../report/SKILL.md"), /not a file of this skill/);
  await assert.rejects(view("SKILL.md", "saved"), /not a file of this skill/);
  const { draft: files, saved } = await commands.skillDraftFiles(null, draft);
  assert.equal(saved, null);
  assert.match(files.find(({ path }) => path === "notes/a.md")!.sha256, /^7692c3ad/);
});
