/*
 * Checks that a shell opened through the engine shows the environment values it should. The first
 * tests start an engine and let the check run `env` in a terminal there; another uses a recording
 * server without answers. The last ones test how the terminal's text is read: which values are
 * missing, and where the output ends. Log lines are compared too, so `logOf` has to be called
 * before a check starts.
 */
import assert from "node:assert/strict";
import { writeFile } from "node:fs/promises";
import { delimiter, join } from "node:path";
import { type TestContext, test } from "node:test";
import { shellRestore } from "../../agent/environment/engine-environment.ts";
import { SHELL_RESTORE_ENV } from "../../agent/environment/engine-variables.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { basicCredentials } from "../../core/engine-client/addresses.ts";
import { startRecordingEngine } from "../../core/engine-client/testing/recording-engine.ts";
import { enginePluginFiles } from "../configuration/plugin-files.ts";
import { buildConfigDiagnosticsStatus } from "./config-diagnostics.ts";
import {
  checkShellRestore,
  sawEnd,
  shellRestoreMissing,
  startShellRestoreCheck,
} from "./shell-check.ts";
import { createEnginePlace } from "./testing/stand-in-engine.ts";

/** What is logged from now on, each line after its level. */
function logOf(t: TestContext): string[] {
  const lines: string[] = [];
  for (const level of ["warn", "error"] as const) {
    t.mock.method(console, level, (line: string) => lines.push(`${level} ${line}`));
  }
  return lines;
}

test("the agent's shell has the member's own values once the app's plugins are loaded", async (t) => {
  const log = logOf(t);
  const place = await createEnginePlace(t);
  const config = { configPath: join(place.root, "server.json") } as ServerConfig;
  const env = { [SHELL_RESTORE_ENV]: JSON.stringify(shellRestore(place.roots)) };
  const check = async () => {
    await startShellRestoreCheck(config, await place.start({ env }), place.work);
    return buildConfigDiagnosticsStatus(config).shellRestore;
  };
  const without = await check();
  assert.equal(without?.ok, false);
  assert.ok(without.missing.includes("XDG_CONFIG_HOME"));
  // Neither `.` nor `$` passes a line break here, so the log must be this one error and nothing
  // else.
  assert.match(log.join("\n"), /^error .* XDG_CONFIG_HOME, .*hook did not load\.$/);

  await writeFile(place.configFile, JSON.stringify({ plugin: enginePluginFiles() }));
  const { ok, missing } = (await check()) ?? {};
  assert.deepEqual({ ok, missing }, { ok: true, missing: [] });
});

test("a terminal is closed again, also when it didn't finish in time", async (t) => {
  const log = logOf(t);
  const place = await createEnginePlace(t);
  // It takes its time, or the terminal may finish before the shortest limit is looked at.
  const slow = "#!/bin/sh\nsleep 0.3\nexec /usr/bin/env\n";
  await writeFile(join(place.work, "env"), slow, { mode: 0o755 });
  // The slow script is named `env` and its folder comes first in `PATH`, so the check runs it. It
  // calls `/usr/bin/env` by full path, or it would start itself again.
  const PATH = [place.work, place.options.env.PATH].join(delimiter);
  const { url: baseUrl, username, password } = await place.start({ env: { PATH } });
  const authorization = basicCredentials(username, password) ?? "";
  const terminal = { baseUrl, authorization, directory: place.work, retryPauseMs: 0 };
  for (const limitMs of [120_000, 0]) {
    await checkShellRestore({ ...terminal, limitMs, expected: { OPENCODE_NOTHING: "" } });
    const open = await fetch(`${baseUrl}/pty`, { headers: { authorization } });
    assert.deepEqual(await open.json(), []);
  }
  // Both lines belong to the limit of 0: a warning for the first attempt, an error for the second.
  // With 120 seconds nothing is logged, as an absent variable counts as empty.
  assert.match(log.join("\n"), /^warn .*\nerror .*: the terminal did not finish within 0 s$/);
});

test("a terminal that can't be opened has shown nothing, unless its engine has ended", async (t) => {
  const log = logOf(t);
  const { baseUrl } = await startRecordingEngine(t);
  const expected = { XDG_CONFIG_HOME: "/home/me/.config", OPENCODE_CONFIG: "" };
  const check = { baseUrl, authorization: "", directory: "/site", expected, retryPauseMs: 0 };
  assert.equal(await checkShellRestore({ ...check, isAlive: () => false }), null);
  assert.deepEqual(log, []);
  // Nothing was shown, so `OPENCODE_CONFIG` is missing too, though a real listing without it would
  // satisfy the empty value expected.
  const { ok, missing } = (await checkShellRestore(check)) ?? {};
  assert.deepEqual({ ok, missing }, { ok: false, missing: ["XDG_CONFIG_HOME", "OPENCODE_CONFIG"] });
  const failed = "[shell-restore] could not run env through the engine";
  assert.deepEqual(log, [
    `warn ${failed}, trying again: POST /pty answered 404`,
    `error ${failed}: POST /pty answered 404`,
  ]);
});

test("a variable is back with exactly its value, and an empty one when it is absent", () => {
  const shown = "\x1b[32mA\x1b[0m=1=2\r\nB=old\nB=new\n\x1b]0;title\x07C=\r\nE=engine's\n";
  const expected = { A: "1=2", B: "new", C: "", D: "", E: "", F: "/home/me" };
  // Colours and the title are stripped, a value starts after the first `=`, and the last `B` wins.
  // `D` is absent and passes as empty; `E` still has a value and `F` has none, so both are
  // reported.
  assert.deepEqual(shellRestoreMissing(shown, expected), ["E", "F"]);
});

// The marker counts when it has a line to itself, apart from trailing blanks and terminal codes.
// As a variable's value, or with more text after it, it doesn't.
for (const { text, isEnd } of [
  { text: "A=1\nQJ_ENV_END \r\n", isEnd: true },
  { text: "A=1\r\nQJ_ENV_END\x1b[0K", isEnd: true },
  { text: "A=1\nA=QJ_ENV_END\n", isEnd: false },
  { text: "A=1\nQJ_ENV_END& pause\n", isEnd: false },
]) {
  test(`${JSON.stringify(text)} ${isEnd ? "ends" : "doesn't end"} the reading`, () => {
    assert.equal(sawEnd(text), isEnd);
  });
}
