/*
 * Runs two starts in a row on one plain object passed as the environment, then undoes the last,
 * and checks the object after each step.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { resolveRoots } from "@ombrelay/foundation/layout/folder-layout";
import { createStartEnvironment } from "./start-environment.ts";

test("the member's search path comes before the system's, and goes with the next start", async () => {
  const env: NodeJS.ProcessEnv = { PATH: "/usr/bin", EDITOR: "vi" };
  const roots = resolveRoots({ platform: "linux", env, home: "/h", userData: "/h/data" });
  const { prepare, takeBack } = createStartEnvironment({
    env,
    roots,
    resolveProxy: async () => "",
  });
  await prepare({ PATH: "/h/tools", EDITOR: "nano" }, false);
  assert.match(env.PATH ?? "", /^\/h\/tools:.*\/usr\/bin/);
  // Nothing is saved now, and prepare itself first takes back the earlier start's variables, so
  // /h/tools goes.
  await prepare({}, false);
  assert.doesNotMatch(env.PATH ?? "", /tools/);
  takeBack();
  assert.partialDeepStrictEqual(env, { PATH: "/usr/bin", EDITOR: "vi" });
});
