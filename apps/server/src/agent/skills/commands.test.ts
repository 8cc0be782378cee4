/*
 * Runs the commands module on real files and checks both what it returns and what the disk then
 * holds. Each test gets a new temporary content root, passed through an environment variable, and
 * `folder` names the commands folder in it, which is missing until something writes there. Tests
 * mostly place files by hand, call the module, then read the names and texts back. The module
 * remembers its warnings from one test to the next, but each warning contains the file's path, so
 * a new root keeps the tests apart.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { watch } from "node:fs";
import { mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test, { afterEach, beforeEach } from "node:test";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import {
  buildCommandContent,
  commandFile,
  deleteCommand,
  listCommands,
  removeCommandFile,
  repairCommands,
  upsertCommand,
} from "./commands.ts";

let folder: string;
beforeEach(async () => {
  const content = await mkdtemp(join(tmpdir(), "commands-"));
  process.env["OMBRELAY_CONTENT_ROOT"] = content;
  folder = join(content, "commands");
});
afterEach(() => rm(process.env["OMBRELAY_CONTENT_ROOT"]!, { recursive: true }));

/**
 * Writes past the module and its queue, as an editor or a sync from another computer would, so the
 * module has not noted these texts as shown.
 */
async function write(files: Record<string, string>): Promise<void> {
  await mkdir(folder, { recursive: true });
  for (const [name, text] of Object.entries(files)) await writeFile(join(folder, name), text);
}
/**
 * Sorted, since the order in which a folder lists its files is not fixed.
 */
const namesIn = async () => (await listCommands()).map(({ name }) => name).sort();
const textOf = (name: string) => readFile(join(folder, name), "utf8");

/** The projects that are told to reload. */
async function repair({ readOnly = false } = {}) {
  const told: string[] = [];
  await repairCommands({
    config: { readOnly, workspaces: [{ id: "ws_1" } as WorkspaceInfo] },
    reloadEvents: { recordDebounced: (workspace) => void told.push(workspace) },
  });
  return told;
}

test("a saved command is listed as it was saved", async () => {
  assert.deepEqual(await listCommands(), []);
  const settings = { description: "Says: it", agent: "plan", model: "m/1", subtask: true };
  // The name is trimmed before its slashes are stripped, so " //go" becomes "go". The colon in the
  // description would break unquoted YAML.
  const path = await upsertCommand({ name: " //go", template: "\n Do it \n", ...settings });
  assert.equal(path, join(folder, "go.md"));
  const item = { name: "go", template: "Do it", ...settings, scope: "workspace" as const };
  assert.deepEqual(await listCommands(), [item]);
  assert.deepEqual(await listCommands("global"), []);
  assert.deepEqual(buildCommandContent({ name: "go", template: "Do it" }), {
    name: "go",
    content: "---\nname: go\nsubtask: false\n---\n\nDo it\n",
  });
  // Both the name and the template are bad here, and the template is checked first, so its code is
  // the one expected.
  const blank = { code: "invalid_command_template" };
  assert.throws(() => buildCommandContent({ name: "a b", template: " " }), blank);
  await assert.rejects(upsertCommand({ name: "a b", template: "x" }), { status: 400 });
});

test("a file that can't be read is told of once and fails no request", async (t) => {
  const warn = t.mock.method(console, "warn", () => {});
  // Only `broken.md` fails to parse. "a b.md" is read, but its name is filtered out of the list,
  // and the other ending is never opened.
  await write({
    "plain.md": "Do it\n",
    "broken.md": "---\ndescription: a\n: b: c\n---\nDo it",
    "a b.md": "Not a command's name",
    "notes.txt": "",
  });
  // A directory entry for a link is neither a file nor a folder, so it is skipped without a
  // warning.
  await symlink("plain.md", join(folder, "link.md"));
  assert.deepEqual(await namesIn(), ["plain"]);
  assert.deepEqual(await namesIn(), ["plain"]);
  assert.equal(warn.mock.callCount(), 1);
  assert.match(
    String(warn.mock.calls[0]?.arguments[0]),
    /^\[commands\] skipped .*broken\.md, whose/,
  );
});

