/*
 * Checks the draft rules, the search for secrets and the folder digest on folders written to a
 * temporary root. `draft` writes a folder from a map of paths to contents and returns its path,
 * which goes straight to the function under test. Most refusals come from a table that matches the
 * error sentence and, where there is one, the refusal's code.
 */
import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import test, { after } from "node:test";
import { MAX_FILE, MAX_FILES, MAX_SKILL_MD, MAX_TOTAL, validateSkillDraft } from "./draft-rules.ts";
import { digestFolder } from "./folder-files.ts";
import { findSecrets, secretsInFolder } from "./secrets.ts";

const root = mkdtempSync(join(tmpdir(), "draft-rules-"));
after(() => rmSync(root, { recursive: true }));

type Files = Record<string, string | Uint8Array>;
/**
 * Gives each draft a parent folder of its own, so that many can bear the same folder name, which
 * has to equal the `name` in the front matter.
 */
let drafts = 0;

function draft(files: Files, name = "weekly-report"): string {
  const folder = join(root, String(drafts++), name);
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), content);
  }
  return folder;
}

/**
 * Passing undefined for `lines` keeps the valid front matter while `rest` is replaced.
 */
const skillMd = (lines = "name: weekly-report\ndescription: Writes it", rest = "Do it.\n") =>
  `---\n${lines}\n---\n${rest}`;
const good = { "SKILL.md": skillMd() };
const secret = `password: ${"a1B2".repeat(5)}`;

test("a draft at every limit passes, and noise counts toward none", async () => {
  // The blanks fill `SKILL.md` to exactly its limit: the second `skillMd` call measures the front
  // matter alone, and all of it is ASCII, so characters equal bytes.
  const files: Files = {
    "SKILL.md": skillMd(undefined, " ".repeat(MAX_SKILL_MD - skillMd(undefined, "").length)),
    "data/large.bin": new Uint8Array(MAX_FILE),
    ".git/pack": new Uint8Array(MAX_TOTAL),
  };
  // The `.git/pack` key is counted here but not by the rules, so the loop ends with 99 files that
  // count and `rest.bin` is the hundredth. Its 3.75 MiB bring 4 MiB and 256 KiB to the full 8 MiB.
  while (Object.keys(files).length < MAX_FILES) files[`f${Object.keys(files).length}`] = "";
  files["rest.bin"] = new Uint8Array(MAX_TOTAL - MAX_FILE - MAX_SKILL_MD);
  const result = await validateSkillDraft(draft(files));
  assert.ok(result.ok);
  assert.equal(result.files.length, MAX_FILES);
  assert.equal(result.total, MAX_TOTAL);
  assert.equal(result.description, "Writes it");
});

// A case without `refusal` expects a failure that carries only its sentence. The one for another
// key also lacks a description, which shows that unknown keys are reported first.
for (const { title, files, error, refusal } of [
  {
    title: "more than 100 files",
    files: {
      ...good,
      ...Object.fromEntries(Array.from({ length: 100 }, (_, at) => [`${at}`, ""])),
    },
    error: /^The folder holds 101 files, over the 100-file limit/,
  },
  {
    title: "a file over 4 MiB",
    files: { ...good, "a.bin": new Uint8Array(MAX_FILE + 1024) },
    error: /^`a.bin` is 4,097 KiB, over the 4,096 KiB limit for a supporting file/,
  },
  { title: "no SKILL.md", files: { "skill.md": skillMd() }, error: /has no `SKILL.md`/ },
  {
    title: "a language after the dashes",
    files: { "SKILL.md": `---js\n${skillMd()}` },
    error: /must be exactly `---`/,
    refusal: { code: "plain_opening" },
  },
  { title: "no front matter", files: { "SKILL.md": "# Hi\n" }, error: /must start with a `---`/ },
  {
    title: "a second SKILL.md",
    files: { ...good, "examples/Skill.MD": "" },
    error: /^`examples\/Skill.MD` is a second SKILL.md/,
    refusal: { code: "second_skill_md", path: "examples/Skill.MD" },
  },
  {
    title: "another key",
    files: { "SKILL.md": skillMd("name: weekly-report\nlicense: MIT\nName: x") },
    error: /remove `license`, `Name`\.$/,
  },
  {
    title: "a name that isn't the folder's",
    files: { "SKILL.md": skillMd("name: daily\ndescription: x") },
    error: /The `name` "daily" must equal the folder's name "weekly-report"/,
  },
  {
    title: "a long description",
    files: { "SKILL.md": skillMd(`name: weekly-report\ndescription: ${"x".repeat(1025)}`) },
    error: /is 1,025 characters; it can be at most 1,024\.$/,
  },
]) {
  test(`a draft is refused for ${title}`, async () => {
    const result = await validateSkillDraft(draft(files));
    assert.ok(!result.ok);
    assert.match(result.error, error);
    assert.deepEqual(result.refusal, refusal);
  });
}

