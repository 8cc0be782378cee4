/*
 * Starts one app and one local site, and drives them through navigation, failed loads, popups,
 * crashes and page dialogs. The tests share both, so the site's list of requested addresses grows
 * from test to test. Those that study navigation or popups call openPage for a window of their
 * own, whose events are noted as lines of text in the main process and read back for comparison.
 * Others use the app's first page through inPage and pageId. The hook at the top stops app and
 * site after the last test.
 */
import assert from "node:assert/strict";
import { after, test } from "node:test";
import { waitFor } from "../launch/control-client.ts";
import { runApp } from "../testing/run-app.ts";
import { startSite } from "../testing/site.ts";

const { control, inMain, inPage, pageId, output, stop } = await runApp();
const site = await startSite();
after(() => Promise.all([stop(), site.stop()]));

/** Opens a window whose page refuses every address with "refused" in it, and notes its events. */
async function openPage() {
  const id = await inMain(async ({ BrowserWindow }, address) => {
    const { webContents } = new BrowserWindow();
    await webContents.loadURL(`${address}/first`);
    const heard: string[] = [];
    // Kept on the main process's global object because heard() reads it in a later call. Another
    // openPage replaces the list, so only the newest page's events can be read.
    Object.assign(globalThis, { heard });
    const names = ["did-start-navigation", "will-navigate", "will-redirect", "did-navigate"];
    for (const name of [...names, "did-navigate-in-page", "did-finish-load", "did-fail-load"]) {
      webContents.on(name as "will-navigate", (event, detail) => {
        // Cutting the site's address leaves lines such as "did-navigate /second". For a failed
        // load the detail is the error number, which gives "did-fail-load -6".
        heard.push(`${name} ${detail ?? ""}`.replace(address, "").trim());
        // An address with a question mark is let through, so that "/to?/refused" starts and is
        // refused only once it redirects to "/refused".
        if (event.url?.includes("refused") && !event.url.includes("?")) event.preventDefault();
      });
    }
    webContents.setWindowOpenHandler(({ url, frameName, disposition }) => {
      heard.push(`open ${url.replace(address, "")} ${frameName || disposition}`);
      return { action: url.includes("refused") ? "deny" : "allow" };
    });
    return webContents.id;
  }, site.address);
  const heard = () => inMain(() => Reflect.get(globalThis, "heard") as string[]);
  return {
    id,
    heard,
    run: (code: string) => control.evaluate(id, code),
    // Polls until exactly this line is in the list; a line noted earlier also counts.
    hears: (line: string) => waitFor(line, async () => (await heard()).includes(line)),
    // Resolves in both cases, to "loaded" or to the error number, so a test can compare failures
    // like any other value.
    load: (url: string) =>
      inMain(
        ({ webContents }, id, url) =>
          webContents
            .fromId(id)!
            .loadURL(url)
            .then(
              () => "loaded",
              (error) => error.errno,
            ),
        id,
        url.startsWith("/") ? site.address + url : url,
      ),
  };
}

test("a page's own navigation can be refused before any request, and the app's own is never asked about", async () => {
  const page = await openPage();
  await page.run(`location.href = "/refused"`);
  await page.hears("will-navigate /refused");
  // The title is still that of the first page, so the refused navigation has not replaced the
  // document.
  assert.equal(await page.run("document.title"), "/first");
  assert.equal(await page.load("/to?/second"), "loaded");
  assert.equal(await page.load("/second#part"), "loaded");
  await page.hears(`did-navigate-in-page /second#part`);
  // The whole list is compared, in order. No "will-navigate" appears for the two loads that the
  // app starts, while the redirect of the first does raise "will-redirect".
  assert.deepEqual(await page.heard(), [
    "did-start-navigation /refused",
    "will-navigate /refused",
    "did-start-navigation /to?/second",
    "will-redirect /second",
    "did-navigate /second",
    "did-finish-load",
    "did-start-navigation /second#part",
    "did-navigate-in-page /second#part",
  ]);
  // Here the refusal comes at the redirect, and the load rejects with -3, Chromium's ERR_ABORTED.
  // The site must have been asked for "/to" alone, never for the target.
  assert.equal(await page.load("/to?/refused"), -3);
  assert.ok(!site.asked.includes("/refused"));
});

test("a refused navigation leaves the page, also when the session's filter would block it", async () => {
  const failure = await inMain(async ({ BrowserWindow, session }, address) => {
    const partition = "filtered";
    // The filter would cancel the same address that the page's listener refuses. The reason
    // reported at the end tells which of them decided: a refusal gives ERR_ABORTED, not an error
    // about blocking.
    session.fromPartition(partition).webRequest.onBeforeRequest(({ url }, decide) => {
      decide({ cancel: url.endsWith("/away") });
    });
    const { webContents } = new BrowserWindow({ webPreferences: { partition } });
    await webContents.loadURL(address);
    webContents.on("will-navigate", (event) => event.preventDefault());
    // Not awaited, so that the listener for the failure is added in the same turn, before the
    // event can arrive.
    void webContents.executeJavaScript(`location.href = "/away"`);
    return new Promise((resolve) =>
      webContents.once("did-fail-provisional-load", (_event, _errno, reason) => resolve(reason)),
    );
  }, site.address);
  assert.equal(failure, "ERR_ABORTED");
});

