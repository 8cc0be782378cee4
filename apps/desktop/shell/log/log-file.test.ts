/*
 * Tests the log on real files in a temporary folder, with a clock that each test can move. Files
 * with chosen names and ages are put beside the log, and after a write or an export the folder's
 * contents are compared.
 */
import assert from "node:assert/strict";
import {
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { createLogFile, LOG_RETENTION_MS } from "./log-file.ts";

function createLog(t: TestContext, maxFileBytes?: number) {
  const dir = mkdtempSync(join(tmpdir(), "main-log-"));
  t.after(() => rmSync(dir, { recursive: true }));
  // One second before midnight in local time, so that adding 1,000 ms reaches the next day's file
  // in whatever time zone the test runs.
  const clock = { ms: new Date(2026, 0, 2, 23, 59, 59).getTime() };
  // Each file holds its own name, which shows later where a text came from. Its age is set by
  // hand, as a new file would carry the real time.
  const put = (name: string, ms: number) => {
    writeFileSync(join(dir, name), `${name}\n`);
    utimesSync(join(dir, name), new Date(ms), new Date(ms));
  };
  const read = (name: string) => readFileSync(join(dir, name), "utf8");
  return { dir, clock, put, read, log: createLogFile({ dir, now: () => clock.ms, maxFileBytes }) };
}

test("each local day has a file, and its first line prunes the log's own old files", (t) => {
  const { dir, clock, put, read, log } = createLog(t);
  log.write("WARN", "one\ntoken=abc");
  const time = new Date(clock.ms).toISOString();
  assert.equal(read("main-2026-01-02.log"), `${time} WARN one\ntoken=[redacted]\n`);

  clock.ms += 1000;
  // A file exactly at the retention age stays, and one a second older goes. The `.txt` file is far
  // older but stays, because its name isn't one of the log's.
  put("main-2026-01-02.log", clock.ms - LOG_RETENTION_MS);
  put("main-2025-12-20.17.log", clock.ms - LOG_RETENTION_MS - 1000);
  put("main-2025-12-20.txt", 0);
  log.write("INFO", "two");
  const kept = ["main-2025-12-20.txt", "main-2026-01-02.log", "main-2026-01-03.log"];
  assert.deepEqual(readdirSync(dir).sort(), kept);
});

test("a full file is rolled, and the log goes on when somebody removes it", (t) => {
  // The file put here is exactly 20 bytes long, newline included, so reaching the limit already
  // counts as full.
  const { dir, clock, put, read, log } = createLog(t, 20);
  put("main-2026-01-02.log", clock.ms);
  log.write("INFO", "fresh");
  assert.equal(read(`main-2026-01-02.${clock.ms}.log`), "main-2026-01-02.log\n");
  assert.match(read("main-2026-01-02.log"), /^\S+ INFO fresh\n$/);

  rmSync(dir, { recursive: true });
  log.write("INFO", "may be lost");
  // The write just after the removal may fail, but this one must find or make the folder again.
  log.write("INFO", "again");
  assert.match(read("main-2026-01-02.log"), /again\n$/);
});

test("of a loop of failures the last twenty full files are kept", (t) => {
  const { dir, clock, log } = createLog(t, 20);
  for (let line = 0; line < 50; line += 1) {
    // Each line gets a later millisecond, so the rolled files, which are named by it, can't
    // collide.
    clock.ms = Date.now() + line;
    log.write("ERROR", `failure ${line}`);
  }
  const texts = readdirSync(dir).map((name) => readFileSync(join(dir, name), "utf8"));
  // The time alone exceeds 20 bytes, so every line fills a file: twenty full ones are kept beside
  // the current one.
  assert.equal(texts.length, 21);
  assert.ok(texts.some((text) => text.endsWith("failure 49\n")));
});

test("an export holds every file of the log, oldest first", async (t) => {
  const { dir, put, read, log } = createLog(t);
  const path = join(dir, "out", "log.txt");
  assert.deepEqual(await log.exportTo(path), { path, bytes: 0 });
  put("main-2026-01-01.log", 3000);
  put("main-2026-01-02.5.log", 2000);
  put("other.log", 1000);
  // The two names with their newlines make 22 + 20 bytes. Age decides the order, not the day in
  // the name, and `other.log` is left out.
  assert.deepEqual(await log.exportTo(path), { path, bytes: 42 });
  assert.equal(read("out/log.txt"), "main-2026-01-02.5.log\nmain-2026-01-01.log\n");
  if (process.platform !== "win32") assert.equal(statSync(path).mode & 0o777, 0o600);
});

test("the console is copied into the log, and prints also when the log can't be written", (t) => {
  const { dir, put, read, log } = createLog(t);
  const print = t.mock.fn();
  const target = { log: print, info: print, debug: print, warn: print, error: print };
  const stop = log.teeConsole(target);
  target.error("%s failed", "start", { code: 1 });
  stop();
  target.error("not copied");
  assert.match(read("main-2026-01-02.log"), /^\S+ ERROR start failed \{ code: 1 \}\n$/);

  // A plain file where a parent folder is needed makes this log impossible to write.
  put("a-file", 0);
  createLogFile({ dir: join(dir, "a-file", "logs") }).teeConsole(target);
  target.info("printed");
  // All the methods share one mock, so the three are the copied error, the line after `stop` and
  // this last one.
  assert.equal(print.mock.callCount(), 3);
});
