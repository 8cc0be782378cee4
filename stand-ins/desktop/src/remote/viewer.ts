// The app's side of the viewer: it keeps open viewers up to date and hands their input to the pages.
import { once } from "node:events";
import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { setTimeout as pause } from "node:timers/promises";
import { type WebSocket, WebSocketServer } from "ws";
import { ignoreGone } from "../chromium/connection.ts";
import { dropFiles, sendKey, sendMouse } from "../contents/input.ts";
import type { Page } from "../contents/page.ts";
import { patient } from "../patience.ts";
import type { Runtime } from "../runtime.ts";
import type { FromViewer, ToViewer, ViewerScreen, ViewerState } from "./messages.ts";
import { createPictures } from "./pictures.ts";
import { createViewerFiles } from "./viewer-files.ts";
import { createViewerLink, type ViewerLink } from "./viewer-link.ts";

export type Viewer = ReturnType<typeof createViewer>;

const MAX_DENSITY = 2;
/** The longest that a page's input waits for a click or a paste before it. */
const INPUT_LIMIT_MS = 10_000;

export function createViewer(runtime: Runtime) {
  const { app, windows, pages, shown, news } = runtime;
  const sockets = new WebSocketServer({ noServer: true });
  const links = new Set<ViewerLink>();
  const pictures = createPictures((pageId) => {
    for (const link of links) link.offerPicture(pageId);
  });
  const followed = new WeakSet<Page>();
  /** By page, so that one that hangs doesn't hold up the input for the others. */
  const inputTurns = new WeakMap<Page, Promise<unknown>>();
  /** The screen of the viewer that was used last; other viewers scale the window to fit. */
  let screen: ViewerScreen | undefined;
  // Starts at the newest entry, so a viewer module loaded late doesn't announce what happened
  // before it.
  let lastToldId = shown.list().at(-1)?.id ?? 0;

  function broadcast(message: ToViewer) {
    for (const link of links) link.send(message);
  }

  // Compares by identity. Nearly all input passes its link's screen through here, so the work
  // below is done only when a viewer sends a new screen or another viewer takes over.
  function adoptScreen(wanted: ViewerScreen | undefined) {
    if (!wanted || wanted === screen) return;
    screen = wanted;
    runtime.displays.follow({ ...wanted, density: Math.min(wanted.density, MAX_DENSITY) });
    runtime.theme.setSystemDark(wanted.isDark);
    for (const page of pages.all()) page.signals.emit("resized");
    update();
  }

  function fitFrontWindow({ width, height }: ViewerScreen) {
    const entry = windows.focused();
    if (!entry) return;
    const { window } = entry;
    const [minWidth = 0, minHeight = 0] = window.getMinimumSize();
    const fillsScreen = window.isMaximized() || window.isFullScreen();
    // A window never shrinks below its minimum: a screen of 700 by 500 and a minimum of 800 by 400
    // give 800 by 500.
    const wanted = fillsScreen
      ? { width, height }
      : { width: Math.max(width, minWidth), height: Math.max(height, minHeight) };
    // `update` runs often, so a window that already fits must be left alone.
    if (entry.page.size.width === wanted.width && entry.page.size.height === wanted.height) return;
    if (fillsScreen) entry.layOut();
    else window.setBounds(wanted);
  }

  function followPointer(page: Page) {
    // `update` passes the same layers again and again; without this check a page would gain a
    // listener each time and its reports would be sent repeatedly.
    if (followed.has(page)) return;
    followed.add(page);
    page.signals.on("report", (report) => {
      if (report.kind === "pointer") broadcast({ ...report, pageId: page.id });
    });
  }

  const stateOf = (): ViewerState => ({
    appName: app.getName(),
    home: app.getPath("home"),
    isDark: runtime.theme.nativeTheme.shouldUseDarkColors,
    windows: windows.states().filter(({ visible }) => visible),
    menu: runtime.menus.entries(),
    open: shown.list().filter(({ open }) => open),
  });

  // Safe to call at any time for a mere redraw: links drop a state equal to their last one and
  // pictures already sent. Entries are marked as told before the check for viewers, so those from
  // a time without viewers aren't replayed later.
  function update() {
    const happened = shown.list().filter(({ id }) => id > lastToldId);
    lastToldId = happened.at(-1)?.id ?? lastToldId;
    if (links.size === 0) return pictures.show([]);
    if (screen) fitFrontWindow(screen);
    const front = windows.focused();
    // Until some viewer has told its screen there is no size to draw for, so nothing is streamed.
    const layers = front && screen ? windows.layersOf(front).map(({ page }) => page) : [];
    layers.forEach(followPointer);
    pictures.show(layers);
    broadcast({ kind: "state", state: stateOf() });
    // Entries still open are already part of the state.
    for (const entry of happened) if (!entry.open) broadcast({ kind: "happened", entry });
    // A page that doesn't change draws no new picture, so a viewer that has just joined needs the
    // latest one offered.
    for (const link of links) for (const { id } of layers) link.offerPicture(id);
  }

  async function receive(link: ViewerLink, message: FromViewer) {
    // Returns before `adoptScreen`, since drawing a picture isn't use: otherwise two open viewers
    // would keep taking the window's size from each other.
    if (message.kind === "drawn") return link.drawn(message.pageId);
    if (message.kind === "screen") link.screen = message.screen;
    adoptScreen(link.screen);
    // Keys, text and pastes name no page and go where the focused window has its keyboard.
    const page = "pageId" in message ? pages.byId(message.pageId) : windows.focused()?.keyboardPage;
    if (!page) return;
    // Skips the turns below, as a hanging page might not finish the input before it.
    if (message.kind === "revive") return revive(page);
    const isPress = message.kind === "mouse" && message.input.type === "mouseDown";
    if (isPress) windows.focusPage(page);

    // Input waits for the page's last press or paste, but only those two set a new turn. Keys
    // after a click all wait on the same promise, whose callbacks run in the order they were
    // added.
    const turn = inputTurns.get(page) ?? Promise.resolve();
    const done = turn.then(() => hand(page, message)).catch(ignoreGone);
    // Keys would overtake a paste, which takes two steps, and a click into a frame of another site.
    if (isPress || message.kind === "paste") {
      inputTurns.set(
        page,
        Promise.race([done, pause(patient(INPUT_LIMIT_MS), null, { ref: false })]),
      );
    }
  }

  async function hand(page: Page, message: FromViewer) {
    // The page may have gone while the input waited for its turn.
    if (page.isDestroyed) return;
    switch (message.kind) {
      case "mouse":
        return sendMouse(page, message.input);
      case "key":
        return sendKey(page, message.input);
      case "text":
        return page.contents.insertText(message.text);
      case "paste":
        // The app's clipboard must hold the viewer's text before the page is told to paste from
        // it.
        runtime.clipboard.follow(message.text);
        return page.contents.paste();
      case "drop":
        return dropFiles(page, message.point, message.paths);
    }
  }

  function accept(socket: WebSocket) {
    const link = createViewerLink(socket, pictures.latest);
    links.add(link);
    socket.on("message", (data) => receive(link, JSON.parse(String(data))).catch(ignoreGone));
    socket.on("error", () => socket.terminate());
    socket.on("close", () => {
      links.delete(link);
      // Falls back to the viewer that connected last among those left. With none left, the old
      // screen stays, and `update` stops the streams.
      adoptScreen([...links].at(-1)?.screen);
      update();
    });
    update();
  }

  news.on("changed", update);
  news.on("copied", (text) => broadcast({ kind: "copied", text }));
  return {
    isOpen: () => links.size > 0,
    serve: createViewerFiles(runtime.settings.home),
    connect: (request: IncomingMessage, socket: Duplex, head: Buffer) =>
      sockets.handleUpgrade(request, socket, head, accept),
  };
}

/** Loads a crashed or hanging page again. A page that loops would never get to its reload. */
async function revive(page: Page) {
  if (page.trouble === "hanging") {
    page.contents.forcefullyCrashRenderer();
    // Nothing may be awaited between the crash and this line, or the signal could pass unheard and
    // the reload would never come.
    await once(page.signals, "crashed");
  }
  // The app may have begun a reload of its own when it heard of the crash.
  if (!page.isDestroyed && !page.contents.isLoading()) page.contents.reload();
}
