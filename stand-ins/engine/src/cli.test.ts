/*
 * Runs the engine as a real child process, since a kill and an exit code can't be tried from
 * within the test's own process. One place, with its folder, environment and scripted model,
 * serves two engines in turn: the first is killed in the middle of a turn, and the second must
 * find what it left.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { createInterface } from "node:readline";
import { type TestContext, test } from "node:test";
import { fileURLToPath } from "node:url";
import { createTestClient, createTestPlace, credentials } from "./fixture-engine.ts";

const command = fileURLToPath(new URL("./cli.ts", import.meta.url));
type Place = Awaited<ReturnType<typeof createTestPlace>>;

/** Starts the engine as the app does, and reads its address from the ready line. */
async function serve(t: TestContext, { directory, environment }: Place) {
  // Port 0 lets the system choose a free one, which is why the address has to be read from the
  // output.
  const child = spawn(process.execPath, [command, "serve", "--port", "0", "--cors", "*"], {
    cwd: directory,
    env: {
      ...environment,
      OPENCODE_SERVER_USERNAME: credentials.username,
      OPENCODE_SERVER_PASSWORD: credentials.password,
    },
    stdio: ["ignore", "pipe", "inherit"],
  });
  t.after(() => child.kill("SIGKILL"));
  for await (const line of createInterface({ input: child.stdout })) {
    const url = /^opencode server listening on (http\S+)/.exec(line)?.[1];
    if (url) return { child, url, ...createTestClient(url, directory) };
  }
  throw new Error("The engine ended before it was ready.");
}

test("what an engine kept outlives it, also when it was killed in the middle of a turn", async (t) => {
  const reached = Promise.withResolvers<void>();
  const place = await createTestPlace(t, ({ messages }) => {
    // The first model call asks for a tool. The next one carries the tool's result, so reaching it
    // proves that the tool has run and the turn is still open.
    if (!messages.some(({ role }) => role === "tool")) {
      return { calls: [["bash", { command: "echo done" }]] };
    }
    reached.resolve();
    return new Promise(() => {}); // the engine is killed while it waits
  });
  const first = await serve(t, place);
  const session = await first.newSession("Kept");
  await first.begin(session, "Go on for ever.");
  await reached.promise;
  first.child.kill("SIGKILL");
  // The first process must be gone before the second starts on the same place.
  await once(first.child, "exit");

  const second = await serve(t, place);
  // A plain fetch carries no credentials, so the restarted engine must refuse it.
  assert.equal((await fetch(`${second.url}/session`)).status, 401);
  assert.deepEqual(
    (await second.ask<{ title: string }[]>("GET", "/session")).map(({ title }) => title),
    ["Kept"],
  );
  const messages = await second.messages(session);
  assert.equal(
    messages[0]?.parts[0]?.type === "text" && messages[0].parts[0].text,
    "Go on for ever.",
  );
  assert.deepEqual(await second.ask("GET", "/session/status"), {});
  // The interrupted answer must not look as if it were still being written: it has an end time and
  // an error.
  const { info } = messages.at(-1)!;
  assert.ok(info.role === "assistant" && info.time.completed && info.error);

  second.child.kill("SIGTERM");
  // Exit code 0 and no signal show that the engine ended by itself through its handler.
  assert.deepEqual(await once(second.child, "exit"), [0, null]);
});
