/*
 * Checks which name the app starts with, given the build's name, development mode and an
 * environment variable, then puts a brand name on fake surfaces that log each call in order.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { applyBrandAppName, MAX_APP_NAME_LENGTH, resolveAppName } from "./display-name.ts";

// In the last row the environment's name wins and is returned before the suffix could be added, so
// "Mine" stays bare in development mode.
for (const { options, name } of [
  { options: {}, name: "Brivane Plenvo" },
  { options: { baked: " Acme\n Agent " }, name: "Acme Agent" },
  { options: { baked: "Acme", isDevMode: true }, name: "Acme - Dev" },
  { options: { isDevMode: true, env: { OMBRELAY_APP_NAME: "Mine" } }, name: "Mine" },
]) {
  test(`the app starts as "${name}"`, () => assert.equal(resolveAppName(options), name));
}

test("a brand name reaches every surface, the menu last of those it is built from", () => {
  // The fakes share one list, so a menu that is set before the process title or the app name fails
  // the comparison.
  const apply = (requested: unknown, platform: NodeJS.Platform, renameApp: boolean) => {
    const shown: string[] = [];
    const show = (surface: string) => (name: string) => void shown.push(`${surface}: ${name}`);
    const applied = applyBrandAppName(requested, {
      fallbackName: "Start",
      platform,
      renameApp,
      runtimeProcess: {
        set title(name: string) {
          show("process")(name);
        },
      },
      app: { setName: show("app") },
      applicationMenu: { setAppName: show("menu") },
      window: { setTitle: show("window") },
    });
    return { applied, shown };
  };
  assert.deepEqual(apply(" Acme ", "darwin", true), {
    applied: "Acme",
    shown: ["process: Acme", "app: Acme", "menu: Acme", "window: Acme"],
  });
  // Null leaves the fallback name. The process title changes only on macOS, and the app only with
  // `renameApp`.
  assert.deepEqual(apply(null, "win32", false).shown, ["menu: Start", "window: Start"]);
  assert.equal(apply("x".repeat(99), "linux", true).applied.length, MAX_APP_NAME_LENGTH);
});
