/*
 * Exercises the four command-file handlers on real folders and checks their results against the
 * files on disk. The helper builds the handlers over a desktop's folders and supplies the global
 * scope, which a test overrides to work in a project. The tests cover the round trip from Write to
 * Read, the refusal to overwrite a changed file, listing and deleting in a project, and the error
 * messages.
 */
import assert from "node:assert/strict";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import type { ExecResult } from "@ombrelay/types/desktop/exec-result";
import { createCommandFileCommands } from "./command-files.ts";
import { createDesktop, put } from "./testing/desktop.ts";

async function createCommands(t: TestContext) {
  const { home, roots } = await createDesktop(t);
  const commands = createCommandFileCommands({ roots });
  // The spread comes last, so an input with its own scope replaces the global one. The first
  // argument, which stands for the asker, is undefined in every call.
  const call = async (verb: "List" | "Read" | "Write" | "Delete", input: object = {}) =>
    commands[`opencodeCommand${verb}`](undefined, { scope: "global", ...input });
  return { home, folder: roots.member.commands, call };
}

test("a command reads back as it was written, with settings or without", async (t) => {
  const { folder, call } = await createCommands(t);
  // The description has quotes, a colon and a hash, all of which mean something in YAML. The last
  // template starts with a block that looks like settings and must still come back as part of the
  // prompt.
  for (const command of [
    { name: "full", template: "Go", description: 'He said "hi": #1', model: "m", subtask: true },
    { name: "bare", template: "Go" },
    { name: "ruled", template: "---\nmodel: other\n---\nGo" },
  ]) {
    await call("Write", { command });
    assert.deepEqual(await call("Read", { name: command.name }), command);
  }
  // Write strips a bad name instead of refusing it: "/../my cmd!" becomes "mycmd". The text "true"
  // is no boolean, so no settings block is written for it.
  await call("Write", { command: { name: "/../my cmd!", template: " Go ", subtask: "true" } });
  assert.equal(await readFile(join(folder, "mycmd.md"), "utf8"), "Go\n");

  // The file changes after its last text was noted, so the first save is refused. The same save,
  // repeated, goes through.
  await put(join(folder, "bare.md"), "From another computer");
  const save = async () =>
    (await call("Write", { command: { name: "bare", template: "Go on" } })) as ExecResult;
  assert.match((await save()).stderr, /^Not saved: since/);
  assert.equal((await save()).ok, true);
});

test("a project's commands are listed and deleted in its own folder", async (t) => {
  const { home, call } = await createCommands(t);
  const project = { scope: "workspace", projectDir: home };
  assert.deepEqual(await call("List", project), []);
  // "c.MD" fails the case-sensitive ending, and "d.md/inner" makes "d.md" a folder. Neither may be
  // listed.
  for (const name of ["a.md", "B.md", "c.MD", "d.md/inner"]) {
    await put(join(home, ".opencode", "commands", name), "Go");
  }
  // Capitals sort before small letters, since the default sort compares character codes.
  assert.deepEqual(await call("List", project), ["B", "a"]);
  // "/a" is stripped to "a" and deletes that file, while deleting an absent command is no error.
  for (const name of ["/a", "absent"]) await call("Delete", { ...project, name });
  assert.deepEqual(await call("List", project), ["B"]);

  const unplugged = { scope: "workspace", projectDir: join(home, "unplugged") };
  const command = { name: "a", template: "Go" };
  await assert.rejects(call("Write", { ...unplugged, command }), { code: "ENOENT" });
  assert.deepEqual(await call("List", unplugged), []);
});

test("a bad request or a bad file fails with what is wrong", async (t) => {
  const { folder, call } = await createCommands(t);
  const files = { empty: " ", list: "---\n- a\n---\nGo", headless: "---\nagent: a\n---\n" };
  for (const [name, text] of Object.entries(files)) await put(join(folder, `${name}.md`), text);
  // Read rejects "../list" rather than stripping it to "list", which exists. Write fails on "/"
  // because nothing is left of the name.
  for (const [verb, input, message] of [
    ["Read", { name: "empty" }, 'OpenCode command "empty" is empty.'],
    ["Read", { name: "list" }, 'OpenCode command "list" frontmatter must be a YAML mapping.'],
    ["Read", { name: "headless" }, 'OpenCode command "headless" is missing its prompt body.'],
    ["Read", { name: "../list" }, "A valid command name is required"],
    ["Write", { command: { name: "/" } }, "command.name is required"],
    ["Write", { command: { name: "a", template: " " } }, "command.template is required"],
    ["List", { scope: "workspace" }, "projectDir is required"],
    ["List", { scope: "project" }, "scope must be 'workspace' or 'global'"],
  ] as const) {
    await assert.rejects(call(verb, input), { message });
  }
});
