/*
 * Exercises the skill store on real folders: listing, saving, removing and renaming, plus the pure
 * functions that build a SKILL.md and find its trigger. Each test starts from a new temporary
 * folder, in which `skills` plays the member's folder and anything beside it lies outside the
 * store's reach. Most of the cases concern what must survive an operation: other skills, the
 * targets of links, and the author's own wording.
 */
import assert from "node:assert/strict";
import { chmod, mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import test, { afterEach, beforeEach } from "node:test";
import { extractTriggerFromBody } from "./heads.ts";
import {
  buildSkillContent,
  deleteSkillAt,
  listSkills,
  listSkillsInDir,
  renameSkillAt,
  upsertSkill,
} from "./store.ts";

let base: string;
let skills: string;
beforeEach(async () => {
  base = await mkdtemp(join(tmpdir(), "skill-store-"));
  // Only the path is set and no folder is made, so the first listing below also covers a skills
  // folder that doesn't exist.
  skills = join(base, "skills");
});
afterEach(() => rm(base, { recursive: true }));

/** Writes a SKILL.md, by its folder's path from the test's folder, and returns its path. */
async function write(folder: string, ...frontMatter: string[]): Promise<string> {
  const path = join(base, folder, "SKILL.md");
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, `---\n${frontMatter.join("\n")}\n---\nDo it.\n`);
  return path;
}
const namesIn = async () => (await listSkills(skills)).map(({ name }) => name).sort();

test("skills are listed by their own name, one group deep, and broken ones left out", async () => {
  assert.deepEqual(await listSkills(skills), []);
  const path = await write("skills/Folder", "name: plain", "description: x", "when: On Mondays");
  await writeFile(join(dirname(path), ".brivane-work-bundled"), "");
  await write("skills/by-folder", "description: x");
  await write("skills/group/grouped", "name: grouped", "description: x");
  await write("skills/group/deeper/deep", "name: deep", "description: x");
  // Without a description the skill isn't listed, and the skill inside its folder isn't either.
  await write("skills/nameless", "name: nameless");
  await write("skills/nameless/inner", "name: inner", "description: x");
  // A key given twice is invalid YAML, so this skill is left out instead of getting one of its two
  // names.
  await write("skills/twice", "name: twice", "name: again", "description: x");
  await write("skills/late", `note: ${"x".repeat(20_000)}`, "name: late", "description: x");
  await write("skills/capital", "name: Capital", "description: x");
  await write("elsewhere", "name: linked", "description: x");
  // A linked skill folder is listed like one that lies here, while a link to nowhere is passed
  // over without an error.
  await symlink(join(base, "elsewhere"), join(skills, "link"));
  await symlink(join(base, "nowhere"), join(skills, "dangling"));
  assert.deepEqual(await namesIn(), ["by-folder", "grouped", "linked", "plain"]);

  const plain = (await listSkillsInDir(skills)).find(({ name }) => name === "plain");
  const trigger = "On Mondays";
  assert.deepEqual(plain, { name: "plain", description: "x", path, trigger, bundled: true });

  await write("skills/other", "name: plain", "description: x");
  // Both skills named `plain` are in the raw listing, which makes five; `listSkills` keeps one of
  // them.
  assert.equal((await listSkillsInDir(skills)).length, 5);
  assert.deepEqual(await namesIn(), ["by-folder", "grouped", "linked", "plain"]);
});

test("a skill that the member may not read is left out, and another can be saved", {
  skip: process.getuid?.() === 0 && "to root no file is closed",
}, async (t) => {
  const warn = t.mock.method(console, "warn", () => {});
  await chmod(await write("skills/closed", "name: closed", "description: x"), 0);
  // The search for a skill of this name also comes across the closed file, which must not make the
  // save fail.
  await upsertSkill(skills, { name: "mine", content: "Do it", description: "x" });
  assert.deepEqual(await namesIn(), ["mine"]);
  assert.match(String(warn.mock.calls[0]?.arguments), /closed\/SKILL\.md is closed to you/);
});

test("when to use a skill is found under its heading", () => {
  // The heading counts at any level and in any case, and the first list item is returned without
  // its markers. In the second text a colon ends the heading and plain text follows, which gives
  // an empty string.
  const body = "Intro\n# Use\nNo\n### WHEN to use\r\n\n- 1. On Mondays\n- Else";
  assert.equal(extractTriggerFromBody(body), "On Mondays");
  assert.equal(extractTriggerFromBody("# When to use:\nOn Mondays"), "");
});

test("a save names the skill and keeps what its author wrote", () => {
  for (const { content, description, text } of [
    {
      content: "---\ntitle: T\nname: go\nversion: 1.10\n---\n\nDo it.",
      description: "Says so",
      text: "---\ntitle: T\nname: go\nversion: 1.10\ndescription: Says so\n---\nDo it.\n",
    },
    {
      content: "---\ndescription: Own\n---\nDo it.\n",
      description: "Says so",
      text: "---\ndescription: Own\nname: go\n---\nDo it.\n",
    },
    {
      content: "---\nname: go\ndescription: Sums up #general\n---\nDo it.\n",
      description: undefined,
      text: "---\nname: go\ndescription: Sums up #general\n---\nDo it.\n",
    },
    {
      content: "\nDo it.\n",
      description: "Says so",
      text: "---\nname: go\ndescription: Says so\n---\nDo it.\n",
    },
  ]) {
    // The front matter is edited as text and not written anew from its parsed values, so `1.10`
    // doesn't turn into `1.1` and `#general` isn't lost as a comment. Missing keys are added at
    // the end, an own description wins over the one passed in, and the text ends in a newline.
    const built = buildSkillContent({ name: " go ", content, description });
    assert.deepEqual(built, { name: "go", content: text });
  }
  // No description is passed in here. The third text lacks one too, yet is refused for its name,
  // since the names are compared first.
  for (const { content, code } of [
    { content: "", code: "invalid_skill_content" },
    { content: "---\nname: a\n: b: c\n---\n", code: "invalid_skill_content" },
    { content: "---\nname: other\n---\n", code: "invalid_skill_name" },
    { content: "Do it.", code: "invalid_description" },
  ]) {
    assert.throws(() => buildSkillContent({ name: "go", content }), { code }, content);
  }
});