test("a draft is refused for a link, and for a secret in any text file", async () => {
  const linked = draft({ ...good, "z/a.txt": "" });
  symlinkSync("a.txt", join(linked, "z", "b"));
  const byLink = await validateSkillDraft(linked);
  // If the draft passed, the left side would be false and the comparison would fail; the test also
  // narrows the type.
  assert.deepEqual(!byLink.ok && byLink.refusal, { code: "link", path: "z/b" });
  assert.deepEqual(await secretsInFolder(linked), []);

  // `a.bin` holds the same secret after a byte that no UTF-8 text contains, so it isn't read as
  // text and only `b.env` is reported.
  const leaky = draft({
    ...good,
    "a.bin": Buffer.concat([Buffer.from([0xff]), Buffer.from(secret)]),
    "b.env": secret,
  });
  const bySecret = await validateSkillDraft(leaky);
  const found = { file: "b.env", kind: "secret-assignment" };
  assert.deepEqual(!bySecret.ok && bySecret.secret, found);
  // The link's name sorts before `b.env`, so a scan in name order that stopped at the link would
  // miss the secret.
  symlinkSync(join(leaky, "b.env"), join(leaky, "a-link"));
  assert.deepEqual(
    await secretsInFolder(leaky),
    [found],
    "a link neither is read nor ends the scan",
  );
});

test("in a skill of any size, what can be shared is scanned for secrets", async () => {
  // A thousand files and 12 MiB of tables are far over a draft's limits, which must not keep the
  // scan from reaching `keys.txt`.
  const dependencies = Object.fromEntries(
    Array.from({ length: 1000 }, (_, at) => [`node_modules/${at}`, ""]),
  );
  const tables = new Uint8Array(6 * 1024 * 1024);
  const large = draft({ ...dependencies, "a.csv": tables, "b.csv": tables, "keys.txt": secret });
  assert.deepEqual(await secretsInFolder(large), [{ file: "keys.txt", kind: "secret-assignment" }]);
});

test("each kind of secret is told by its form", () => {
  const run = "aZ9".repeat(20);
  // The pairs mark the edges of a form: 16 characters after "AKIA" match and 17 don't, and the
  // "sk-" within "task-" is no key since it doesn't begin a word.
  for (const { text, kinds } of [
    { text: `-----BEGIN OPENSSH ${"PRIVATE"} KEY-----`, kinds: ["private-key"] },
    { text: `id=AKIA${"Q".repeat(16)}.`, kinds: ["aws-access-key"] },
    { text: `id=AKIA${"Q".repeat(17)}`, kinds: [] },
    { text: `ghp_${run}`, kinds: ["github-token"] },
    { text: `xoxb-${run}`, kinds: ["slack-token"] },
    { text: `sk-${run}`, kinds: ["api-key"] },
    { text: `task-${run}`, kinds: [] },
    { text: `AIza${run}`, kinds: ["google-api-key"] },
    { text: `MY_API-KEY = "${run}"`, kinds: ["secret-assignment"] },
    { text: "password: ask your manager", kinds: [] },
  ]) {
    assert.deepEqual(findSecrets(text), kinds, text);
  }
});

test("the digest covers names and contents, and no noise", async () => {
  const digest = "14b245f4c4920e1a9e5b0587ac15ef843966171bbcbf706364ef401da5d950e8";
  // The fixed value pins how the digest is built, so a change to its input format fails here even
  // if it is consistent with itself.
  assert.equal(await digestFolder(draft({ "SKILL.md": "abc", ".DS_Store": "x" })), digest);
  // Names and contents run together would read "SKILL.mdabc" in both folders, so the digest has to
  // mark where each one ends.
  assert.notEqual(await digestFolder(draft({ "SKILL.md": "ab", c: "" })), digest);
});