test("an empty model is taken out, and nothing is written on a read-only server", async () => {
  // The empty `model` triggers the rewrite, and the empty `agent` goes with it. `new.md` has no
  // `model` key, so its empty `agent` stays. `cost` must stay 1.10 and not become 1.1.
  const older = "---\nmodel:\nagent:\ncost: 1.10\n---\nDo it";
  await write({ "old.md": older, "new.md": "---\nagent:\n---\nDo it" });
  assert.deepEqual(await repair({ readOnly: true }), []);
  assert.equal(await textOf("old.md"), older);
  assert.deepEqual(await repair(), ["ws_1"], "its engine must reload");
  assert.equal(await textOf("old.md"), "---\ncost: 1.10\n---\n\nDo it");
  assert.equal(await textOf("new.md"), "---\nagent:\n---\nDo it");
  assert.deepEqual(await repair(), []);

  // In Latin-1 these bytes are not valid UTF-8. `textOf` reads UTF-8, so the match below shows
  // that the repair decoded the text and wrote it back as UTF-8.
  await writeFile(join(folder, "old.md"), Buffer.from("---\nmodel:\na: 1\n---\nGrüße", "latin1"));
  await repair();
  assert.equal(await textOf("old.md"), "---\na: 1\n---\n\nGrüße");
});

test("a repair never brings back a file that is removed meanwhile", async () => {
  // Many files, so that the repair is still busy when the removals are requested.
  const names = Array.from({ length: 40 }, (_, at) => `${at}.md`);
  await write(Object.fromEntries(names.map((name) => [name, "---\nmodel:\n---\nDo it"])));
  // Watching starts before the repair, or its first write could be missed.
  const watcher = watch(folder);
  const repaired = repair();
  await once(watcher, "change"); // its first write
  watcher.close();
  // The removals wait in the queue behind the repair. Run beside it, one could delete a file that
  // the repair has read but not yet written back.
  await Promise.all(names.map((name) => removeCommandFile(join(folder, name))));
  await repaired;
  assert.deepEqual(await readdir(folder), []);
});

test("a save and a removal act on the file that lists under the name", async (t) => {
  await write({ "file.md": "---\nname: shown\n---\nOld", "other.md": "Old" });
  assert.equal(await commandFile("shown"), join(folder, "file.md"));
  assert.equal(await upsertCommand({ name: "shown", template: "New" }), join(folder, "file.md"));
  assert.match(await textOf("file.md"), /New/);

  // The name "file" is free, but its file is another command's.
  const taken = { status: 409, code: "command_file_taken" };
  await assert.rejects(upsertCommand({ name: "file", template: "New" }), taken);
  // Does nothing: no command is listed as "file", and `file.md` belongs to "shown", so there is no
  // path to remove.
  await deleteCommand("file");
  assert.deepEqual(await namesIn(), ["other", "shown"]);
  // Not listed either, so the member may think that the name is free.
  await write({ "report.md": "---\ndescription: a\ndescription: b\n---\nMine" });
  t.mock.method(console, "warn", () => {});
  await assert.rejects(upsertCommand({ name: "report", template: "New" }), taken);
  assert.match(await textOf("report.md"), /Mine$/);
  // Unlike a save, a deletion may take the unreadable file, as no readable command claims its
  // place.
  await deleteCommand("report");
  await deleteCommand("/shown");
  // The command is already gone, and deleting it again must not fail.
  await deleteCommand("shown");
  assert.deepEqual(await readdir(folder), ["other.md"]);
});

test("a command whose written name can't be one goes by its file's", async () => {
  await write({ "plan.md": "---\nname: kit:plan\n---\nPlan it" });
  assert.deepEqual(await namesIn(), ["plan"]);
  await upsertCommand({ name: "plan", template: "Plan more" });
  assert.match(await textOf("plan.md"), /^name: plan\n[\s\S]*Plan more/m);
  await deleteCommand("plan");
  assert.deepEqual(await readdir(folder), []);
});

test("a newer text from another computer is replaced only by the second save", async () => {
  await write({ "offer.md": "Old" });
  // Listing notes "Old" as the text the member has seen, which the save is later compared with.
  await listCommands();
  await write({ "offer.md": "Newer" });
  const save = () => upsertCommand({ name: "offer", template: "Mine" });
  await assert.rejects(save(), { status: 409, code: "command_changed" });
  assert.equal(await textOf("offer.md"), "Newer");
  // The same call passes now, with no listing in between: the refusal itself was the notice.
  await save();
  assert.match(await textOf("offer.md"), /Mine/);
});

test("of a command and its copy, one deletion takes one", async () => {
  const text = "---\nname: report\n---\nWrite it";
  await write({ "a copy.md": text, "report.md": text });
  // Both files list as "report". The one called `report.md` is preferred, and the copy is found
  // only once that is gone.
  await deleteCommand("report");
  assert.deepEqual(await readdir(folder), ["a copy.md"]);
  await deleteCommand("report");
  assert.deepEqual(await readdir(folder), []);
});
