/*
 * Checks on real folders how a change to the skills is detected and which workspaces are then
 * asked to reload. The tests record a state of the skills folder as built, change something on
 * disk, and see whether a look, the watcher or the sources' state reports it. All but the first
 * share one configuration and one skills folder, so their order matters: what one leaves on disk
 * is there for the next. Each of these stops watching when it ends.
 */
import assert from "node:assert/strict";
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { mkdir, mkdtemp, rm, symlink, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test, { after } from "node:test";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { holdSteadyClock } from "@ombrelay/foundation/testing/steady-clock";
import {
  folderState,
  noticeSkillsFolderChange,
  recordSkillsFolderAttempt,
  recordSkillsFolderBuilt,
  skillSourcesState,
  unwatchSkillsFolder,
  watchSkillsFolder,
} from "./folder-watch.ts";

const base = await mkdtemp(join(tmpdir(), "folder-watch-"));
after(() => rm(base, { recursive: true }));
// Both roots are set before `serverRoots` is called, so that the folders it returns lie inside
// `base`.
process.env["OMBRELAY_MACHINE_ROOT"] = join(base, "machine");
process.env["OMBRELAY_CONTENT_ROOT"] = join(base, "content");

const configPath = join(base, "server.json");
const roots = serverRoots({ configPath });
const { skills } = roots.content;
const engineFolder = roots.engine.configRoot;
const workspace = { name: "", path: "", preset: "" };
/**
 * The tests expect "a" and "c" to be asked: only the remote workspace is passed over, and an empty
 * type counts like a local one.
 */
const config = {
  configPath,
  workspaces: [
    { ...workspace, id: "a", workspaceType: "local" },
    { ...workspace, id: "b", workspaceType: "remote" },
    { ...workspace, id: "c", workspaceType: "" },
  ],
};

/** Collects who was asked to reload; `asked` waits for the next. */
function collectEvents() {
  const ids: string[] = [];
  let next = Promise.withResolvers<void>();
  return {
    recordDebounced(id: string) {
      ids.push(id);
      next.resolve();
    },
    // An event that came before this call is not lost, since its promise is already resolved.
    // `splice(0)` empties the array in place, so `ids` stays the same array for its other readers.
    async asked() {
      await next.promise;
      next = Promise.withResolvers();
      return ids.splice(0);
    },
    ids,
  };
}

test("the state changes with the folder's own entries, and not by reading them", async () => {
  const folder = join(base, "state");
  const other = join(base, "other");
  assert.equal(await folderState(folder), "");
  await mkdir(join(folder, "a", "empty"), { recursive: true });
  await mkdir(other);
  await writeFile(join(folder, "a", "SKILL.md"), "text");
  await symlink(other, join(folder, "link"));
  const state = await folderState(folder);
  readFileSync(join(folder, "a", "SKILL.md"));
  // Neither a new file behind the link nor a `.git` folder may change the state, nor may the read
  // above.
  await writeFile(join(other, "new"), "");
  await mkdir(join(folder, ".git"));
  assert.equal(await folderState(folder), state);
  // Only the modification time changes here, while the text stays the same, and that must be
  // enough.
  await utimes(join(folder, "a", "SKILL.md"), 1, 1);
  assert.notEqual(await folderState(folder), state);
});

test("a change is asked about once a look, and a failed rebuild only after a while", async (t) => {
  t.after(() => unwatchSkillsFolder(config));
  // With timers mocked and the clock held, only the explicit looks can ask for a reload, and time
  // passes only through `moveClock`.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const moveClock = holdSteadyClock(t);
  const events = collectEvents();
  const look = async () => {
    await noticeSkillsFolderChange(config, events);
    return events.ids.splice(0);
  };
  assert.deepEqual(await look(), []); // no engine folder was built
  assert.equal(existsSync(skills), false);

  recordSkillsFolderBuilt(engineFolder, await folderState(skills));
  assert.deepEqual(await look(), []);
  // `writeFile` makes no parent folder, so the skills folder, missing at first, must have been
  // created by now. Its creation alone was not reported as a change.
  await writeFile(join(skills, "new"), "");
  assert.deepEqual(await look(), ["a", "c"]);

  // A failed rebuild of this very state silences the looks until the clock has moved on by 60,000
  // ms.
  recordSkillsFolderAttempt(engineFolder, await folderState(skills));
  assert.deepEqual(await look(), []);
  moveClock(60_000);
  assert.deepEqual(await look(), ["a", "c"]);
  recordSkillsFolderAttempt(engineFolder, await folderState(skills));
  // The attempt covers only the state it was made for, so a further change is asked about without
  // waiting.
  await writeFile(join(skills, "newer"), "");
  assert.deepEqual(await look(), ["a", "c"]);
});

test("a skill put in place by hand is noticed, also after the folder was made anew", async (t) => {
  t.after(() => unwatchSkillsFolder(config));
  const events = collectEvents();
  recordSkillsFolderBuilt(engineFolder, await folderState(skills));
  for (const name of ["first", "second"]) {
    // Called in each round because the round before removed the folder. The `mkdir` below is not
    // recursive, so it also needs the folder to be back.
    watchSkillsFolder(config, events, { settleMs: 20 });
    await mkdir(join(skills, name));
    await writeFile(join(skills, name, "SKILL.md"), "");
    assert.deepEqual(await events.asked(), ["a", "c"]);
    await rm(skills, { recursive: true });
  }
});

test("the skills' sources differ at once after a change, also in a linked folder", async (t) => {
  t.after(() => unwatchSkillsFolder(config));
  // Lies outside the skills folder and is reached only through the link made below.
  const linked = join(base, "linked");
  for (const folder of [join(skills, "own"), linked]) {
    await mkdir(folder, { recursive: true });
    await writeFile(join(folder, "SKILL.md"), "");
  }
  await symlink(linked, join(skills, "link"));
  recordSkillsFolderBuilt(engineFolder, await folderState(skills));
  watchSkillsFolder(config, collectEvents());
  for (const folder of [join(skills, "own"), linked]) {
    const before = await skillSourcesState(config);
    // Two readings without a change must agree, or the difference after the write would prove
    // nothing.
    assert.equal(await skillSourcesState(config), before);
    await writeFile(join(folder, "SKILL.md"), "newer");
    // Read directly after the write, without waiting for the watcher to ask for a reload.
    assert.notEqual(await skillSourcesState(config), before);
  }
});

test("a skill that was replaced whole is followed like any other", async (t) => {
  t.after(() => unwatchSkillsFolder(config));
  const events = collectEvents();
  const file = join(skills, "own/SKILL.md");
  recordSkillsFolderBuilt(engineFolder, await folderState(skills));
  watchSkillsFolder(config, events, { settleMs: 20 });
  // `own` is left from the test before. The synchronous calls let no watch event be handled
  // between removal and re-creation, so the watcher finds a new folder under the old name.
  rmSync(join(skills, "own"), { recursive: true });
  mkdirSync(join(skills, "own"));
  writeFileSync(file, "new");
  // Lets the watcher deal with the replacement first, so that the next write tests whether the new
  // folder is followed.
  await events.asked();
  const before = await skillSourcesState(config);
  await writeFile(file, "newer");
  assert.notEqual(await skillSourcesState(config), before);
});
