// The viewer in a real browser, used by keys and clicks.
import assert from "node:assert/strict";
import { once } from "node:events";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { get } from "node:http";
import { join } from "node:path";
import { after, test } from "node:test";
import type { BrowserContextOptions, Page } from "playwright-core";
import { WebSocket } from "ws";
import { waitFor } from "../launch/control-client.ts";
import { runApp } from "../testing/run-app.ts";
import { startSite } from "../testing/site.ts";
import { launchViewerBrowser } from "../testing/viewer-browser.ts";

/**
 * All tests share this one app and browser and run in order, so zoom, scroll position and extra
 * windows must be put back by the test that changes them.
 */
const { report, control, inPage, inMain, pageId, viewId, stop } = await runApp({ headless: false });
const browser = await launchViewerBrowser();
after(() => Promise.all([browser.close(), stop()]));

/**
 * Pages begin this far down in the viewer, so it is added to a page's y to get the viewer's.
 */
const BAR_HEIGHT = 34;
const holds = (code: string, id = pageId) => waitFor(code, () => control.evaluate(id, code));

async function openViewer(options: BrowserContextOptions = {}) {
  const { viewport = { width: 1000, height: 700 } } = options;
  const permissions = ["clipboard-read", "clipboard-write"];
  const viewer = await browser.newPage({ permissions, ...options, viewport });
  await viewer.goto(report.viewer);
  // A canvas counts its width in device pixels: a viewport of 1000 at density 2 needs a canvas of
  // 2000. Once it is there, the window has taken this viewer's size and its picture has arrived.
  await showsWindow(viewer, viewport!.width * (options.deviceScaleFactor ?? 1));
  // With `await using`, the viewer closes at the end of a test even if that fails, so its screen
  // no longer counts for the next one.
  return Object.assign(viewer, { [Symbol.asyncDispose]: () => viewer.close() });
}

const showsWindow = (viewer: Page, width: number) =>
  viewer.locator(`canvas[width="${width}"]`).waitFor();

/** The middle of an element of the app's page, in the viewer. */
async function placeOf(id: string, zoom = 1): Promise<[number, number]> {
  const box = (await inPage(`${id}.getBoundingClientRect().toJSON()`)) as Record<string, number>;
  // The box is in the page's CSS pixels, which zoom enlarges, while the bar keeps its height. At
  // zoom 1.25 a middle at (100, 40) lies at (125, 84) in the viewer.
  return [(box.x! + box.width! / 2) * zoom, (box.y! + box.height! / 2) * zoom + BAR_HEIGHT];
}

test("without the token, from another origin or under another name, the viewer gives nothing", async () => {
  const { origin } = new URL(report.viewer);
  const statusOf = async (url: string, headers = {}) =>
    (await once(get(url, { headers, agent: false }), "response"))[0].resume().statusCode;
  // This shows that the helper and the address work, so the refusals below come from what each
  // case changes.
  assert.equal(await statusOf(report.viewer), 200);
  for (const [url, headers] of [
    [`${origin}/`, {}],
    [`${origin}/guess/control`, {}],
    [report.viewer, { origin: "http://elsewhere.example" }],
    [report.viewer, { host: "rebound.example" }],
  ] as const) {
    assert.equal(await statusOf(url, headers), 403);
    // Upgrades take another path through the server than requests do, so each case is tried on the
    // socket too. "/guess/control" becomes "/guess/socket"; the viewer's address just gets
    // "socket" added.
    const socket = new WebSocket(`${url.replace(/control$/, "")}socket`, { headers });
    await assert.rejects(once(socket, "open"), /403/);
  }
});

test("typing, selecting, copying and pasting work in a window and in its view", async () => {
  await using viewer = await openViewer();
  await viewer.mouse.click(...(await placeOf("note")));
  // Playwright has no keys for "ü" and "ß" and inserts them as text, so this word mixes both ways
  // of typing. The "x" is there for Backspace to remove.
  await viewer.keyboard.type("Grüße!x");
  await viewer.keyboard.press("Backspace");
  await holds(`note.value === "Grüße!"`);
  await viewer.keyboard.press("Control+a");
  await viewer.keyboard.press("Control+c");
  await waitFor(
    "the copy",
    async () => (await viewer.evaluate("navigator.clipboard.readText()")) === "Grüße!",
  );

  await viewer.evaluate(`navigator.clipboard.writeText("from outside")`);
  const field = (await control.evaluate(viewId, "field.offsetTop")) as number;
  // `placeOf` measures in the window's own page, so a point in the view is built by hand from the
  // view's left edge at 520 and the field's offset inside the view.
  await viewer.mouse.click(520 + 40, BAR_HEIGHT + 24 + field + 8);
  await viewer.keyboard.press("Control+v");
  await viewer.keyboard.type(".");
  await holds(`field.value === "from outside."`, viewId);
  // The paste and the full stop must have reached the view alone.
  assert.equal(await inPage("note.value"), "Grüße!");
});

