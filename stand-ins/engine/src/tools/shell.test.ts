/*
 * Runs the bash tool with real commands and checks how they end, what they answer and which
 * questions they raise. Where a process has to die, the proof is a socket: the program connects to
 * the test's server when it starts, and the connection closes when it is gone. In the tests of
 * permissions the context refuses bash, so the run rejects and the questions asked until then can
 * be compared.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { type AddressInfo, createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { test } from "node:test";
import { createTestContext } from "./fixture-context.ts";
import { createBuiltInTools } from "./index.ts";

const bash = createBuiltInTools({
  directory: tmpdir(),
  environment: { PATH: process.env.PATH, OWN: "engine", SECRET: "engine" },
  shellEnvironment: async () => ({ SECRET: "", MEMBER: "yes" }),
}).find(({ name }) => name === "bash")!;

/** A program that runs until it is ended, and news of both. */
async function watchedProgram() {
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  // The open connection is what keeps the program running.
  const program = `require("net").connect(${port}, "127.0.0.1").on("error", () => {})`;
  const started = once(server, "connection").then(([socket]: Socket[]) => {
    server.close();
    // Unless the socket is read, its end isn't noticed and close may never come.
    socket!.on("error", () => {}).resume();
    // Wrapped in an object, since a promise returned bare would be awaited by then, and started
    // would settle only once the program had ended.
    return { ended: once(socket!, "close") };
  });
  return { program, started };
}

test("a stop ends a command with everything it started", async () => {
  const { program, started } = await watchedProgram();
  const stop = new AbortController();
  // The shell ignores TERM and waits for the program in the background, so that signal alone
  // doesn't end it.
  const command = `trap "" TERM; "${process.execPath}" -e '${program}' & wait; wait`;
  const run = bash.run({ command }, createTestContext({ abort: stop.signal }).context);
  // Stops only once the program is connected; an earlier stop could come before there was anything
  // to end.
  const { ended } = await started;
  stop.abort(new Error("stopped"));
  await assert.rejects(run, /stopped/);
  await ended;
});

const { platform } = process;
test("a killed engine takes its commands along", { skip: platform === "win32" }, async () => {
  const { program, started } = await watchedProgram();
  // The engine here is a process of its own, as it has to die by SIGKILL, which leaves it no
  // chance to clean up. The shell from startKeeper must then end the group.
  const engine = `
    import { startGroup } from ${JSON.stringify(import.meta.resolve("./process-group.ts"))};
    startGroup([process.execPath, "-e", ${JSON.stringify(program)}], { input: "ignore" });`;
  const child = spawn(process.execPath, ["--input-type=module", "--eval", engine]);
  const { ended } = await started;
  child.kill("SIGKILL");
  await ended;
});

test("a command past its time is ended, and what it printed is answered", async () => {
  // With exec, sleep takes the place of the shell, so the command outlasts its 300 ms after
  // printing.
  const { output } = await bash.run(
    { command: "echo first; exec sleep 60", timeout: 300 },
    createTestContext().context,
  );
  assert.match(output, /^first\n\n\(Ended after 300 ms/);
});

test("a program left in the background doesn't hold up the answer", async () => {
  // The sleep inherits the command's outputs and holds them open for a minute, so an answer that
  // waited for them to close would come late.
  const { output } = await bash.run(
    { command: "sleep 60 & echo done" },
    createTestContext().context,
  );
  assert.equal(output, "done");
});

test("a command gets the values of plugins over the engine's own, and tells how it ended", async () => {
  // OWN comes from the environment alone and MEMBER from shellEnvironment alone; SECRET is in
  // both, so the text shows whose value wins.
  const command = 'echo "$OWN-$SECRET-$MEMBER"; exit 3';
  const { output } = await bash.run({ command }, createTestContext().context);
  assert.equal(output, "engine--yes\n\n(It ended with 3.)");
});

test("an always for a command with a wildcard covers no other folder's files", async () => {
  const { context, asked } = createTestContext({ refuses: "bash" });
  await assert.rejects(bash.run({ command: "rm *.txt" }, context), /refused/);
  // The star is kept as `?`, which as a wildcard usually stands for one character and so not for a
  // whole path.
  assert.deepEqual(asked[0]?.always, ["rm ?.txt"]);
});

test("a command that names files to change outside the folder asks about their folders", async () => {
  const { context, asked } = createTestContext({ refuses: "bash" });
  // Only the targets of rm and cp outside the folder raise questions; the files that cat and wc
  // read, own.txt and /dev/null don't. The folders come first, in the command's order, and the
  // command itself last.
  const command = `cat /etc/hosts; rm -f own.txt "/far away/a" 2>/dev/null && cp a /other/b | wc /c/d`;
  await assert.rejects(bash.run({ command }, context), /refused/);
  assert.deepEqual(
    asked.map(({ patterns }) => patterns[0]),
    ["/far away/*", "/other/*", command],
  );
});
