// The shell's life from outside: its guards, its windows, its crashes and its quit.

import assert from "node:assert/strict";
import { mkdir, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { isRunning } from "@ombrelay/foundation/process/is-running";
import { BRIDGE_GLOBAL } from "@ombrelay/types/desktop/bridge";
import { waitFor } from "desktop-stand-in";
import { startSite } from "./browser-site.ts";
import { startApp } from "./start-app.ts";

/**
 * The tests below share this one app and run in order, so each starts from the windows and files
 * that the last one left. `restart` and `relaunched` assign a new connection onto this same
 * object, so read `app.page` and `app.control` from `app` each time and keep no copy.
 */
const app = await startApp();

const inAppData = (name: string) => join(app.userData, name);
const appWindows = async () => (await app.control.windows()).filter(({ foreign }) => !foreign);
const firstPageId = async () => (await appWindows())[0]!.layers[0]!.pageId;

/**
 * Joins the logs of all days and runs so far, so a count taken from it also includes what earlier
 * tests caused.
 */
async function mainLog() {
  const names = await readdir(inAppData("logs"));
  const days = names.map((name) => readFile(join(inAppData("logs"), name), "utf8"));
  return (await Promise.all(days)).join("");
}

/**
 * A count serves twice: 0 keeps `waitFor` waiting, and an exact 1 later shows that nothing was
 * opened again.
 */
const timesOpened = async (url: string) =>
  (await app.control.shown()).filter((one) => one.kind === "opened-address" && one.url === url)
    .length;

test("the page gets the member key and a failure's code; an embedded frame gets nothing", async () => {
  assert.match(await app.callBridge("publishedArtifacts.memberKey"), /^[\da-f]{64}$/);
  const missing = { archivePath: join(app.home, "none.zip"), targetDir: join(app.home, "new") };
  await assert.rejects(app.invoke("workspaceImportConfig", missing), /\[code:ENOENT\] /);
  await assert.rejects(app.callBridge("dev.evalRevealedPaths"), /not implemented yet/);

  for (const channel of ["desktop", "terminal:create", "published-artifact:member-key"]) {
    const { error } = await app.control.invokeFromFrame(await firstPageId(), `ombrelay:${channel}`);
    // A call that went through has no error, and the empty text in its place fails the match.
    assert.match(error ?? "", /not available from an embedded frame/);
  }
});

test("the page may use the microphone, and no camera", async () => {
  const mayUse = async (mediaType: "audio" | "video") =>
    app.control.askPermission(await firstPageId(), { permission: "media", mediaType });
  assert.deepEqual([await mayUse("audio"), await mayUse("video")], [true, false]);
});

test("a page that the shell didn't load is refused, even as an app window's top frame", async (t) => {
  // `replaceState` changes the address without loading anything, so the same page with the same
  // bridge goes on running under an address that isn't the app's.
  const moveTo = (url: string) => app.page.evaluate(`history.replaceState(null, "", "${url}")`);
  const ownUrl = app.page.url();
  await moveTo("/foreign.html");
  t.after(() => moveTo(ownUrl));
  // The shell learns of the new address a little after the page does. Until then this member
  // returns the key of 64 hex digits, as in the first test, so null marks the moment from which
  // refusals can be expected.
  await waitFor(
    "the shell to see the address",
    async () => (await app.callBridge("publishedArtifacts.memberKey")) === null,
  );

  for (const member of [
    "setup.getState",
    "shell.openExternal",
    "terminal.kill",
    "move.setupRan",
    "brivaneAuth.getState",
    "vantor.getAppVersion",
    "support.referenceLines",
    "browser.listTabs",
    "updater.getChannel",
  ] as const) {
    await assert.rejects(app.callBridge(member), /the app's own window only/, member);
  }
});

test("a web address opens in a browser tab, and the window keeps its page", async (t) => {
  const site = await startSite();
  t.after(site.stop);
  const url = site.page("Elsewhere");
  // `window.kept` lives only as long as the loaded document. Had the window followed the address,
  // the check at the end would find it undefined.
  await app.control.evaluate(await firstPageId(), `window.kept = true; location = "${url}"`);
  await waitFor("the tab", async () =>
    JSON.stringify(await app.callBridge("browser.listTabs")).includes(url),
  );
  await app.callBridge("browser.closeAllTabs");
  assert.equal(await app.control.evaluate(await firstPageId(), "window.kept"), true);
});

test("a second start ends at once, and its link reaches the page once", async () => {
  const [first, second] = ["https://first.example/", "https://second.example/"];
  assert.equal(await app.secondStart(first), 0);
  await waitFor("the first link", () => timesOpened(first));
  // The reload comes between the links, because a freshly loaded page could be handed the first
  // link again. `timesOpened(first)` would then be 2 and not 1.
  await app.page.reload();
  await app.secondStart(second);
  await waitFor("the second link", () => timesOpened(second));
  assert.deepEqual([await timesOpened(first), (await appWindows()).length], [1, 1]);
});

test("a quit ends the engine, and the next start puts both windows back where they were", async () => {
  await app.invoke("runtimeBootstrap");
  const { pid } = await app.invoke("engineInfo");
  await app.invoke("__openAppWindow");
  const places = async () => (await appWindows()).map(({ bounds }) => bounds);
  const before = await places();
  // Were both windows in one place, a start that swapped them would pass unnoticed.
  assert.notDeepEqual(before[0], before[1]);

  assert.ok(pid && isRunning(pid));
  assert.equal(await app.quit(), 0);
  await waitFor("the engine to be gone", () => !isRunning(pid));

  await app.restart();
  await waitFor("both windows", () => app.windows().length === 2);
  assert.deepEqual(await places(), before);
  assert.equal(await app.invoke("__ranHereBefore"), true);
  // Marks the page that `app.page` drives. The loop then closes the window without the mark, so
  // later tests have one window, and it is the one they are connected to.
  await app.page.evaluate("window.isKept = true");
  for (const { id, layers } of await appWindows()) {
    const isKept = await app.control.evaluate(layers[0]!.pageId, "window.isKept === true");
    if (!isKept) await app.control.actOnWindow(id, "close");
  }
  await waitFor("one window", async () => (await appWindows()).length === 1);
});

test("a local program's own window asks before a quit, its close or that of its app window loses unsaved text", async (t) => {
  const site = await startSite();
  t.after(site.stop);
  const url = site.page("<script>onbeforeunload = (event) => event.preventDefault()</script>");
  await app.page.evaluate(`void open("${url}")`);
  const find = async () => (await appWindows()).find(({ layers }) => layers[0]?.url === url);
  const { id, layers } = await waitFor("its window", find);
  const opener = (await appWindows()).find((window) => window.id !== id)!;
  const isReady = `document.readyState === "complete"`;
  await waitFor("its page", () => app.control.evaluate(layers[0]!.pageId, isReady));
  await app.control.holdDialogs();
  t.after(() => app.control.holdDialogs(false));
  // Browsers ask before leaving a page only if the user has interacted with it, so without this
  // key press `onbeforeunload` would have no effect.
  await app.control.pressKey(layers[0]!.pageId, "a");
  // Closes an app window while a further one is open, so that the close isn't also that of the
  // last app window. The new window is told from the others by an id that wasn't known before, and
  // is closed after the test.
  async function closeBesideAnother(windowId: number) {
    const known = (await appWindows()).map((window) => window.id);
    await app.invoke("__openAppWindow");
    const other = (await appWindows()).find((window) => !known.includes(window.id))!;
    t.after(() => app.control.actOnWindow(other.id, "close"));
    await app.control.actOnWindow(windowId, "close");
  }
  // The order matters: after each "Stay" the program's window must still be there for the next
  // row, and only the last row lets it go.
  for (const [leave, button] of [
    [() => app.control.quit(), "Stay"],
    [() => app.control.actOnWindow(opener.id, "close"), "Stay"],
    [() => closeBesideAnother(opener.id), "Stay"],
    [() => app.control.actOnWindow(id, "close"), "Stay"],
    [() => app.control.actOnWindow(id, "close"), "Leave"],
  ] as const) {
    // The wait is set up before the action but awaited after it; awaited at once, it would hang,
    // since nothing has been asked yet. The pattern passes over message boxes about other things.
    const asked = app.control.nextShown("message-box", ({ message }) => /^Leave/.test(message));
    await leave();
    await app.control.answer((await asked).id, { button });
  }
  await waitFor("the window to close", async () => !(await find()));
});

test("a second start before the first window adds no window", {
  skip: process.platform === "win32",
}, async () => {
  // A window without a route isn't reopened. This one may have come back without its sidebar, as the
  // second of two.
  await app.page.evaluate("location.hash = '/?new=1'");
  // The start lists the processes before it opens its windows, and here waits for that list.
  const bin = join(app.home, "slow-bin");
  await mkdir(bin);
  // Stands in for `ps`, as its folder comes first in PATH. It leaves the file `asked` to show that
  // it was called, then holds its caller until `go` exists.
  const script = `#!/bin/sh\ntouch ${bin}/asked\nwhile [ ! -e ${bin}/go ]; do sleep 0.1; done\n`;
  await writeFile(join(bin, "ps"), script, { mode: 0o755 });
  // Not awaited here: the restart resolves only once the app has loaded, which can't happen before
  // `go` is written below.
  const restarted = app.restart({ env: { PATH: `${bin}:${process.env.PATH}` } });
  await waitFor("the start", () => readdir(bin).then((names) => names.includes("asked")));
  // Runs to its end while the first start is still held, which is the moment this test is about.
  await app.secondStart();
  await writeFile(join(bin, "go"), "");
  await restarted;
  await app.invoke("runtimeBootstrap");
  assert.equal((await appWindows()).length, 1);
});

test("a killed page is loaded three times; then a dialog offers to restart the app", async () => {
  await app.control.holdDialogs();
  // The same id is used through all the crashes, so the page has to come back under it each time.
  const pageId = await firstPageId();
  for (let crashes = 1; crashes <= 3; crashes += 1) {
    await app.control.evaluate(pageId, "window.isOld = true");
    await app.control.crashPage(pageId);
    // `isOld` was set in the crashed document, so its absence tells a newly loaded page from the
    // old one. The bridge and the ready state show that the new one can be used.
    const isBack = `!window.isOld && !!window.${BRIDGE_GLOBAL} && document.readyState === "complete"`;
    // Evaluating in a dead page may fail, which here means "not yet" and not a failed test.
    await waitFor("the page", () => app.control.evaluate(pageId, isBack).catch(() => false));
  }
  await app.control.crashPage(pageId);
  const dialog = await app.control.nextShown("message-box");
  assert.deepEqual(dialog.buttons, ["Restart", "Copy details", "Close"]);
  // Crashes one to three each log one load and the fourth logs none, so the count stays at 3. It
  // covers the whole file's log, so an earlier test that crashed a page would break it.
  assert.equal((await mainLog()).match(/loading it again/g)?.length, 3);

  await app.control.answer(dialog.id, { button: "Restart" });
  // The app ends and starts by itself here, so this waits for a different pid and connects to it,
  // where `restart` would stop the app first.
  await app.relaunched();
  assert.equal((await app.invoke("runtimeBootstrap")).ok, true);
});

test("an engine that never answers holds a quit for ten seconds, and ends with the app", {
  skip: process.platform === "win32",
}, async () => {
  const [engine, pidFile] = [join(app.home, "silent-engine"), join(app.home, "silent-engine.pid")];
  // The script writes its own pid to the file and then sleeps for good without printing anything,
  // so whoever waits for the engine's answer gets none.
  const script = `#!/bin/sh\necho $$ > "${pidFile}"\nwhile :; do sleep 1; done\n`;
  await writeFile(engine, script, { mode: 0o755 });
  await app.restart({ env: { OMBRELAY_OPENCODE_BIN: engine } });
  // As long as the file is missing the result is 0, which keeps the wait going; the text "4711\n"
  // would become 4711.
  const pid = await waitFor("the engine", () => readFile(pidFile, "utf8").then(Number, () => 0));

  // The quit is left running so that the closing notice can be seen while the shutdown still
  // waits.
  const exited = app.quit();
  await app.page.getByText("Closing local workers and background services...").waitFor();
  assert.equal(await exited, 0);
  assert.match(await mainLog(), /\[quit\] the shutdown has not finished after 10000 ms/);
  await waitFor("the engine to be gone", () => !isRunning(pid));
});

test("damaged files and an unplugged project neither stop the start nor lose a project", async () => {
  // The files are changed between the quit and the next start, so that no running app writes over
  // them.
  await app.quit();
  const listFile = inAppData("ombrelay-workspaces.json");
  const list = await readFile(listFile, "utf8");
  // The file still begins with the complete list, but two NUL characters and a fragment after it
  // keep it from parsing as a whole.
  await writeFile(listFile, `${list}\0\0"half of an older list}`);
  await writeFile(inAppData("app-windows.json"), '{"version":2,"windows":[{},{}]}');
  await rm(inAppData("logs"), { recursive: true });
  // With a plain file in its place, no log can be written into the folder. `mainLog` is of no use
  // from here on, as it expects a folder.
  await writeFile(inAppData("logs"), "not a folder");
  await rename(app.project, `${app.project}-unplugged`);

  await app.restart();
  assert.equal((await app.invoke("runtimeBootstrap")).ok, true);
  assert.equal((await appWindows()).length, 1);
  assert.deepEqual(
    (await app.invoke("workspaceBootstrap")).workspaces,
    JSON.parse(list).workspaces,
  );
  // The start must not put an empty folder where the project was.
  await assert.rejects(readdir(app.project), { code: "ENOENT" });
});

test("a cut-off archive is refused, and nothing of it is written", async () => {
  const { selectedId, workspaces } = await app.invoke("workspaceBootstrap");
  const commands = join(workspaces.find(({ id }) => id === selectedId)!.path, ".opencode/commands");
  // The test before moved the project's folder away, so missing parents have to be made too.
  await mkdir(commands, { recursive: true });
  await writeFile(join(commands, "greet.md"), "Say hello.");
  const archivePath = join(app.home, "project.zip");
  await app.invoke("workspaceExportConfig", { workspaceId: selectedId, outputPath: archivePath });
  // A ZIP ends with the directory of its entries, closed by a record of at least 22 bytes.
  // Dropping the last 30 bytes cuts into that, while the entries at the front stay whole.
  await writeFile(archivePath, (await readFile(archivePath)).subarray(0, -30));

  const targetDir = join(app.home, "imported");
  await assert.rejects(app.invoke("workspaceImportConfig", { archivePath, targetDir }), /ZIP/);
  // Even the empty target folder must not exist, so the archive has to be checked before anything
  // is created.
  await assert.rejects(readdir(targetDir), { code: "ENOENT" });
  assert.deepEqual((await app.invoke("workspaceBootstrap")).workspaces, workspaces);
});
