// Downloads. Chromium saves each under a random name in a folder of ours, and the file is moved to
// the app's path at its end.
import { copyFile, rename, rm } from "node:fs/promises";
import { join } from "node:path";
import type { Protocol } from "devtools-protocol";
import type { Dialog, DownloadItem } from "electron";
import { raise } from "../api/events.ts";
import { apiEmitter } from "../api/objects.ts";
import type { Browser } from "../chromium/browser.ts";
import { ignoreGone } from "../chromium/connection.ts";
import type { ContentsFeature, Page } from "../contents/page.ts";
import type { Context } from "../context.ts";
import type { SessionFeature } from "./sessions.ts";

type Needs = Pick<Context, "app"> & {
  dialog: Dialog;
  pageOfFrame(frameId: string): Page | undefined;
};

type Progress = Protocol.Browser.DownloadProgressEvent;

/**
 * The contents feature notes the addresses that lead to a document, and the session feature
 * listens to the browser. `begin` joins the two by the frame that started the download.
 */
export function createDownloads({ app, dialog, pageOfFrame }: Needs) {
  // Partitions can share a browser. Listening twice would give the app two items for one download.
  const followed = new WeakSet<Browser>();
  /** For each page, the addresses of its latest document request, redirects included. */
  const chains = new WeakMap<Page, string[]>();
  const folder = () => join(app.getPath("sessionData"), "Partial Downloads");

  /** Returns the function that takes the download's progress, of which the first tells its size. */
  function begin(browser: Browser, begun: Protocol.Browser.DownloadWillBeginEvent) {
    const { guid, url, suggestedFilename: name } = begun;
    const page = pageOfFrame(begun.frameId);
    const known = (page && chains.get(page)) ?? [];
    // The noted chain counts only if it ends at this download's address. The fragment is cut off
    // first, because Chromium reports request addresses without it: ".../f.zip#x" is compared as
    // ".../f.zip".
    const chain = known.at(-1) === url.split("#", 1)[0] ? known : [url];
    let now = { totalBytes: 0, receivedBytes: 0 };
    let savePath = "";
    let isCancelled = false;
    let isCutOff = false;
    // Shared by all progress events of the download, which wait for the same announcement.
    let announced: Promise<void> | undefined;

    // Normally this just asks Chromium to stop, and the "canceled" progress that follows raises
    // "done". A download already cut off gets no further progress, so "done" is raised here.
    async function cancel() {
      isCancelled = true;
      if (isCutOff) return void raise(item, "done", {}, "cancelled");
      const { browserContextId } = (await page?.partition.open()) ?? {};
      await browser.send("Browser.cancelDownload", { guid, browserContextId }).catch(ignoreGone);
    }
    // The getters read the variables above, so an item kept by the app shows the current state.
    const item = apiEmitter<DownloadItem>("DownloadItem", {
      getFilename: () => name,
      getURL: () => url,
      getURLChain: () => [...chain],
      getTotalBytes: () => now.totalBytes,
      getReceivedBytes: () => now.receivedBytes,
      getSavePath: () => savePath,
      setSavePath: (path) => void (savePath = path),
      cancel: () => void cancel(),
    });

    async function announce() {
      page?.signals.emit("download", chain[0]!);
      // The load that became this download fails first, as in the real runtime.
      await new Promise(setImmediate);
      // Without a page there is no session to ask. If the event tells that the app refused the
      // download, it is cancelled as well.
      if (!page || raise(page.partition.session, "will-download", {}, item, page.contents)) {
        return cancel();
      }
      // The user is asked only when no listener of "will-download" has set a path or cancelled.
      if (savePath || isCancelled) return;
      const defaultPath = join(app.getPath("downloads"), name);
      // A dismissed dialog gives no path, which counts as a cancellation.
      savePath = (await dialog.showSaveDialog({ defaultPath })).filePath;
      if (!savePath) await cancel();
    }

    return async (progress: Progress) => {
      // Stored before the wait, so the item's sizes keep up even while the dialog is open.
      now = progress;
      // The first event starts the announcement and later ones join it. No "updated" or "done" can
      // thus come before "will-download" and the choice of a path.
      await (announced ??= announce());
      if (progress.state !== "canceled" && !isCancelled) raise(item, "updated", {}, "progressing");
      if (progress.state === "inProgress") return;
      // Chromium names the file after the guid, as "allowAndName" asks.
      const partial = join(folder(), guid);
      const isSaved =
        progress.state === "completed" && !isCancelled && (await moved(partial, savePath));
      // After a copy the partial file is still there; after a rename it is gone, which `force`
      // tolerates.
      await rm(partial, { force: true });
      if (progress.state === "canceled" && !isCancelled) {
        // It isn't done, since the app could have it resumed.
        isCutOff = true;
        return void raise(item, "updated", {}, "interrupted");
      }
      // Reached after completion or the app's own cancellation. "interrupted" here means that the
      // finished file couldn't be moved to its path.
      raise(item, "done", {}, isSaved ? "completed" : isCancelled ? "cancelled" : "interrupted");
    };
  }

  function follow(browser: Browser) {
    const running = new Map<string, ReturnType<typeof begin>>();
    followed.add(browser);
    browser.events.on("Browser.downloadWillBegin", (begun) => {
      // Chromium announces a download again when it tries to resume it.
      if (!running.has(begun.guid)) running.set(begun.guid, begin(browser, begun));
    });
    browser.events.on("Browser.downloadProgress", (progress) => {
      void running.get(progress.guid)?.(progress);
      // Removed although the handler may still be at work, since that keeps its own state. If the
      // guid is announced again later, it begins as a new item.
      if (progress.state !== "inProgress") running.delete(progress.guid);
    });
  }

  const sessionFeature: SessionFeature = (partition) => {
    // The behavior holds for one browser context, so it is set whenever a partition opens, even in
    // a browser already followed. Without `eventsEnabled` the listeners above would hear nothing.
    partition.whenOpened(({ browser, browserContextId }) => {
      if (!followed.has(browser)) follow(browser);
      const behavior = {
        behavior: "allowAndName",
        downloadPath: folder(),
        eventsEnabled: true,
      } as const;
      return browser.send("Browser.setDownloadBehavior", { ...behavior, browserContextId });
    });
    return {};
  };

  const contentsFeature: ContentsFeature = (page) => {
    page.events.on("Network.requestWillBeSent", ({ type, request, redirectResponse }) => {
      if (type !== "Document") return;
      // A redirect lengthens the chain and a fresh request starts another: A redirected to B gives
      // [A], then [A, B], and a later visit to C gives [C].
      chains.set(page, [...((redirectResponse && chains.get(page)) || []), request.url]);
    });
    return {};
  };

  return { sessionFeature, contentsFeature };
}

/** A rename fails between two disks. */
const moved = (from: string, to: string) =>
  rename(from, to)
    .catch(() => copyFile(from, to))
    .then(
      () => true,
      () => false,
    );
