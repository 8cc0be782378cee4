// Follows a page's loads from commit to finish or failure, and settles the promise of `loadURL`.
import { raise } from "../api/events.ts";
import { ProtocolError } from "../chromium/connection.ts";
import { netErrorOf } from "../chromium/net-errors.ts";
import { patient } from "../patience.ts";
import type { FrameTree } from "./frames.ts";
import type { Page } from "./page.ts";

type Load = PromiseWithResolvers<void> & { url: string; loaderId?: string };
type DocumentRequest = { url: string; frameId: string; status: number; statusText: string };

const DOWNLOAD_START_LIMIT_MS = 5000;

export function followLoads(page: Page, tree: FrameTree) {
  const { contents, events } = page;
  const requests = new Map<string, DocumentRequest>();
  const state = { isLoading: false, isWaitingForResponse: false };
  let pending: Load | undefined;
  /** The load that made the current document; nothing for the first blank page and error pages. */
  let current: string | undefined;
  let finished: string | undefined;

  const isMain = (frameId: string) => frameId === page.target?.id && !page.isDestroyed;

  function settle(load: Load | undefined, errorText?: string) {
    if (!load || load !== pending) return;
    pending = undefined;
    page.isLoadPending = false;
    if (!errorText) return load.resolve();
    const { code, errno } = netErrorOf(errorText);
    const error = new Error(`${code} (${errno}) loading '${load.url}'`);
    load.reject(Object.assign(error, { code, errno, url: load.url }));
  }

  function setLoading(isLoading: boolean) {
    state.isWaitingForResponse = isLoading;
    if (state.isLoading === isLoading) return;
    state.isLoading = isLoading;
    raise(contents, isLoading ? "did-start-loading" : "did-stop-loading");
  }

  page.onSetUp(({ send }, isMainSession) =>
    isMainSession
      ? [
          send("Page.setLifecycleEventsEnabled", { enabled: true }),
          // Only for the status and the failure of documents: keep no bodies.
          send("Network.enable", { maxTotalBufferSize: 1, maxPostDataSize: 1 }),
        ]
      : [],
  );

  events.on("Network.requestWillBeSent", ({ requestId, type, frameId = "", request }) => {
    const url = page.schemes.toApp(request.url) + (request.urlFragment ?? "");
    if (type === "Document") requests.set(requestId, { url, frameId, status: -1, statusText: "" });
  });
  events.on("Network.responseReceived", ({ requestId, response: { status, statusText } }) => {
    Object.assign(requests.get(requestId) ?? {}, { status, statusText });
  });
  events.on("Network.loadingFailed", ({ requestId, errorText }) => {
    const request = requests.get(requestId);
    requests.delete(requestId);
    if (!request || requestId === current || page.isDestroyed) return;
    const { code, errno } = netErrorOf(errorText);
    const args = [errno, code, request.url, isMain(request.frameId)];
    raise(contents, "did-fail-provisional-load", {}, ...args);
    if (code !== "ERR_ABORTED") raise(contents, "did-fail-load", {}, ...args);
  });

  page.frames.on("Page.frameNavigated", ({ frame }) => {
    const url = page.schemes.toApp(frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? ""));
    const { status = -1, statusText = "" } = requests.get(frame.loaderId) ?? {};
    requests.delete(frame.loaderId);
    const isMainFrame = isMain(frame.id);
    // The blank page that a new target begins with is no navigation of the app's. An error page
    // is one, though it may commit after its load has ended.
    const isBlankStart = page.url === "" && !state.isLoading && !frame.unreachableUrl;
    if (page.isDestroyed || (isMainFrame && isBlankStart)) return;
    tree.setUrl(frame.id, url);
    if (isMainFrame) {
      state.isWaitingForResponse = false;
      current = frame.unreachableUrl ? undefined : frame.loaderId;
      if (pending?.loaderId && pending.loaderId !== frame.loaderId) settle(pending, "ERR_ABORTED");
      page.signals.emit("committed");
    }
    if (frame.unreachableUrl) return;
    raise(contents, "did-frame-navigate", {}, url, status, statusText, isMainFrame);
    if (isMainFrame) raise(contents, "did-navigate", {}, url, status, statusText);
  });

  events.on("Page.lifecycleEvent", ({ frameId, loaderId, name }) => {
    if (!isMain(frameId) || loaderId !== current) return;
    if (name === "DOMContentLoaded") raise(contents, "dom-ready");
    // A page without content never reports a first paint.
    if (name === "firstPaint" || name === "load") page.signals.emit("painted");
    if (name !== "load") return;
    finished = loaderId;
    if (pending?.loaderId === loaderId) settle(pending);
    raise(contents, "did-finish-load");
  });
  events.on("Page.frameStartedLoading", ({ frameId }) => {
    if (isMain(frameId) && page.url !== "") setLoading(true);
  });
  events.on("Page.frameStoppedLoading", ({ frameId }) => {
    if (!isMain(frameId)) return;
    if (pending?.loaderId && pending.loaderId === current) settle(pending, "ERR_ABORTED");
    if (!pending) setLoading(false);
  });
  page.signals.on("crashed", () => {
    settle(pending, "ERR_FAILED");
    setLoading(false);
  });
  page.signals.on("download", (url) => {
    const isOwn = pending && URL.parse(pending.url)?.href.split("#", 1)[0] === url.split("#", 1)[0];
    if (pending && isOwn) end(pending, "ERR_FAILED");
  });
  page.signals.on("closed", () => settle(pending, "ERR_FAILED"));

  async function navigate(load: Load) {
    await page.ready;
    if (load !== pending) return;
    const url = page.schemes.toChromium(load.url);
    const { errorText, isDownload, loaderId } = await page.send("Page.navigate", { url });
    load.loaderId = loaderId;
    // The download's own signal ends the load, so that it is announced right after, however busy
    // the machine is.
    if (isDownload)
      return void setTimeout(end, patient(DOWNLOAD_START_LIMIT_MS), load, "ERR_FAILED").unref();
    // Without a loader, only the fragment has changed.
    if (errorText || !loaderId || loaderId === finished) end(load, errorText);
  }

  function end(load: Load, errorText?: string) {
    // By now the page may be loading something else.
    if (load !== pending) return;
    settle(load, errorText);
    if (!pending && !page.isDestroyed) setImmediate(() => pending || setLoading(false));
  }

  return {
    state,
    abort: () => pending && end(pending, "ERR_ABORTED"),
    load(url: string): Promise<void> {
      settle(pending, "ERR_ABORTED");
      const load: Load = { ...Promise.withResolvers<void>(), url };
      pending = load;
      page.isLoadPending = true;
      setLoading(true);
      navigate(load).catch((error) => {
        if (!(error instanceof ProtocolError)) throw error;
        end(load, /invalid URL/i.test(error.message) ? "ERR_INVALID_URL" : "ERR_FAILED");
      });
      // As in the real runtime, a failed load that nobody awaits is no unhandled rejection.
      load.promise.catch(() => {});
      return load.promise;
    },
  };
}
