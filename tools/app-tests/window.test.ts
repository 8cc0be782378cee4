// The window's page on the real shell: projects, windows, the terminal, the menu and links.
import assert from "node:assert/strict";
import { mkdir, readdir, readFile, rename, rm, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { APP_IDENTITY } from "@ombrelay/foundation/build/build-identity";
import { isRunning } from "@ombrelay/foundation/process/is-running";
import { waitFor } from "desktop-stand-in";
import { ROOT } from "../start/places.ts";
import { startApp } from "./start-app.ts";

/**
 * Drives one running app through its page, its control connection and its server, and checks that
 * the three agree. The tests share that app and run in order: the project list, the chat "Monday"
 * and the second window made in one test are still there in later ones. Several tests restart the
 * app on the same data, so the current page and process id have to be read from the app anew after
 * a restart. The ARGV0 given here is what the terminal test later expects not to find in its
 * shell.
 */
const app = await startApp({ env: { SHELL: "/bin/sh", ARGV0: "Plenvo.AppImage" } });
/**
 * The level 1 heading tells which page is shown, so waiting for it is how the tests know that a
 * navigation has ended.
 */
const heading = (name: string | RegExp) => app.page.getByRole("heading", { name, level: 1 });
/**
 * Keeps the shell's order, which the tests compare as well as the names.
 */
const projectNames = async () =>
  (await app.invoke("workspaceBootstrap")).workspaces.map(({ name }) => name);

test("what a test sees can be kept: the window's picture, its text and the app's log", async (t) => {
  await heading("garden / New chat").waitFor();
  const folder = await app.keepWhatIsShown();
  t.after(() => rm(folder, { recursive: true }));
  const names = ["app.log", "window-1.png", "window-1.txt"];
  // The exact list also proves that a single window was open. Sorting is needed because readdir
  // promises no order.
  assert.deepEqual((await readdir(folder)).sort(), names);
  const [log, png, text] = await Promise.all(names.map((name) => readFile(join(folder, name))));
  assert.match(String(log), /GET \//);
  // A PNG file starts with one byte that is no letter, followed by "PNG", hence the range from 1
  // to 4.
  assert.equal(png!.toString("latin1", 1, 4), "PNG");
  assert.match(String(text), /garden/);
});

test("a folder becomes a project for the shell and the server, and leaves both again", async () => {
  await heading("garden / New chat").waitFor();
  const folder = join(app.home, "Taxes");
  await mkdir(folder);
  // Has to come before the click: from here on a picker waits for the test's answer, given by its
  // id, and no one has to operate a native dialog.
  await app.control.holdDialogs();
  await app.button("Add a project").click();
  await app.page.getByRole("menuitem", { name: "Open a folder" }).click();
  await app.control.answer((await app.control.nextShown("picker")).id, { paths: [folder] });
  await heading("Taxes / New chat").waitFor();
  assert.deepEqual(await projectNames(), ["garden", "diary", "Taxes"]);

  await app.button("More for Taxes").click();
  await app.page.getByRole("menuitem", { name: "Remove from the list" }).click();
  await app.button("Remove").click();
  await heading("garden / New chat").waitFor();
  assert.deepEqual(await projectNames(), ["garden", "diary"]);
  // The server is asked separately, since the names above come from the shell's list and would not
  // show a project left behind on the server.
  assert.equal((await app.server<{ items: unknown[] }>("GET /workspaces")).items.length, 2);
});

test("the terminal runs in the project, follows the panel's width and closes with its shell", {
  skip: process.platform === "win32",
}, async () => {
  await app.button("Show side panel").click();
  await app.button("Terminal").click();
  const panel = app.page.getByRole("complementary", { name: "Side panel" });
  // Typing has to wait for the shell's prompt, which is $ for a normal user and # for root.
  await panel.getByText(/[$#]/).filter({ visible: true }).first().waitFor();
  // Asks the shell itself for its size. stty prints rows, then columns, so "24 80" gives 80. A
  // missing or still empty file reads as "", which keeps the wait going. Each call needs a fresh
  // name, or the file of an earlier call would answer at once.
  const columnsInto = async (name: string) => {
    await panel.getByRole("textbox").pressSequentially(`stty size > ${name}\n`);
    const size = await waitFor(name, () =>
      readFile(join(app.project, name), "utf8").catch(() => ""),
    );
    return Number(size.split(" ")[1]);
  };
  const before = await columnsInto("before");
  await panel.getByRole("separator").press("ArrowLeft");
  let turn = 0;
  // The new width may reach the shell some time after the key press, so it is measured again, into
  // after0, after1 and so on, until it exceeds the first one.
  await waitFor("a wider terminal", async () => (await columnsInto(`after${turn++}`)) > before);

  // The brackets make an unset variable visible: the file then holds "[]" and a line end, where a
  // bare echo could not be told from other blank output.
  await panel.getByRole("textbox").pressSequentially('echo "[$ARGV0]" > name\n');
  const name = await waitFor("the name", () =>
    readFile(join(app.project, "name"), "utf8").catch(() => ""),
  );
  assert.equal(name, "[]\n", "zsh would give every program the AppImage's name");

  await panel.getByRole("textbox").pressSequentially("exit\n");
  await panel.waitFor({ state: "hidden" });
});

test("the sidebar makes room in a narrow window, and comes back in a wide one", async () => {
  const session = await app.context.newCDPSession(app.page);
  const sidebar = app.page.getByRole("navigation", { name: "Sidebar" });
  const [width, height] = (await app.page.evaluate("[innerWidth, innerHeight]")) as number[];
  // Overrides the page's metrics through the DevTools protocol, so the layout sees another width
  // while the height stays as measured.
  const resize = (to: number) =>
    session.send("Emulation.setDeviceMetricsOverride", {
      width: to,
      height: height!,
      deviceScaleFactor: 1,
      mobile: false,
    });
  await resize(520);
  await sidebar.waitFor({ state: "hidden" });
  // Returns to the width read at the start, which leaves the page at its old size for the tests
  // that follow.
  await resize(width!);
  await sidebar.waitFor();
});

test("the application menu and the control bridge drive the page", async () => {
  await app.control.clickMenu("File", "Settings");
  await heading("Settings").waitFor();

  const { baseUrl, token } = (await app.invoke("getUiControlBridgeInfo"))!;
  // Every request carries the bridge's token, and the answer's ok field, not the HTTP status, is
  // what the test judges.
  const post = async (path: string, body: object) => {
    const headers = { authorization: `Bearer ${token}` };
    const response = await fetch(baseUrl + path, {
      method: "POST",
      headers,
      body: JSON.stringify(body),
    });
    return (await response.json()) as { ok: boolean };
  };
  // The same id is refused as a query and accepted as an action. The page stood at Settings
  // before, so the heading below shows that the action ran.
  assert.equal((await post("/query", { id: "new-chat" })).ok, false, "a query changes nothing");
  assert.equal((await post("/execute", { actionId: "new-chat" })).ok, true);
  await heading("garden / New chat").waitFor();
});

test("Ctrl+R in a pane window is the pane's, as a terminal's search, and never empties it", async () => {
  // The wait is set up before the window opens, or the event could pass unseen.
  const opened = app.context.waitForEvent("page");
  await app.page.evaluate(`void open("about:blank", "brivane-popout-notes")`);
  const pane = await opened;
  // Text and key handler live in the document alone, so a reload of the pane would lose both.
  await pane.evaluate(`{
    document.body.textContent = "pressed:";
    onkeydown = ({ key }) => document.body.append(key);
  }`);
  // Keys are sent through the shell, which has its own page ids, so the pane is looked up by its
  // URL among the layers of all windows.
  const layers = (await app.control.windows()).flatMap((window) => window.layers);
  const { pageId } = layers.find(({ url }) => url === "about:blank")!;
  // A page that the first one had emptied would not show the second one.
  for (const text of ["pressed:r", "pressed:rr"]) {
    await app.control.pressKey(pageId, "r", { control: true });
    await pane.getByText(text, { exact: true }).waitFor();
  }
  await pane.close();
});

test("a second start's link opens its chat, and both windows are back after a restart", async () => {
  // The second project is diary, in the order that the project test checked.
  const diary = (await app.invoke("workspaceBootstrap")).workspaces[1]!.id;
  const { item } = await app.server<{ item: { id: string } }>(`POST /workspace/${diary}/sessions`, {
    title: "Monday",
  });
  const link = `${APP_IDENTITY.scheme}://waiting-chat?workspace=${diary}&session=${item.id}`;
  // The second process ends with 0 while the first one goes on and shows the chat.
  assert.equal(await app.secondStart(link), 0);
  await heading("diary / Monday").waitFor();
  await app.invoke("__openAppWindow", "#/settings");

  await app.restart();
  await waitFor("both windows", () => app.windows().length === 2);
  const titles = app
    .windows()
    .map((page) => page.getByRole("heading", { name: /Monday|Settings/, level: 1 }).innerText());
  // The windows may come back in either order. Sorting puts "Settings" first, since capitals sort
  // before small letters.
  assert.deepEqual((await Promise.all(titles)).sort(), ["Settings", "diary / Monday"]);
});

test("an engine that can't start is told in a sentence, and Try again starts it", {
  skip: process.platform === "win32",
}, async () => {
  // Nothing exists at this path yet, so the engine can't start. The app keeps the same path
  // throughout, and putting a file there is enough for Try again.
  const engine = join(app.home, "engine");
  await app.restart({ env: { OMBRELAY_OPENCODE_BIN: engine } });
  await app.page.getByText("The agent's engine couldn't be started.").waitFor();

  const putEngine = () => symlink(join(ROOT, "node_modules", ".bin", "opencode-stand-in"), engine);
  await putEngine();
  await app.button("Try again").click();
  // Any heading that a restored window may show will do; the point is that the error screen is
  // gone.
  await heading(/Monday|Settings|New chat/).waitFor();

  // A restart that a page asks for in the background stops the server of all windows.
  await rm(engine);
  // The call itself fails, and the page must still switch to the error screen. The bootstrap below
  // reports the same state as ok: false instead of rejecting.
  await assert.rejects(app.invoke("engineRestart"));
  await app.page.getByText("The agent's engine couldn't be started.").waitFor();
  assert.equal((await app.invoke("runtimeBootstrap")).ok, false);
  await putEngine();
  await app.button("Try again").click();
  await heading(/Monday|Settings|New chat/).waitFor();
});

test("a damaged database is named on the start's screen, and Try again takes the restored one", async () => {
  // The app has to be down before its database folder is moved away.
  await app.quit();
  const folder = join(app.userData, "server");
  await rename(folder, `${folder} backup`);
  await mkdir(folder);
  await writeFile(join(folder, "runtime.sqlite"), "no database, but long enough to be one");
  await app.restart();
  // The message may stand on the screen more than once, and Playwright refuses to wait on a
  // locator with several matches, hence first().
  await app.page
    .getByText(`${join(folder, "runtime.sqlite")}. The file is damaged`)
    .first()
    .waitFor();

  // The damaged folder goes first, since a rename onto a folder that isn't empty fails. The app
  // keeps running meanwhile.
  await rm(folder, { recursive: true });
  await rename(`${folder} backup`, folder);
  await app.button("Try again").click();
  await heading(/Monday|Settings|New chat/).waitFor();
});

test("after a log-off, which the app hears of only at its end, the windows are back", async () => {
  await app.invoke("__openAppWindow", "#/scheduled-tasks");
  await app.control.endSession();
  // Taken before the kill, so that the wait below asks about the old process.
  const { pid } = app;
  // SIGKILL leaves no time for an orderly quit, so the window list must have been stored by now
  // for the restart to find it.
  process.kill(pid, "SIGKILL");
  await waitFor("the app to end", () => !isRunning(pid));
  await app.restart();
  await waitFor("the window", () =>
    app.windows().some((page) => page.url().includes("#/scheduled-tasks")),
  );
});
