// Which process draws which frame. Only a trace tells, and one takes a moment, so it is made just for
// the pages that an app may have to end by force: those with scripts in a partition in memory.
import { isRunning } from "@ombrelay/foundation/process/is-running";
import type { Protocol } from "devtools-protocol";
import type { App, ProcessMetric } from "electron";
import type { Browser } from "../chromium/browser.ts";
import { ignoreGone } from "../chromium/connection.ts";
import type { Context } from "../context.ts";
import type { ContentsFeature, Page } from "./page.ts";

type TraceEvent = {
  name: string;
  args: { data: { frames: { frame: string; processId: number }[] } };
};

export function createProcesses({ shown }: Context) {
  const renderers = new Set<number>();
  const waiting = new Set<Page>();
  /** A Chromium makes one trace at a time. */
  let tracing: Promise<unknown> = Promise.resolve();

  async function findProcesses(page: Page) {
    waiting.delete(page);
    const { session, browser } = await page.ready;
    if (page.isDestroyed) return;
    const ended = Promise.withResolvers<unknown>();
    const collect = ({ value }: Protocol.Tracing.DataCollectedEvent) => {
      const start = (value as TraceEvent[]).find(({ name }) => name === "TracingStartedInBrowser");
      for (const { frame, processId } of start?.args.data.frames ?? []) {
        page.processIds.set(frame, processId);
      }
    };
    const end = () => ended.resolve(undefined);
    session.events.on("Tracing.dataCollected", collect).once("Tracing.tracingComplete", end);
    page.signals.once("closed", end);
    try {
      const includedCategories = ["disabled-by-default-devtools.timeline"];
      await session.send("Tracing.start", { traceConfig: { includedCategories } });
      await session.send("Tracing.end");
      await ended.promise;
      await noteRenderers(browser);
    } finally {
      session.events.off("Tracing.dataCollected", collect).off("Tracing.tracingComplete", end);
      page.signals.off("closed", end);
    }
  }

  async function noteRenderers(browser: Browser) {
    const { processInfo } = await browser.send("SystemInfo.getProcessInfo");
    for (const { type, id } of processInfo) if (type === "renderer") renderers.add(id);
  }

  const contentsFeature: ContentsFeature = (page) => {
    page.frames.on("Page.frameNavigated", ({ frame }) => {
      const isFollowed = !page.partition.folder && page.preferences.javascript !== false;
      if (!isFollowed || frame.url === "about:blank" || waiting.has(page)) return;
      waiting.add(page);
      tracing = tracing.then(() => findProcesses(page)).catch(ignoreGone);
    });
    return {
      setWebRTCIPHandlingPolicy: (policy) => shown.noteCall("setWebRTCIPHandlingPolicy", policy),
    };
  };

  const appMembers = {
    /** Only the renderers, with nothing but their ids and type. */
    getAppMetrics() {
      for (const pid of renderers) if (!isRunning(pid)) renderers.delete(pid);
      return [...renderers].map((pid) => ({ pid, type: "Tab" }) as ProcessMetric);
    },
  } satisfies Partial<App>;

  return { contentsFeature, appMembers };
}
