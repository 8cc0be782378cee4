/*
 * Drives the move through its public calls against an older installation set up in a temporary
 * folder, and checks what ends up in the records. Each test builds its own installation, so none
 * depends on another's files. Within a test, successive starts share one folder, as launches of
 * the app do, so the order of calls matters. Several tests pass in tiny steps of their own that
 * fail, hang or finish late. The last two cover the leftover files and the snapshot's handover.
 */
import assert from "node:assert/strict";
import { existsSync, rmSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { type TestContext, test } from "node:test";
import { IDENTITIES } from "@ombrelay/foundation/build/build-identity";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import { removeLeftoverFiles } from "./leftovers.ts";
import type { MoveRun } from "./runner.ts";
import { createMigrationChannels } from "./snapshot-handoff.ts";
import { DONE, type MoveStep, type MoveStepResult } from "./step.ts";
import { olderInstallation, put } from "./testing/older-installation.ts";

const install = async (t: TestContext) => olderInstallation(await temporaryFolder(t));

test("a fresh install is marked, and no later start moves", async (t) => {
  const { roots, start, records } = await install(t);
  // With no sign of earlier use, the first start writes a mark whose move is null, which already
  // counts as done.
  rmSync(roots.desktop.lastRunVersionFile);
  const first = await start();
  assert.deepEqual([first.done(), first.available()], [true, false]);
  assert.deepEqual(await first.runAgain(), { ran: false, steps: [] });
  // The folder now looks used, but the mark is consulted before the signs of use, and its null
  // move rules out a run.
  put(roots.desktop.lastRunVersionFile);
  await start();
  assert.equal(records.readMark()?.move, null);
});

test("a build that isn't the installed app moves only when told to", async (t) => {
  const { roots, start } = await install(t);
  await start({ isPackaged: false });
  await start({ identity: "another.app", env: { OMBRELAY_MOVE_OPT_IN: "1" } });
  // A mark with a null move would keep the installed app from moving this data later, so these
  // starts must write none.
  assert.equal(existsSync(roots.owner.markFile), false);
  assert.ok((await start({ isPackaged: false, env: { OMBRELAY_MOVE_OPT_IN: " 1 " } })).done());
});

test("a step without room fails, holds the last step back, and the next start completes both", async (t) => {
  const { start, entryOf } = await install(t);
  const ran: string[] = [];
  const runs: MoveRun[] = [];
  const step = (id: string, bytes: number, rules = {}): MoveStep => ({
    id,
    ...rules,
    async run({ ensureFreeSpace, roots }) {
      ran.push(id);
      await ensureFreeSpace(bytes, join(roots.machineRoot, "not", "there"));
      return DONE;
    },
  });
  // Listed first, yet `afterAll` sorts it behind the others and holds it until they are done.
  const steps = [
    step("last", 0, { afterAll: true }),
    step("once", 0, { once: true }),
    step("big", 1e9),
  ];
  const options = { steps, report: (run: MoveRun) => runs.push(run) };
  // Free space equal to what the step asks for is still too little.
  await start({ ...options, freeBytes: async () => 1e9 });
  assert.deepEqual([entryOf("big")?.status, entryOf("big")?.cause], ["failed", "space"]);
  await start({ ...options, freeBytes: async () => 2e9 });
  await (await start({ ...options, freeBytes: async () => 2e9 })).runAgain();
  // First start: once, big. Second: big, last. The third start finds everything settled and runs
  // nothing; its `runAgain` repeats big and last but not the settled `once` step.
  assert.deepEqual(ran, ["once", "big", "big", "last", "big", "last"]);
  assert.equal(runs.length, 3);
  assert.deepEqual(runs[0]?.steps, { once: "done", big: "failed" });
});

test("a step whose database finds the disk full is recorded as short of space", async (t) => {
  const { start, entryOf } = await install(t);
  async function run() {
    using database = new DatabaseSync(":memory:");
    // SQLite's first page holds the schema, so the table needs a second one and the limit raises
    // the same "full" error as a disk without room.
    database.exec("PRAGMA max_page_count = 1; CREATE TABLE chats (id)");
    return DONE;
  }
  await start({ steps: [{ id: "records", run }] });
  assert.deepEqual([entryOf("records")?.status, entryOf("records")?.cause], ["failed", "space"]);
});

for (const { by, tries, reason } of [
  { by: "crash", tries: 2, reason: "stopped the app twice in a row" },
  { by: "quit", tries: 3, reason: "the app was quit during it 3 times in a row" },
]) {
  test(`a step that a ${by} keeps cutting off is skipped after ${tries} tries`, async (t) => {
    const { makeMove, entryOf, reasonsOf } = await install(t);
    let tried = 0;
    // Five starts outlast both limits: a crash is skipped at the third start and a quit at the
    // fourth, so the later ones prove that the step stays skipped.
    for (let starts = 0; starts < 5; starts += 1) {
      const began = Promise.withResolvers<void>();
      const run = () => {
        tried += 1;
        began.resolve();
        return new Promise<never>(() => {});
      };
      const move = makeMove({ steps: [{ id: "stuck", run }] });
      // The step never ends, so `began` wins while it is still tried. Once it is skipped, only the
      // boot can end the race.
      await Promise.race([move.runAtBoot(), began.promise]);
      if (by === "quit") move.quitting();
    }
    assert.deepEqual(
      [tried, entryOf("stuck")?.status, reasonsOf("stuck")],
      [tries, "skipped", [reason]],
    );
  });
}

test("background work ends its step later, and undoes nothing that was written meanwhile", async (t) => {
  const { makeMove, records } = await install(t);
  const work = Promise.withResolvers<MoveStepResult>();
  const run: MoveStep["run"] = async ({ background, copied }) => {
    copied("early");
    // `finally` notes "late" before the result arrives, so the closing entry in the report
    // includes it.
    background(() => work.promise.finally(() => copied("late")));
    return { status: "partly done" };
  };
  const move = makeMove({ steps: [{ id: "slow", run }] });
  void move.runAtBoot();
  assert.deepEqual([await move.setupPending(), move.done()], [true, false]);
  // Clears the setup flag while the work is still open. Its end must edit the stored record
  // afresh, or the flag would come back as true.
  move.setupRan();
  work.resolve(DONE);
  await move.backgroundSettled();
  assert.deepEqual([await move.setupPending(), move.done()], [false, true]);
  // The second ending hands over "early" again, and joining it with the stored list drops the
  // duplicate.
  assert.deepEqual(records.readReport().steps.slow?.copied, ["early", "late"]);
});

test("leftovers go, but not the bootstrap file in use, nor in a build that may not move", async (t) => {
  const { home, roots, old } = await install(t);
  const receipt = join(home, "ombrelay-nuke-receipt-1.json");
  for (const file of [old.bootstrap.legacyFile, receipt, `${receipt}.txt`]) put(file);
  const facts = { roots, identity: IDENTITIES.normal.appId, isPackaged: true, env: {} };
  const removedBy = async (other: object) =>
    (await removeLeftoverFiles({ ...facts, ...other }, home)).removed;
  assert.deepEqual(await removedBy({ isPackaged: false }), []);
  const bootstrap = { ...roots.bootstrap, file: old.bootstrap.legacyFile };
  // The calls build on each other: the legacy file survives here because it is in use, and goes in
  // the next call. The `.txt` file is not a receipt name and stays.
  assert.deepEqual(await removedBy({ roots: { ...roots, bootstrap } }), [receipt]);
  assert.deepEqual(await removedBy({}), [old.bootstrap.legacyFile]);
});

test("the previous release's snapshot is handed over until it is acknowledged", async (t) => {
  const { desktop } = (await install(t)).roots;
  const channels = createMigrationChannels(desktop);
  const { "ombrelay:migration:read": read, "ombrelay:migration:ack": ack } = channels;
  put(desktop.migrationSnapshotFile, { version: 2 });
  // A snapshot of another version is withheld, not passed on for the window to interpret.
  assert.equal(await read(null), null);
  put(desktop.migrationSnapshotFile, { version: 1, zoom: 2 });
  assert.deepEqual(await read(null), { version: 1, zoom: 2 });
  assert.deepEqual(await ack(null), { ok: true, moved: true });
  // After the acknowledgement there is nothing left to read, and a repeated one still succeeds but
  // reports that it moved nothing.
  assert.deepEqual([await read(null), await ack(null)], [null, { ok: true, moved: false }]);
});