test("a save goes where the skill stands, and never over another one", async () => {
  const content = "---\ndescription: x\n---\nNew.\n";
  // The first skill is found by its name although its folder is called otherwise. The second has
  // no description and so isn't listed, but the search by written name still finds it.
  for (const [folder, ...lines] of [
    ["Old folder", "name: go", "description: x"],
    ["later", "name: undescribed"],
  ] as const) {
    const path = await write(`skills/group/${folder}`, ...lines);
    const name = lines[0].slice("name: ".length);
    assert.deepEqual(await upsertSkill(skills, { name, content }), { path, action: "updated" });
    assert.match(await readFile(path, "utf8"), /New\./);
  }

  const path = join(skills, "new", "SKILL.md");
  assert.deepEqual(await upsertSkill(skills, { name: "new", content }), { path, action: "added" });
  // Nothing but the skill itself is left behind by the save, such as a temporary file.
  assert.deepEqual(await readdir(dirname(path)), ["SKILL.md"]);

  // The rounds build on one another in the same folder. First `taken` is a group that holds
  // another skill; then its own SKILL.md carries a different name, one that is not a valid skill
  // name, and one in front matter that is no valid YAML. Each must be refused and left as it was.
  for (const [at, name] of [
    ["skills/taken/in-group", "grouped"],
    ["skills/taken", "other"],
    ["skills/taken", "Not Listed"],
    ["skills/taken", "broken\nbroken: a: b"],
  ] as const) {
    const taken = await write(at, `name: ${name}`, "description: x");
    const refusal = { status: 409, code: "skill_folder_taken" };
    await assert.rejects(upsertSkill(skills, { name: "taken", content }), refusal);
    assert.ok((await readFile(taken, "utf8")).includes(name));
  }
});

test("only what lies in the skills folder is removed, and a link only as a link", async () => {
  const own = await write("skills/Own Folder", "name: own", "description: x");
  assert.deepEqual(await deleteSkillAt(skills, own), { path: dirname(own) });
  assert.deepEqual(await readdir(skills), []);
  await deleteSkillAt(skills, own); // gone already

  const real = await write("elsewhere/group/skill", "name: real", "description: x");
  await symlink(join(base, "elsewhere", "group", "skill"), join(skills, "link"));
  await deleteSkillAt(skills, join(skills, "link", "SKILL.md"));
  await symlink(join(base, "elsewhere", "group"), join(skills, "group"));
  const refusal = { status: 400, code: "invalid_skill_path" };
  // These are a skill reached through a linked group, the skills folder itself and a skill outside
  // it. The link removed before was the skill's own entry, so there only the link went.
  for (const path of [join(skills, "group", "skill", "SKILL.md"), join(skills, "SKILL.md"), real]) {
    await assert.rejects(deleteSkillAt(skills, path), refusal, path);
  }
  assert.deepEqual(await readdir(skills), ["group"]);
  assert.ok(await readFile(real));
});

test("removing a skill leaves the other skills that lie in its folder", async () => {
  const pack = await write("skills/pack", "name: pack", "description: x");
  const inner = await write("skills/pack/more/inner", "name: inner", "description: x");
  await writeFile(join(skills, "pack", "more", "notes.txt"), "of the pack");
  // This SKILL.md has no name and doesn't count as another skill, so it goes with the pack, as do
  // the notes. `inner` stays, with the folders that lead to it.
  await write("skills/pack/template", "description: To be filled in");
  await deleteSkillAt(skills, pack);
  const left = await readdir(join(skills, "pack"), { recursive: true });
  assert.deepEqual(left.sort(), ["more", "more/inner", "more/inner/SKILL.md"]);
  await deleteSkillAt(skills, inner);
  // Folders above the removed skill stay, even when they are empty.
  assert.deepEqual(await readdir(join(skills, "pack", "more")), []);
});

test("a new name changes nothing else", async () => {
  // The old name needn't be a valid one. Its line is replaced along with the comment on it, while
  // the comment on `version` stays.
  const path = await write("skills/a", "title: T", "name: Old Name # old", "version: 1.10 # ours");
  await renameSkillAt(path, " new-name ");
  const text = "---\ntitle: T\nname: new-name\nversion: 1.10 # ours\n---\nDo it.\n";
  assert.equal(await readFile(path, "utf8"), text);
  // The byte order mark must go, since front matter is now put before the text; the body keeps its
  // Windows line ending.
  await writeFile(path, "\uFEFFNo front matter\r\n");
  await renameSkillAt(path, "go");
  assert.equal(await readFile(path, "utf8"), "---\nname: go\n---\nNo front matter\r\n");
  // These bytes are not valid UTF-8. The rename reads them in their older encoding and saves them
  // as UTF-8, with the letters intact.
  await writeFile(path, Buffer.from("Grüße\n", "latin1"));
  await renameSkillAt(path, "go");
  assert.equal(await readFile(path, "utf8"), "---\nname: go\n---\nGrüße\n");
});
