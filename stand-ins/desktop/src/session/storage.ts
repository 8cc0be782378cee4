// Clearing a partition. The headless shell clears storage only origin by origin, so the origins
// that the partition's pages have shown are remembered, for a stored partition in a file.
import { appendFileSync, existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { Send } from "../chromium/connection.ts";
import type { ContentsFeature } from "../contents/page.ts";
import type { Context } from "../context.ts";
import { originOf } from "./permissions.ts";
import type { Partition, SessionFeature } from "./sessions.ts";

export function createStorage({ shown }: Pick<Context, "shown">) {
  const origins = new WeakMap<Partition, Set<string>>();
  const fileOf = ({ folder }: Partition) => folder && join(folder, "Origins");

  const sessionFeature: SessionFeature = (partition) => {
    const file = fileOf(partition);
    const earlier = file && existsSync(file) ? readFileSync(file, "utf8").split("\n") : [];
    const own = new Set(earlier.filter(Boolean));
    origins.set(partition, own);
    return {
      clearStorageData: (options = {}) =>
        inScratchPage(partition, async (send) => {
          const storageTypes = options.storages?.map(storageTypeOf).join() ?? "all";
          for (const origin of options.origin ? [options.origin] : own) {
            await send("Storage.clearDataForOrigin", { origin, storageTypes });
          }
          const clearsCookies = options.storages?.includes("cookies") ?? true;
          if (clearsCookies && !options.origin) await send("Network.clearBrowserCookies");
        }),
      clearCache: () => inScratchPage(partition, (send) => send("Network.clearBrowserCache")),
      // The protocol has no command for these two.
      clearAuthCache: async () => shown.noteCall("session.clearAuthCache", partition.name),
      flushStorageData: () => shown.noteCall("session.flushStorageData", partition.name),
    };
  };

  const contentsFeature: ContentsFeature = (page) => {
    page.frames.on("Page.frameNavigated", ({ frame }) => {
      const [origin, own] = [originOf(frame.url), origins.get(page.partition)!];
      if (!origin || own.has(origin)) return;
      own.add(origin);
      const file = fileOf(page.partition);
      if (file && existsSync(page.partition.folder!)) appendFileSync(file, `${origin}\n`);
    });
    return {};
  };

  return { sessionFeature, contentsFeature };
}

const STORAGE_TYPES: Record<string, string> = {
  filesystem: "file_systems",
  indexdb: "indexeddb",
  localstorage: "local_storage",
  shadercache: "shader_cache",
  serviceworkers: "service_workers",
  cachestorage: "cache_storage",
};
const storageTypeOf = (name: string) => STORAGE_TYPES[name] ?? name;

/** These commands act on the partition of the page that they are sent to. */
async function inScratchPage(partition: Partition, work: (send: Send) => Promise<unknown>) {
  // Else a Chromium would start for nothing, which the real runtime doesn't need even to clear a full one.
  if (!partition.isUsed()) return;
  const { browser, browserContextId } = await partition.open();
  const { id, session } = await browser.createTarget(browserContextId);
  try {
    await session.send("Runtime.runIfWaitingForDebugger");
    await work(session.send);
  } finally {
    await browser.send("Target.closeTarget", { targetId: id });
  }
}
