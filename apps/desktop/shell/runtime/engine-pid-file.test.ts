/*
 * Tests the list of started engines with real files but with invented process commands, so the
 * Windows behaviour can be checked on other systems too. Engines are recorded first, and
 * killRecorded then sorts them by what the faked tasklist and taskkill answer. What it couldn't
 * settle must stay in the file for the next run.
 */
import assert from "node:assert/strict";
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { createEnginePidFile, engineImageName } from "./engine-pid-file.ts";

async function temporaryFile(t: TestContext) {
  const folder = await mkdtemp(join(tmpdir(), "engine-pids-"));
  t.after(() => rm(folder, { recursive: true }));
  // The folder "desktop" isn't made here, so the first record has to create it.
  return join(folder, "desktop", "engines.json");
}

for (const [path, image] of [
  ["C:\\Plenvo\\OPENCODE-X64.EXE", "opencode-x64.exe"],
  ["opencode", "opencode.exe"],
  [" ", ""],
] as const) {
  test(`the process of "${path}" is listed as "${image}"`, () => {
    assert.equal(engineImageName(path), image);
  });
}

test("an engine is recorded once, and what isn't one never", async (t) => {
  const filePath = await temporaryFile(t);
  const log: string[] = [];
  const pids = createEnginePidFile({ filePath, log: (line) => log.push(line) });
  pids.record(7, "opencode");
  pids.record(8, "opencode");
  // A number that comes again replaces its older entry and goes to the end, hence 8 before 7
  // below.
  pids.record(7, "C:\\plenvo-harness.exe");
  for (const pid of [0, -1, null, undefined]) pids.record(pid, "opencode");
  pids.record(9, " ");
  const stored = '[{"pid":8,"image":"opencode.exe"},{"pid":7,"image":"plenvo-harness.exe"}]';
  assert.equal(await readFile(filePath, "utf8"), stored);

  await writeFile(filePath, '[{"pid":"8","image":"a.exe"},null,{"pid":7,"image":"a.exe"}]');
  assert.deepEqual(pids.list(), [{ pid: 7, image: "a.exe" }]);
  await writeFile(filePath, "{");
  assert.deepEqual(pids.list(), []);
  // The parent of this path is a file, so the write must fail, and record has to log that and not
  // throw.
  const blocked = {
    filePath: join(filePath, "engines.json"),
    log: (line: string) => log.push(line),
  };
  createEnginePidFile(blocked).record(7, "opencode");
  assert.match(log.join(), /^engine pid file: could not write .*engines\.json: /);
});

test("only an engine that still runs under its own name is ended", async (t) => {
  const filePath = await temporaryFile(t);
  // Pid 1 matches despite its capitals, 2 now belongs to another program, and 3 has no process
  // line. Pid 4 has no entry, so its check fails with a null status.
  const listing: Record<number, string> = {
    1: '"OpenCode.exe","1","Console","1","90,000 K"',
    2: '"mail.exe","2","Console","1","90,000 K"',
    3: "INFO: No tasks are running which match the specified criteria.",
    5: '"opencode.exe","5","Console","1","90,000 K"',
  };
  const ended: string[] = [];
  const pids = createEnginePidFile({
    filePath,
    log: () => {},
    isAlive: (pid) => pid !== 6,
    run(command, args) {
      if (command === "taskkill") {
        ended.push(args.join(" "));
        return { status: args[1] === "5" ? 128 : 0, stdout: "" };
      }
      // The filter reads "PID eq 4", so its last word is the pid.
      const stdout = listing[Number(args[1]?.split(" ").at(-1))];
      return { status: stdout ? 0 : null, stdout: `${stdout}\r\n` };
    },
  });
  for (const pid of [1, 2, 3, 4, 5, 6]) pids.record(pid, "opencode");

  // Pids 3 and 6 count as gone and appear in no group; 5 is kept because its taskkill returned
  // 128.
  assert.deepEqual(pids.killRecorded(), { killed: [1], spared: [2], kept: [4, 5] });
  assert.deepEqual(ended, ["/PID 1 /T /F", "/PID 5 /T /F"]);
  assert.deepEqual(
    pids.list().map(({ pid }) => pid),
    [4, 5],
  );
});
