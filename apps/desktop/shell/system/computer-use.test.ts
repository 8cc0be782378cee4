/*
 * Runs createComputerUse against real shell scripts in a temporary folder, so that finding,
 * starting and reading the helper are tested as one path. The setup writes the scripts where the
 * code looks for the helper and replaces the two ways of showing the setup app, which note their
 * calls in `launched`. Tests compare the answers with what a script printed, and the launches with
 * that list.
 */
import assert from "node:assert/strict";
import { chmod } from "node:fs/promises";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { APP_IDENTITY } from "@ombrelay/foundation/build/build-identity";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import { createComputerUse } from "./computer-use.ts";

type Needs = Parameters<typeof createComputerUse>[0];

const BUNDLE = `helpers/${APP_IDENTITY.computerUseAppFileName}`;
const SHIPPED = `${BUNDLE}/Contents/MacOS/ComputerUse`;
const STAND_IN = join(import.meta.dirname, "../../../../stand-ins/computer-use/computer-use.ts");
const DENIED = { ok: false, accessibility: false, screenRecording: false };

/** A packaged macOS app whose folder holds the given shell scripts. */
async function setUp(t: TestContext, scripts: Record<string, string>, more: Partial<Needs> = {}) {
  const files = Object.entries(scripts).map(([name, text]) => [name, `#!/bin/sh\n${text}`]);
  const folder = await temporaryFolder(t, Object.fromEntries(files));
  for (const name of Object.keys(scripts)) await chmod(join(folder, name), 0o755);
  // push returns the new length, which is at least 1, so the openPath below answers "", Electron's
  // sign of success.
  const launched: string[] = [];
  const helper = createComputerUse({
    platform: "darwin",
    env: {},
    isPackaged: true,
    resourcesPath: folder,
    desktopFolder: folder,
    developmentEntry: "entry.ts",
    shell: { openPath: async (path) => (launched.push(`open ${path}`) ? "" : "failed") },
    startProgram: async (program) => void launched.push(`start ${program}`),
    answerLimitMs: 60_000,
    ...more,
  });
  return { helper, folder, launched };
}

test("the shipped helper is asked, and only what it clearly says counts", async (t) => {
  // Only a literal true grants a permission, so "yes" counts as false. Of the apps, the number,
  // the empty text and the blank one are dropped, while " Mail" keeps its space.
  const answer =
    '{"ok":true,"accessibility":"yes","screenRecording":true,"apps":[1,""," "," Mail"]}';
  // `cat` ends only when its input is closed, so the script gets to its answer only because
  // runHelper ends the child's stdin.
  const { helper, folder, launched } = await setUp(t, { [SHIPPED]: `cat; echo '${answer}'` });
  assert.deepEqual(helper.getComputerUseMcpCommand(), [join(folder, SHIPPED), "mcp"]);
  assert.deepEqual(await helper.checkComputerUsePermissions(), {
    ...DENIED,
    ok: true,
    screenRecording: true,
  });
  assert.deepEqual(await helper.listRunningApps(), { ok: true, apps: [" Mail"] });
  await helper.openComputerUseSetupApp();
  assert.deepEqual(launched, [`open ${join(folder, BUNDLE)}`]);
});

test("a helper that hangs or cannot start gives an answer, not a failure", async (t) => {
  // With exec, sleep takes the shell's place and gets the kill after 20 ms itself. It has printed
  // nothing, and empty output is not JSON.
  const { helper, folder } = await setUp(t, { [SHIPPED]: "exec sleep 600" }, { answerLimitMs: 20 });
  const invalid = { ...DENIED, error: "Permission check returned invalid output." };
  assert.deepEqual(await helper.checkComputerUsePermissions(), invalid);
  // The file is still found but may no longer be executed, so the process gets no pid and counts
  // as "not started".
  await chmod(join(folder, SHIPPED), 0o644);
  const failed = { ...DENIED, error: "Failed to run permission check." };
  assert.deepEqual(await helper.checkComputerUsePermissions(), failed);
  assert.deepEqual(await helper.listRunningApps(), { ok: false, apps: [] });
});

test("a development build of the helper is used only by an unpackaged app", async (t) => {
  const built = "native/computer-use/.build/debug/ComputerUse";
  const scripts = { [built]: "echo '{}'" };
  const packaged = (await setUp(t, scripts)).helper;
  assert.equal(packaged.getComputerUseMcpCommand(), null);
  assert.match(
    (await packaged.checkComputerUsePermissions()).error ?? "",
    /^Helper binary not found\./,
  );
  await assert.rejects(packaged.openComputerUseSetupApp(), /Helper binary not found\./);

  // The test keeps this object and changes it below, as the switches are read at each call.
  const env: Record<string, string> = {};
  const { helper, folder, launched } = await setUp(t, scripts, { isPackaged: false, env });
  await helper.openComputerUseSetupApp();
  assert.deepEqual(launched, [`start ${join(folder, built)}`]);
  // The debug build that was just started doesn't count here: the MCP command looks only for a
  // shipped helper.
  assert.throws(helper.getComputerUseMcpCommand, /not available in this build/);
  env["OMBRELAY_DEV_MODE"] = "1";
  assert.deepEqual(helper.getComputerUseMcpCommand(), ["node", "entry.ts", "mcp"]);
});

test("the stand-in answers as the helper; other systems list no applications", async (t) => {
  const env = { OMBRELAY_COMPUTER_USE_BINARY: STAND_IN };
  const { helper } = await setUp(t, {}, { env });
  // There is no error field: the program ran and denied both, whereas a failed check would name
  // its reason.
  assert.deepEqual(await helper.checkComputerUsePermissions(), DENIED);
  assert.deepEqual(await helper.listRunningApps(), { ok: true, apps: [] });
  const onLinux = await setUp(t, {}, { env, platform: "linux" });
  assert.deepEqual(await onLinux.helper.listRunningApps(), { ok: false, apps: [] });
});
