// How an app begins and ends, also badly.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { EXAMPLE_APP, runApp } from "../testing/run-app.ts";
import { waitFor } from "./control-client.ts";
import { type LaunchOptions, launchApp } from "./launch.ts";

/**
 * Runs real apps through the launcher and checks how they end: by a second start, a relaunch,
 * SIGTERM, SIGKILL, the loss of Chromium, or a start without one. Tests with a running app get it
 * from `start`, which registers its stop for the end of the test. The exit code tells how the last
 * run ended, while output and the process list can lag behind it and are polled with `waitFor`.
 * Runs that share a home folder share its profile and lock.
 */
async function start(t: TestContext, options: Partial<LaunchOptions> = {}) {
  const app = await runApp(options);
  t.after(app.stop);
  return app;
}

/** Every process of a Chromium names the profile, which lies in the home folder. */
const chromiumsOf = (home: string) =>
  execFileSync("ps", ["-A", "-ww", "-o", "pid=,args="], { encoding: "utf8" })
    .split("\n")
    .filter((line) => line.includes(`--user-data-dir=${home}`));
const posixOnly = { skip: process.platform === "win32" };

test("a second start hands over its command line and ends; a relaunch keeps the control's address", async (t) => {
  const { launched, report, control, inMain, output } = await start(t);
  assert.ok(existsSync(join(report.userData, "Local State")));
  assert.equal(report.debugging, undefined);
  await inMain(({ app }) => {
    app.on("second-instance", (_event, argv) => console.log(`second: ${argv.at(-1)}`));
  });
  const app = join(import.meta.dirname, "../testing/open-app.ts");
  assert.equal(await launchApp({ app, home: report.home, args: ["tea://green"] }).exited, 0);
  await waitFor("the second start", () => output().includes("second: tea://green"));

  // `process.argv[1]` is the app's path, which `relaunch` in main.ts strips again, so the launcher
  // gets just `--again` and puts the path back itself.
  await inMain(({ app }) => app.relaunch({ args: [process.argv[1]!, "--again"] }));
  await control.quit();
  // Until the first run has ended, `loaded()` still gives the old report, hence the comparison of
  // process ids.
  await waitFor("the next run", async () => (await launched.loaded()).pid !== report.pid);
  assert.deepEqual(await inMain(() => process.argv.slice(1)), [app, "--again"]);
});

test(
  "SIGTERM is an ordinary quit, which the app can hold, and storage outlives it",
  posixOnly,
  async (t) => {
    const { launched, report, inMain, inPage, output } = await start(t);
    await inPage(`localStorage.drink = "tea"`);
    await inMain(({ app, BrowserWindow }) => {
      for (const name of ["before-quit", "window-all-closed", "will-quit", "quit"]) {
        app.on(name as "quit", () => console.log(name));
      }
      BrowserWindow.fromId(1)!.on("closed", () => console.log("closed"));
      // The first quit is held once and asked for again, so `before-quit` appears twice below.
      // `window-all-closed` is listened for too, and its absence from the output is part of the
      // check.
      app.once("before-quit", (event) => {
        event.preventDefault();
        setImmediate(() => app.quit());
      });
    });
    process.kill(report.pid, "SIGTERM");
    assert.equal(await launched.exited, 0);
    // `exited` waits for the process and its message channel, not for its output pipes, so the
    // last lines may come later.
    await waitFor("the output", () => output().endsWith("\nquit\n"));
    assert.equal(output(), "before-quit\nbefore-quit\nclosed\nwill-quit\nquit\n");

    const next = await runApp({ home: report.home });
    assert.equal(await next.inPage("localStorage.drink").finally(next.stop), "tea");
  },
);

test(
  "after kill -9, even with a looping page, Chromium ends by itself and the lock is free",
  posixOnly,
  async (t) => {
    const { launched, report, inPage } = await start(t);
    assert.ok(chromiumsOf(report.home).length > 0);
    // The timer lets this call return before the page starts to loop; a direct loop would block
    // the answer.
    await inPage("setTimeout(() => { for (;;); }), 0");
    process.kill(report.pid, "SIGKILL");
    await launched.exited;
    await waitFor("Chromium to end", () => chromiumsOf(report.home).length === 0);
    await (await runApp({ home: report.home })).stop();
  },
);

test("when its Chromium is killed, the app ends with a sentence", posixOnly, async (t) => {
  const { launched, report, output } = await start(t, { app: EXAMPLE_APP });
  // Chromium's helper processes carry `--type=`, so the line without it is the browser process.
  // Its id comes first, where `parseInt` reads it.
  const browser = chromiumsOf(report.home).find((line) => !line.includes("--type="))!;
  process.kill(Number.parseInt(browser, 10), "SIGKILL");
  assert.equal(await launched.exited, 1);
  await waitFor("the sentence", output);
  assert.equal(output(), "Chromium has ended unexpectedly, so the app quits (signal SIGKILL).\n");
  await waitFor("its children to end", () => chromiumsOf(report.home).length === 0);
});

test("without a Chromium, the start fails with one sentence", async () => {
  const env = { ...process.env, STAND_IN_CHROMIUM: "nowhere" };
  await assert.rejects(
    runApp({ env }),
    /:\nSTAND_IN_CHROMIUM names nowhere, which doesn't exist.\n$/,
  );
});
