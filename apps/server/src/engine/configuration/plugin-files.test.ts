/*
 * Checks that the app's list of engine plugins matches the source folder and that their paths come
 * out right for each way the server is laid out. Two tests look at real files. The path tests pass
 * in made-up folders, of which nothing needs to exist. The result also depends on
 * process.resourcesPath, which the whole process shares, so each case sets it and removes it
 * afterwards.
 */
import assert from "node:assert/strict";
import { readdirSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import {
  assertEnginePluginFiles,
  enginePluginFiles,
  ombrelayPluginPath,
  SERVER_MODULES,
} from "./plugin-files.ts";
import { shellSandboxWrapperPath } from "./shell-sandbox.ts";

test("the engine is given every plugin that there is", () => {
  // Both sides are sorted, so a source file missing from ENGINE_PLUGINS fails here, but a changed
  // hook order doesn't.
  const sources = readdirSync(join(SERVER_MODULES, "opencode-plugins")).filter(
    (name) => name.startsWith("ombrelay-") && !name.endsWith(".test.ts"),
  );
  assert.deepEqual(
    enginePluginFiles()
      .map((file) => basename(file))
      .sort(),
    sources.sort(),
  );
  assert.doesNotThrow(() => assertEnginePluginFiles());
});

test("a start without the plugin that guards the folders is refused", () => {
  // A folder named "dist" counts as built, so the missing files end in ".js" even when the test
  // runs from sources.
  assert.throws(() => assertEnginePluginFiles("/nowhere/dist"), /\/nowhere.*ombrelay-present\.js/);
});

function reportResources(t: TestContext, resourcesPath: string) {
  Object.assign(process, { resourcesPath });
  t.after(() => Reflect.deleteProperty(process, "resourcesPath"));
}

// A reported folder counts only when modules lie in the archive. It is trimmed, and ignored if it
// is itself inside app.asar: the last case falls back to what precedes the archive, "/app/res".
for (const { here, reported = "", plugins } of [
  { here: "/repo/server/src", plugins: "/repo/server/src/opencode-plugins/ombrelay-present.ts" },
  { here: "/repo/dist", plugins: "/repo/dist/opencode-plugins/ombrelay-present.js" },
  { here: "/app/res/app.asar/server", plugins: "/app/res/opencode-plugins/ombrelay-present.js" },
  {
    here: "/app/res/app.asar/server",
    reported: " /mounted/res ",
    plugins: "/mounted/res/opencode-plugins/ombrelay-present.js",
  },
  {
    here: "/app/res/app.asar",
    reported: "/app/res/app.asar/more",
    plugins: "/app/res/opencode-plugins/ombrelay-present.js",
  },
]) {
  test(`the plugins of modules in ${here} lie in ${dirname(plugins)}`, (t) => {
    reportResources(t, reported);
    assert.equal(ombrelayPluginPath("ombrelay-present", here), plugins);
  });
}

test("the sandbox's shell is there where a system has one, once the build switches it on", () => {
  const wrapperOn = (platform: NodeJS.Platform) =>
    shellSandboxWrapperPath(platform, "/app/res/app.asar", true);
  assert.equal(wrapperOn("linux"), "/app/res/shell-sandbox/bash");
  assert.equal(wrapperOn("win32"), undefined);
  assert.equal(shellSandboxWrapperPath("linux"), undefined);
});
