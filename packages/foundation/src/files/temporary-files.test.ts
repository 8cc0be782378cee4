/*
 * Plays through what `removeLeftTemporaryFiles` meets at a start: notes of an ended, a running and
 * a reused process id, a file without a note, and a file still being written. The cleaning finds
 * files through their notes only and doesn't wait for its removals, so the checks poll until the
 * folder listing settles. At the end a worker thread shows that its note is gone before it exits.
 */
import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { mkdir, readdir, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { Worker } from "node:worker_threads";
import { temporaryFolder } from "../testing/temporary-folder.ts";
import { removeLeftTemporaryFiles, withTemporaryFile } from "./temporary-files.ts";

test("a start removes what killed processes left, and nothing else", async (t) => {
  const folder = await temporaryFolder(t);
  const before = process.env["OMBRELAY_MACHINE_ROOT"];
  process.env["OMBRELAY_MACHINE_ROOT"] = join(folder, "machine");
  t.after(() => {
    if (before === undefined) delete process.env["OMBRELAY_MACHINE_ROOT"];
    else process.env["OMBRELAY_MACHINE_ROOT"] = before;
  });
  const notes = join(folder, "machine/server/temporary-files");
  const project = join(folder, "project");
  await mkdir(project);
  // Creates the notes folder, which `leave` needs.
  await removeLeftTemporaryFiles();

  /** What a process leaves when it is killed while it writes the file. */
  async function leave(name: string, pid: number) {
    const id = randomUUID();
    await writeFile(join(project, `${name}.tmp-${id}`), "half");
    await writeFile(join(notes, `${pid}.${id}`), join(project, `${name}.tmp-${id}`));
    return join(notes, `${pid}.${id}`);
  }
  // `spawnSync` returns once the child has ended, so this id belongs to no running process.
  await leave("killed", spawnSync(process.execPath, ["--version"]).pid);
  // The note's time becomes 1 s after the start of 1970, long before this process began, so it
  // counts as an earlier process's with the same id.
  await utimes(await leave("same-id", process.pid), 1, 1);
  await leave("others", process.ppid);
  await writeFile(join(project, `mine.tmp-${randomUUID()}`), "not noted");
  const names = async () => (await readdir(project)).map((name) => name.split(".")[0]).sort();

  await withTemporaryFile(join(project, "now"), async (temporary) => {
    await writeFile(temporary, "half");
    await removeLeftTemporaryFiles();
    await t.waitFor(async () => assert.deepEqual(await names(), ["mine", "now", "others"]));
  });
  await t.waitFor(async () => assert.deepEqual(await names(), ["mine", "others"]));
  await t.waitFor(async () => assert.equal((await readdir(notes)).length, 1));

  // A worker that ends as soon as its file is there.
  const [module, file, folderOfNotes] = [
    import.meta.resolve("./temporary-files.ts"),
    join(project, "worker"),
    notes,
  ].map((text) => JSON.stringify(text));
  // Spins until two notes exist, the parent's and its own, because `use` is called without waiting
  // for the note. `process.exit()` in a worker ends only that thread, and would cut off a removal
  // that `withTemporaryFile` hadn't awaited.
  const code = `
    import { readdir } from "node:fs/promises";
    import { withTemporaryFile } from ${module};
    await withTemporaryFile(${file}, async () => {
      while ((await readdir(${folderOfNotes})).length < 2);
    });
    process.exit();`;
  const worker = new Worker(new URL(`data:text/javascript,${encodeURIComponent(code)}`));
  assert.deepEqual(await once(worker, "exit"), [0]);
  assert.equal((await readdir(notes)).length, 1);
});