test("a load that fails or is replaced rejects with its number, and history leaves out the blank start", async () => {
  const page = await openPage();
  const canGoBack = () =>
    inMain(({ webContents }, id) => webContents.fromId(id)!.navigationHistory.canGoBack(), page.id);
  // One page has been loaded by now, so an entry for the blank start would make this true.
  assert.equal(await canGoBack(), false);
  const replaced = page.load("/never");
  // The first load must have reached the site before the second begins; otherwise this would not
  // test the replacement of a load in progress.
  await waitFor("the request", () => site.asked.includes("/never"));
  assert.equal(await page.load("data:text/html,next"), "loaded");
  assert.equal(await replaced, -3);
  await waitFor("history", canGoBack);
  // -6 is Chromium's ERR_FILE_NOT_FOUND, and the -300 below is ERR_INVALID_URL.
  assert.equal(await page.load("file:///no/such/page.html"), -6);
  await page.hears("did-fail-load -6");
  assert.equal(await page.load("no address"), -300);
});

test("what can crash the real runtime throws, and so does a destroyed window or a missing member", async () => {
  const messages = await inMain(async ({ BrowserWindow }, address) => {
    const messages: string[] = [];
    // Each attempt is expected to throw and add one message. A call that doesn't throw leaves a
    // gap, and the pattern at the end no longer matches.
    const attempt = (work: () => unknown) => {
      try {
        work();
      } catch (error) {
        messages.push((error as Error).message);
      }
    };
    const window = new BrowserWindow({ show: false });
    // The attempt runs inside the event's listener, because stop() is expected to throw just
    // there.
    window.webContents.on("did-start-navigation", () => attempt(() => window.webContents.stop()));
    const loading = window.loadURL(address);
    // Expected to throw and leave the window alive, which is why the load can still be awaited on
    // the next line. The same call succeeds after the load.
    attempt(() => window.destroy());
    await loading;
    attempt(() => window.setOpacity(1));
    window.destroy();
    attempt(() => window.webContents);
    return messages.join("|");
  }, site.address);
  assert.match(
    messages,
    /while it loads.*\|stop\(\) inside.*\|.*lacks BrowserWindow.setOpacity.*\|Object has been destroyed$/,
  );
});

test("a refused window requests nothing; an allowed blank one is filled by its opener and ends with it", async () => {
  const page = await openPage();
  // Counted with the opener already there: one more means that only the blank popup opened, and
  // one fewer means that the opener and its popup are both gone.
  const before = (await control.windows()).length;
  // The trailing 0 makes the script's result a plain number instead of whatever open() returns.
  await page.run(`open("/refused-popup"); 0`);
  await page.run(
    `document.body.innerHTML = '<a href="/refused-link" target="_blank">a</a>'; document.links[0].click()`,
  );
  // Setting the title from the opener shows that it can reach into the new window's document, and
  // gives the test a title to find the window by.
  await page.run(`open("about:blank", "pane-1").document.title = "My pane"`);
  const pane = await control.waitForWindow(({ title }) => title === "My pane");
  assert.deepEqual(await page.heard(), [
    "open /refused-popup foreground-tab",
    "open /refused-link foreground-tab",
    "open about:blank pane-1",
  ]);
  assert.equal(await control.evaluate(pane.layers[0]!.pageId, "innerWidth"), 800);
  assert.equal((await control.windows()).length, before + 1);
  assert.ok(!site.asked.some((url) => url.startsWith("/refused")));

  await inMain(({ webContents }, id) => webContents.fromId(id)!.close(), page.id);
  await waitFor("both to close", async () => (await control.windows()).length === before - 1);
});

test("a window that the app's page opens has no bridge object", async () => {
  assert.equal(await inPage(`window.pane = open("about:blank"); typeof pane.example`), "undefined");
  await inPage("pane.close()");
});

test("a crash is reported, and a reload brings back the page with its bridge", async () => {
  // The fragment is set before the crash so that the test can tell whether the reload returns to
  // the current address and not to the one first loaded.
  await inPage(`location.hash = "/route"`);
  const reason = await inMain(async ({ webContents }, id) => {
    const contents = webContents.fromId(id)!;
    contents.forcefullyCrashRenderer();
    // The crash is only requested above; listening in the same turn means that its event can't be
    // missed.
    const reason = await new Promise((resolve) => {
      contents.once("render-process-gone", (_event, details) => resolve(details.reason));
    });
    contents.reload();
    await new Promise<void>((resolve) => contents.once("did-finish-load", () => resolve()));
    return reason;
  }, pageId);
  assert.equal(reason, "crashed");
  assert.match(String(await inPage("greeting.textContent")), /^Hello/, output());
  assert.equal(await inPage("location.hash"), "#/route");
});

test("the page's console, its confirm and the theme reach their other side", async () => {
  // Must come before the page calls confirm(), so that the dialog waits for the test's answer.
  await control.holdDialogs();
  // Kept as a promise: the console message follows only after confirm() returns, and that needs
  // the answer given below. Awaiting it here would wait forever.
  const logged = inMain(({ webContents, nativeTheme }, id) => {
    const contents = webContents.fromId(id)!;
    nativeTheme.themeSource = "dark";
    void contents.executeJavaScript(`console.warn("[app]", confirm("Sure?"))`);
    return new Promise((resolve) => {
      contents.once("console-message", ({ level, message }) => resolve([level, message]));
    });
  }, pageId);
  await control.answer((await control.nextShown("message-box")).id, { button: "OK" });
  assert.deepEqual(await logged, ["warning", "[app] true"]);
  await waitFor("the theme", () => inPage(`matchMedia("(prefers-color-scheme: dark)").matches`));
});
