/*
 * Checks which calls the guard of `createPlenvoFoldersGuard` refuses around the app's own folders,
 * and with which sentence. The tests share one temporary disk, whose environment carries the
 * guard's settings. The helper builds a new guard for each call, so a test can change the folder
 * or the environment for that call alone.
 */
import assert from "node:assert/strict";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { MISSING_FOLDER_SETTINGS } from "../engine-settings.ts";
import { createMemberDisk, type MemberDisk } from "../testing/member-disk.ts";
import { createPlenvoFoldersGuard } from "./plenvo-folders-guard.ts";
import {
  plenvoFolderReadRefusal,
  plenvoFolderWriteRefusal,
  plenvoSearchRefusal,
  plenvoSecretRefusal,
  plenvoWorkspaceRefusal,
} from "./refusals.ts";
import { readToolCall } from "./tool-calls.ts";

let disk: MemberDisk;
before(async () => {
  disk = await createMemberDisk();
});
after(() => disk.remove());

/**
 * The defaults are evaluated at each call, so they find the disk that `before` has made.
 */
async function refusal(tool: string, args: object, directory = disk.a, env = disk.env) {
  const guard = createPlenvoFoldersGuard(directory, env);
  // Without settings there is no guard, and a missing one must not look like a call that passed.
  assert.ok(guard);
  return guard(await readToolCall({ tool, args }, directory, disk)).then(
    () => undefined,
    (error: Error) => error.message,
  );
}

test("the app's secrets are reached by no tool, its folders only where the agent works", async () => {
  const { agent, content, server } = disk.roots;
  const token = disk.tokensFile;
  // A file named after the database with `-journal` at the end must count as a secret too.
  const journal = `${server.runtimeDb}-journal`;
  const skill = join(disk.roots.engine.configRoot, "skills", "pdf", "run.sh");
  const note = join(content.root, "AGENTS.md");
  for (const [tool, path, refused] of [
    ["read", token, plenvoSecretRefusal],
    ["write", token, plenvoFolderWriteRefusal],
    ["read", journal, plenvoSecretRefusal],
    ["read", server.configFile, plenvoFolderReadRefusal],
    ["read", note, undefined],
    ["write", note, plenvoFolderWriteRefusal],
    ["write", join(agent.scratch, "x"), undefined],
  ] as const) {
    // A row without a sentence gives `undefined` here, which is also what the helper returns for a
    // call that passes.
    assert.equal(await refusal(tool, { filePath: path }), refused?.(path), `${tool} ${path}`);
  }
  const run = (command: string) => refusal("bash", { command });
  assert.equal(await run(`cat '${token}'`), plenvoSecretRefusal(token));
  assert.equal(await run(`sh ${skill} --out=x`), undefined);
  // For a shell command the write sentence is expected even when it only lists the folder.
  assert.equal(await run(`ls ${server.dir}`), plenvoFolderWriteRefusal(server.dir));
  // The sentence names the pattern with `~` replaced by the home folder and its stars kept.
  const pattern = join(disk.home, ".config", "*", "server", "*.json");
  assert.equal(await run(`cat ~/.config/*/server/*.json`), plenvoSecretRefusal(pattern));
  assert.match((await run("cat ~/.config/**/tokens.json")) ?? "", /holds a secret/);
  assert.equal(await run("cat **/tokens.json"), undefined); // those of the project itself
  for (const environment of ["/proc/$PPID/environ", "/proc/[0-9]*/env*"]) {
    assert.match((await run(`cat ${environment}`)) ?? "", /holds a secret/);
  }
});

test("a search from above the app's folders is refused, a list isn't", async () => {
  const { home } = disk;
  assert.equal(await refusal("grep", { pattern: "token", path: home }), plenvoSearchRefusal(home));
  // The same search without a path starts in the working folder, so it is refused there as well.
  assert.equal(await refusal("grep", { pattern: "token" }, home), plenvoSearchRefusal(home));
  assert.equal(await refusal("grep", { pattern: "token" }), undefined);
  assert.equal(await refusal("list", { path: home }), undefined);
});

test("a project inside the app's folders is told so", async () => {
  const file = await disk.put(".config/app/project/x");
  const project = join(disk.home, ".config", "app", "project");
  // The relative `x` is resolved against the project, so the sentence names the full path of the
  // file.
  const refused = plenvoWorkspaceRefusal(file);
  assert.equal(await refusal("read", { filePath: "x" }, project), refused);
});

test("settings that can't be read refuse every path, and none need no guard", async () => {
  // An array, broken JSON and an object with an empty `protected` list all count as unreadable.
  for (const text of ["[]", "{", '{"protected":[]}']) {
    const env = { ...disk.env, OMBRELAY_PLENVO_FOLDERS: text };
    const read = await refusal("read", { filePath: "notes.md" }, disk.a, env);
    assert.equal(read, MISSING_FOLDER_SETTINGS);
    // `webfetch` is given no path here, so there is nothing to refuse.
    assert.equal(await refusal("webfetch", {}, disk.a, env), undefined);
  }
  // Missing settings differ from unreadable ones: no guard is made at all.
  assert.equal(createPlenvoFoldersGuard(disk.a, {}), null);
});
