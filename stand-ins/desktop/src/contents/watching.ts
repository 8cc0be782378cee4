// Puts the watcher into every frame, and turns its reports into the page's events.
import { raise } from "../api/events.ts";
import { ignoreGone } from "../chromium/connection.ts";
import type { Context } from "../context.ts";
import { inPageSource } from "./in-page.ts";
import type { ContentsFeature, Page } from "./page.ts";
import type { MenuRequest, PageReport } from "./reports.ts";

/**
 * The binding, the watcher script and `callWatcher` must all use this one name: the binding exists
 * only in worlds called so, and the watcher's functions are globals of that world.
 */
const WORLD = "stand-in watcher";
const BINDING = "reportToStandIn";

export function createWatching({ changed }: Context): ContentsFeature {
  // Both scripts are source text that calls itself at once. The watcher gets the binding as its
  // `post` argument. The announcer takes nothing and is added without a world name, since it has
  // to patch the `Clipboard` that the page itself uses.
  const watcher = `(${inPageSource("watcher", "watch")})(${BINDING})`;
  const announcer = `(${inPageSource("watcher", "announceClipboardWrites")})()`;

  return (page) => {
    let title = "";
    page.onSetUp(({ send }) => [
      send("Runtime.addBinding", { name: BINDING, executionContextName: WORLD }),
      send("Page.addScriptToEvaluateOnNewDocument", {
        source: watcher,
        worldName: WORLD,
        runImmediately: true,
      }),
      send("Page.addScriptToEvaluateOnNewDocument", { source: announcer, runImmediately: true }),
    ]);
    // The event fires for every binding of the page, so the name is checked before the payload is
    // parsed as a report.
    page.frames.on("Runtime.bindingCalled", ({ name, payload }) => {
      if (name !== BINDING || page.isDestroyed) return;
      page.signals.emit("report", JSON.parse(payload) as PageReport);
    });
    // A new document may have no title and then sends no report. Without this reset `getTitle`
    // would go on giving the title of the document before it.
    page.signals.on("committed", () => {
      title = "";
      // A window that is opened blank gets a second document, and no script is run for that one.
      if (page.url === "about:blank") void callWatcher(page, "watchDocument");
    });
    page.signals.on("report", (report) => {
      if (report.kind === "title") {
        title = report.title;
        raise(page.contents, "page-title-updated", {}, title, true);
        changed();
      }
      if (report.kind === "icons") raise(page.contents, "page-favicon-updated", {}, report.urls);
      if (report.kind === "context-menu") {
        raise(page.contents, "context-menu", {}, menuParamsOf(page, report.request));
      }
    });
    // Until a title is reported, the address stands in for it, without its http or https scheme
    // and without one closing slash. Other schemes stay visible.
    return { getTitle: () => title || page.url.replace(/^https?:\/\//, "").replace(/\/$/, "") };
  };
}

/** Calls a function of the watcher in the page's top frame. */
export async function callWatcher(page: Page, name: "fillClipboard" | "watchDocument", text = "") {
  const frameId = (await page.ready).id;
  const call = async () => {
    const world = await page.send("Page.createIsolatedWorld", { frameId, worldName: WORLD });
    // `JSON.stringify` turns the text into a literal, so quotes and line breaks in it can't end
    // the expression early. The user gesture is there for `fillClipboard`, whose
    // `execCommand("copy")` depends on one. `watchDocument` ignores the argument.
    await page.send("Runtime.evaluate", {
      expression: `${name}(${JSON.stringify(text)})`,
      contextId: world.executionContextId,
      userGesture: true,
    });
  };
  await call().catch(ignoreGone);
}

/**
 * Takes the point and the two undo flags out of the request, passes the rest on unchanged and
 * derives the edit flags: copying needs a selection, pasting an editable element, cutting and
 * deleting both.
 */
function menuParamsOf(page: Page, { point, canUndo, canRedo, ...request }: MenuRequest) {
  const { isEditable, selectionText } = request;
  const canCopy = selectionText !== "";
  const canCut = canCopy && isEditable;
  // The point is in CSS pixels, so the zoom is applied: x 101 at zoom 1.5 is 151.5 and becomes
  // 152. A click in a frame has no point, and the last known pointer position is used without
  // scaling.
  return {
    ...request,
    x: Math.round(point ? point.x * page.zoom : page.pointer.x),
    y: Math.round(point ? point.y * page.zoom : page.pointer.y),
    pageURL: page.url,
    hasImageContents: request.mediaType === "image",
    editFlags: {
      canUndo,
      canRedo,
      canCut,
      canCopy,
      canPaste: isEditable,
      canDelete: canCut,
      canSelectAll: true,
      canEditRichly: false,
    },
  } satisfies Partial<Electron.ContextMenuParams>;
}
