import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, delimiter, dirname, join } from "node:path";
import { createInterface } from "node:readline";
import { text } from "node:stream/consumers";
import { type TestContext, test } from "node:test";
import { fileURLToPath } from "node:url";
import { isRunning } from "@ombrelay/foundation/process/is-running";
import { until } from "../testing/until.ts";

const fileOf = (path: string) => fileURLToPath(new URL(path, import.meta.url));

const STAND_IN = fileOf("../../../../stand-ins/engine/bin/opencode-stand-in.mjs");

/** The command as somebody runs it, with an engine to manage that runs the script first. */
async function run(t: TestContext, { script = "", machine = "", port = "0" } = {}) {
  const folder = await mkdtemp(join(tmpdir(), "standalone-"));
  const [site, engine, pidFile] = ["site", "engine.mjs", "pid"].map((name) => join(folder, name));
  await mkdir(site!);
  const source = `#!${process.execPath}
    import { writeFileSync } from "node:fs";
    writeFileSync(${JSON.stringify(pidFile)}, String(process.pid));
    ${script}
    await import(${JSON.stringify(STAND_IN)});`;
  // The server runs this file as a program, by its first line, so it must be executable.
  await writeFile(engine!, source, { mode: 0o755 });
  // `env` replaces the whole environment. Apart from PATH, no variable of the machine that runs
  // the tests reaches the server.
  const command = spawn(
    process.execPath,
    [fileOf("../../bin/ombrelay-server.mjs"), "--port", port, "--workspace", site!],
    {
      env: {
        PATH: [dirname(process.execPath), process.env["PATH"]].join(delimiter),
        OMBRELAY_MACHINE_ROOT: machine || join(folder, "machine"),
        OMBRELAY_CONTENT_ROOT: join(folder, "content"),
        OMBRELAY_MANAGE_OPENCODE: "1",
        OMBRELAY_OPENCODE_BIN: engine,
      },
      stdio: ["ignore", "pipe", "pipe"],
    },
  );
  // Listens from the moment of the spawn. A command that ends before the test awaits it would
  // otherwise have sent its only "exit" event unheard.
  const exited = once(command, "exit");
  t.after(async () => {
    command.kill("SIGKILL");
    // The folder is removed only after the process has gone, since a live server could still write
    // into it.
    await exited;
    await rm(folder, { recursive: true, maxRetries: 10 });
  });
  const isEngineThere = async () => isRunning(Number(await readFile(pidFile!, "utf8")));
  /** On a busy machine, a watchdog ends it shortly after the server. */
  const engineEnded = () => until(async () => !(await isEngineThere()));
  return { folder, command, exited, isEngineThere, engineEnded };
}

/** Resolves once the server has started; false when it ended before. */
async function isUp({ command }: Awaited<ReturnType<typeof run>>): Promise<boolean> {
  for await (const line of createInterface(command.stdout))
    if (line === "Workspaces: 1") return true;
  return false;
}

for (const signal of ["SIGINT", "SIGTERM"] as const) {
  test(`${signal} ends the server and its engine, and leaves its database in one file`, async (t) => {
    const { folder, command, exited, isEngineThere, engineEnded } = await run(t);
    for await (const line of createInterface(command.stdout)) {
      // Output that isn't a terminal may be stored, so it must not contain a token.
      assert.doesNotMatch(line, /[0-9a-f]{64}/);
      if (line === "Workspaces: 1") break;
    }
    // Without this check, `engineEnded` below would also pass for an engine that had never run.
    assert.equal(await isEngineThere(), true);
    command.kill(signal);
    // The pair is exit code and signal. `[0, null]` means that the command handled the signal and
    // left by itself; a process killed by it would give `[null, signal]`.
    assert.deepEqual(await exited, [0, null]);
    await engineEnded();
    const files = await readdir(folder, { recursive: true });
    // SQLite keeps its side files next to the database under longer names, such as
    // `runtime.sqlite-wal`. One left behind by an unclean close would be a second match.
    const database = files.filter((file) => file.includes("runtime.sqlite"));
    assert.deepEqual(
      database.map((file) => basename(file)),
      ["runtime.sqlite"],
    );
  });
}

test("a signal during the start ends it at once", async (t) => {
  // The engine sends the signal to its own parent, which places it in the middle of the server's
  // start, while the server waits for this engine.
  const script = `process.kill(process.ppid, "SIGINT"); process.env.STAND_IN_FAULTS = "never-ready";`;
  const { exited, engineEnded } = await run(t, { script });
  assert.deepEqual(await exited, [0, null]);
  await engineEnded();
});

test("a server whose engine is refused says why and ends", async (t) => {
  const script = `process.env.STAND_IN_FAULTS = "foreign-skill";`;
  const { command, exited, engineEnded } = await run(t, { script });
  // Collecting starts before the wait for the exit, so that nothing written on the way is missed.
  const said = text(command.stderr);
  assert.deepEqual(await exited, [1, null]);
  assert.match(await said, /The skill stranger came from /);
  await engineEnded();
});

test("a second server in the same folders says so and leaves the first one's engine alone", async (t) => {
  const first = await run(t);
  await isUp(first);
  const machine = join(first.folder, "machine");
  const second = await run(t, { machine });
  const said = text(second.command.stderr);
  assert.deepEqual(await second.exited, [1, null]);
  assert.match(await said, /another server works in .* already/);
  // The second server has a "site" of its own. Finding only the first one's here shows that the
  // second gave up before it wrote to the shared folder.
  const folders = await readFile(join(machine, "server", "project-folders.json"), "utf8");
  assert.deepEqual(Object.keys(JSON.parse(folders)), [join(first.folder, "site")]);
});

test("a server starts again at its address when another program has its last process id, as after a restart of the computer", async (t) => {
  const first = await run(t);
  await isUp(first);
  first.command.kill();
  await first.exited;
  const machine = join(first.folder, "machine");
  const note = join(machine, "server", "running-server.json");
  const { url } = JSON.parse(await readFile(note, "utf8"));
  // The test's own process id belongs to a program that is certainly running and isn't the server.
  // The new server must not take it for one, although it starts at the very address in the note.
  await writeFile(note, JSON.stringify({ url, pid: process.pid }));
  assert.equal(await isUp(await run(t, { machine, port: new URL(url).port })), true);
});