test("on a dense screen and in a zoomed page, pictures are sharp and the mouse hits its mark", async () => {
  await inMain(({ webContents }, id) => webContents.fromId(id)!.setZoomFactor(1.25), pageId);
  await using viewer = await openViewer({ deviceScaleFactor: 2 });
  // A window 1000 wide at zoom 1.25 leaves the page 1000 / 1.25 = 800 CSS pixels.
  await holds("innerWidth === 800");
  await viewer.mouse.move(...(await placeOf("link", 1.25)));
  // The tooltip and cursor come from the app's page and reach the canvas by a "pointer" message.
  await viewer.locator(`canvas[title="Leads nowhere"][style*="cursor: pointer"]`).waitFor();

  await viewer.mouse.click(...(await placeOf("drink", 1.25)));
  await holds(`drink.matches(":open")`);
  await viewer.mouse.click(...(await placeOf("drink.options[1]", 1.25)));
  await holds(`drink.value === "Coffee"`);

  await viewer.mouse.wheel(0, 250);
  await holds("scrollY > 0");
  // Later tests use the same page and expect it unscrolled and at zoom 1.
  await inPage("scrollTo(0, 0)");
  await inMain(({ webContents }, id) => webContents.fromId(id)!.setZoomFactor(1), pageId);
});

test("the menu, a message box, a second window and a notification work by keys and clicks", async () => {
  await using viewer = await openViewer();
  for (const key of ["F10", "ArrowDown", "ArrowDown", "Enter"]) await viewer.keyboard.press(key);
  await viewer.getByRole("button", { name: "Yes, please" }).click();
  await holds(`news.textContent === "Yes, please"`);

  await viewer.getByRole("alertdialog").waitFor({ state: "detached" });
  await viewer.keyboard.press("Control+Shift+N");
  await viewer.getByRole("button", { name: "Close Example (2)" }).click();
  await waitFor("one window", async () => (await control.windows()).length === 1);

  // This promise settles only after the click below, so awaiting it here would block the test. The
  // markup in the title must show up as plain text.
  const clicked = inMain(({ Notification }) => {
    const notification = new Notification({ title: "Tea <b>is</b> ready" });
    notification.show();
    return new Promise((resolve) => notification.on("click", () => resolve(true)));
  });
  await viewer.getByText("Tea <b>is</b> ready").click();
  assert.equal(await clicked, true);
});

test("a picker browses the app's folders, and a dropped file reaches the page with a path", async () => {
  await using viewer = await openViewer();
  await mkdir(join(report.home, "Letters"));
  await writeFile(join(report.home, "Letters", "old.txt"), "");
  // Left pending on purpose: the dialog answers only when the viewer has picked a file.
  const saved = inMain(({ dialog }) => dialog.showSaveDialog({ defaultPath: "old.txt" }));
  await viewer.getByRole("button", { name: "Letters" }).dblclick();
  await viewer.getByRole("button", { name: "old.txt" }).waitFor();
  // "old.txt" exists, so the first click only brings the warning and the second one confirms.
  await viewer.getByRole("button", { name: "Save" }).click();
  await viewer.getByText("again to replace it").waitFor();
  await viewer.getByRole("button", { name: "Save" }).click();
  assert.equal((await saved).filePath, join(report.home, "Letters", "old.txt"));

  await viewer.evaluate(`{
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File(["Dear all"], "../letter.txt"));
    dispatchEvent(new DragEvent("drop", { dataTransfer, clientX: 100, clientY: 400 }));
  }`);
  await holds(`news.textContent.endsWith("letter.txt")`);
  const path = String(await inPage("news.textContent"));
  // The path must end in the drop's own folder and the bare file name, with nothing left of "../".
  // The dot before "letter" matches the separator of either kind of system.
  assert.match(path, /drop-\w+.letter\.txt$/);
  assert.equal(await readFile(path, "utf8"), "Dear all");
});

