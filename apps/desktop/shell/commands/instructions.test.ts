/*
 * Runs the instruction commands against real files in a temporary folder, with the platform and
 * the list of projects supplied by the test. Each setUp builds its own commands, so neither the
 * save queue nor the texts known to a page carry over between tests. Most cases read or save as
 * PAGE, then compare the result with the file on disk. The order of reads and saves matters,
 * because each of them changes which text the commands believe a page has seen.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { chmod, readFile, rm, stat, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import { createInstructionCommands } from "./instructions.ts";

/**
 * The commands tell pages apart by the identity of the sender object, so reusing this one means
 * the same page asks again.
 */
const PAGE = { sender: {} };

async function setUp(t: TestContext, platform: NodeJS.Platform = "linux") {
  // AGENTS.md is absent at first, and secret.md lies one level above the project, where a link can
  // point out of it.
  const root = await temporaryFolder(t, { "project/NOTES.md": "inside", "secret.md": "outside" });
  const project = join(root, "project");
  const agentsFile = join(root, "content/AGENTS.md");
  const nextLists: string[][] = [];
  const commands = createInstructionCommands({
    platform,
    agentsFile,
    // Each look at the list takes one queued answer; with none queued, the project is listed.
    listProjectFolders: async () => nextLists.shift() ?? [project],
  });
  const read = async (folder = project, page = PAGE) =>
    commands.readProjectInstructions(page, folder);
  const write = async (text: string, page = PAGE) =>
    commands.writeProjectInstructions(page, project, text);
  return { commands, read, write, root, project, agentsFile, nextLists };
}

test("instructions are saved with a final newline, and the last save wins", async (t) => {
  const { commands, agentsFile: path } = await setUp(t);
  const read = () => commands.readCustomInstructions(PAGE);
  assert.deepEqual(await read(), { path, content: "", exists: false });
  for (const [given, content] of [
    ["abc", "abc\n"],
    ["abc\n", "abc\n"],
    [undefined, ""],
  ]) {
    // The large save is started but not awaited. Were the two to run side by side, it could finish
    // after the short one and leave a million letters in the file.
    const earlier = commands.writeCustomInstructions(PAGE, "x".repeat(1_000_000));
    const { stdout } = await commands.writeCustomInstructions(PAGE, given);
    await earlier;
    assert.equal(stdout, `Saved instructions to ${path}`);
    assert.deepEqual(await read(), { path, content, exists: true });
  }
});

test("only a listed folder is served, even when one read of the list comes up empty", async (t) => {
  const { read, write, root, project, nextLists } = await setUp(t);
  for (const folder of ["", root, project.toUpperCase()]) {
    await assert.rejects(read(folder), /That is not one of your folders\./);
  }
  // The first look finds no folder, and the second, after the wait, finds the project.
  nextLists.push([]);
  await write("mine");
  assert.equal((await read(` ${project}/ `)).content, "mine\n");
  // Both names are listed, so the exact one with its final blank must win. Were the trimmed name
  // tried first, the file saved above would be found and exists would be true.
  nextLists.push([project, `${project} `]);
  assert.equal((await read(`${project} `)).exists, false);

  // Folder names are compared without regard to case on Windows, while the same spelling was
  // refused above for Linux.
  const onWindows = await setUp(t, "win32");
  await assert.doesNotReject(onWindows.read(onWindows.project.toUpperCase()));
});

test("a link inside the folder is followed, and the file keeps its permissions", async (t) => {
  const { read, write, project } = await setUp(t);
  const target = join(project, "NOTES.md");
  await chmod(target, 0o640);
  await symlink("NOTES.md", join(project, "AGENTS.md"));
  assert.equal((await read()).content, "inside");
  await write("changed");
  assert.equal(await readFile(target, "utf8"), "changed\n");
  assert.equal((await stat(target)).mode & 0o777, 0o640);
});

// One target lies outside, one does not exist, and "." is the project folder itself; all three get
// the same refusal.
for (const target of ["../secret.md", "missing.md", "."]) {
  test(`a link to "${target}" is neither read nor saved`, async (t) => {
    const { read, write, project } = await setUp(t);
    await symlink(target, join(project, "AGENTS.md"));
    await assert.rejects(read(), /link to a file outside this folder/);
    await assert.rejects(write("x"), /link to a file outside this folder/);
  });
}

test("a save replaces no text that its page has not been shown", async (t) => {
  const { read, write, project } = await setUp(t);
  const [file, otherPage] = [join(project, "AGENTS.md"), { sender: {} }];
  await read();
  await write("mine");
  // No read is needed in between, since a save also records its text as known to the page.
  await write("mine, longer");
  await read(project, otherPage);

  await writeFile(file, "a colleague's\n");
  // Both pages know "mine, longer" at this point, so the colleague's text is new to each of them.
  for (const page of [PAGE, otherPage]) {
    await assert.rejects(write("mine", page), /changed in another window/);
  }
  // This read makes the new text known to PAGE alone, so its next save passes and the other page
  // stays refused.
  assert.equal((await read()).content, "a colleague's\n");
  await write("both");
  await assert.rejects(write("mine", otherPage), /changed in another window/);
  assert.equal(await readFile(file, "utf8"), "both\n");

  // With no file there is no text to lose, so the save goes through although the page knew "both".
  await rm(file);
  await write("again");
  assert.equal(await readFile(file, "utf8"), "again\n");
});

test("instructions in another encoding keep their letters", async (t) => {
  const { read, write, project } = await setUp(t);
  const file = join(project, "AGENTS.md");
  // In latin1 the "ü" is the single byte FC, which can't occur in UTF-8.
  const text = Buffer.from("Grüße kurz", "latin1");
  await writeFile(file, text);
  await assert.rejects(read(), /isn't saved as UTF-8/);
  await assert.rejects(write("Grüße lang"), /isn't saved as UTF-8/);
  assert.deepEqual(await readFile(file), text);
});

test("a save does not bring back a project folder that is gone", async (t) => {
  const { write, project } = await setUp(t);
  await rm(project, { recursive: true });
  await assert.rejects(write("x"), { code: "ENOENT" });
  assert.equal(existsSync(project), false);
});