test("the app hears of clicks and keys in a frame of another site, and can refuse a key", async (t) => {
  const site = await startSite();
  t.after(site.stop);
  await using viewer = await openViewer();
  const other = site.address.replace("127.0.0.1", "localhost");
  await inMain(
    async ({ webContents, WebContentsView }, id, address) => {
      const contents = webContents.fromId(id)!;
      await contents.loadURL(address);
      // The set is kept on `globalThis` because these functions run in the app's main process:
      // later calls can't reach variables of this one, and values from the test must come in as
      // arguments.
      const heard = new Set<string>();
      Object.assign(globalThis, { heard });
      contents.on("will-frame-navigate", ({ isMainFrame }) => heard.add(`top ${isMainFrame}`));
      contents.on("context-menu", (_event, { x, selectionText }) =>
        heard.add(`menu ${x} ${selectionText}`),
      );
      // Refusing "x" turns the "texa" typed below into "tea".
      contents.on("before-input-event", (event, { key }) => key === "x" && event.preventDefault());
      contents.setWindowOpenHandler(({ disposition }) => ({
        action: "allow",
        createWindow(options) {
          // Notes how the link was opened and whether the options already bring a `webContents`.
          // The two clicks below expect different answers: none for the background tab, one for
          // the foreground tab.
          heard.add(`${disposition} ${"webContents" in options}`);
          return new WebContentsView(options).webContents;
        },
      }));
    },
    viewId,
    site.address,
  );
  const hears = (line: string) =>
    waitFor(line, () => inMain((_, line) => Reflect.get(globalThis, "heard").has(line), line));
  // The returned promise holds the test until the frame has loaded, so the clicks below find it in
  // place.
  await control.evaluate(
    viewId,
    `document.body.innerHTML = '<a href="/a" target="_blank">A link</a><br><iframe src="${other}/field"></iframe>';
    new Promise((resolve) => (document.querySelector("iframe").onload = () => resolve()))`,
  );
  await hears("top false");
  // The view's picture follows to the new page, which is white where the old one was green.
  await waitFor("the new picture", () =>
    viewer.evaluate(`{
    const pixel = new OffscreenCanvas(1, 1).getContext("2d");
    pixel.drawImage(document.querySelectorAll("canvas")[1], 0, 0);
    pixel.getImageData(0, 0, 1, 1).data[0] === 255;
  }`),
  );

  await viewer.mouse.click(540, BAR_HEIGHT + 40, { button: "middle" });
  await hears("background-tab false");
  await viewer.mouse.click(540, BAR_HEIGHT + 40);
  await hears("foreground-tab true");

  await viewer.mouse.click(560, BAR_HEIGHT + 70);
  // A click takes longer to reach another site's frame than a key, which goes to the page until then.
  await waitFor("the frame's focus", () =>
    inMain(({ webContents }, id) => {
      // The first frame in the subtree is the main frame itself; the second is the one from the
      // other site.
      const [, frame] = webContents.fromId(id)!.mainFrame.framesInSubtree;
      return frame!.executeJavaScript("document.hasFocus()");
    }, viewId),
  );
  await viewer.keyboard.type("texa");
  await viewer.keyboard.press("Control+a");
  await viewer.mouse.click(546, BAR_HEIGHT + 70, { button: "right" });
  // The click at 546 is 26 from the view's left edge at 520, and the selection is "texa" without
  // its refused "x".
  await hears("menu 26 tea");
});

test("with two viewers the window follows the one used last, and both show it", async () => {
  await using first = await openViewer();
  await using second = await openViewer({ viewport: { width: 700, height: 500 } });
  // The second viewer came last, so its width of 700 holds for the window, and the first viewer
  // shows that too. A click in the first brings back 1000; closing it leaves the second's 700.
  await showsWindow(first, 700);
  await first.mouse.click(300, 400);
  await showsWindow(second, 1000);
  await first.close();
  await holds("innerWidth === 700");
});

test("a page that loops for ever is reported, and can be loaded again from the viewer", async () => {
  await using viewer = await openViewer();
  // The timer lets this call return before the loop blocks the page; otherwise the test itself
  // would wait for ever.
  await inPage("setTimeout(() => { for (;;); }), 0");
  await viewer.getByText("This page isn't responding.").waitFor();
  await viewer.getByRole("button", { name: "Reload" }).click();
  await viewer.locator("#cover").waitFor({ state: "hidden" });
  // A new size shows that the reloaded page is laid out and sends pictures again, not just that
  // the cover has gone.
  await viewer.setViewportSize({ width: 900, height: 600 });
  await showsWindow(viewer, 900);
  await holds(`greeting.textContent.startsWith("Hello")`);
});
