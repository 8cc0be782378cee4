// Notices that a page's process has crashed or hangs.
import type { Protocol } from "devtools-protocol";
import { raise } from "../api/events.ts";
import { ignoreGone } from "../chromium/connection.ts";
import type { Context } from "../context.ts";
import type { ContentsFeature, Page } from "./page.ts";
import { isForeign } from "./pages.ts";

const PROBE_EVERY_MS = 1000;
/** Counted in probes and not by the clock, so that a stalled machine doesn't look like a hang. */
const MISSED_PROBES_OF_A_HANG = 5;

export function createHealth(
  { app, changed }: Context,
  isVisible: (page: Page) => boolean,
): ContentsFeature {
  return (page) => {
    // Undefined while no probe is out; otherwise the number of timer ticks since the unanswered
    // one was sent.
    let missed: number | undefined;
    const navigatingFrames = new Set<string>();
    page.frames.on("Page.frameStartedNavigating", ({ frameId }) => navigatingFrames.add(frameId));
    page.frames.on("Page.frameNavigated", ({ frame }) => navigatingFrames.delete(frame.id));
    page.frames.on("Page.frameStoppedLoading", ({ frameId }) => navigatingFrames.delete(frameId));

    function setTrouble(trouble: Page["trouble"]) {
      page.trouble = trouble;
      changed();
    }

    async function probe() {
      // Ticks skipped here aren't counted as missed, so time spent hidden or blocked doesn't add
      // up to a hang.
      if (page.trouble === "crashed" || page.isBlocked || !isVisible(page)) return;
      if (missed !== undefined) {
        // Compares for equality, so the hang is reported once, on the fifth tick after the probe.
        // Later ticks go on counting in silence.
        if (++missed !== MISSED_PROBES_OF_A_HANG) return;
        setTrouble("hanging");
        raise(page.contents, "unresponsive");
        return;
      }
      // Chromium holds commands back while a navigation waits for its server.
      if (page.contents.isWaitingForResponse()) return;
      // Set before the wait, so that the next ticks count instead of sending more probes.
      missed = 0;
      // A frame in a process of its own can hang by itself.
      const frames = [...page.frameSessions].filter(([id]) => !navigatingFrames.has(id));
      // All sessions must answer: a single hanging frame keeps the probe open and marks the whole
      // page.
      const sessions = [page, ...frames.map(([, session]) => session)];
      await Promise.all(
        sessions.map(({ send }) => send("Runtime.evaluate", { expression: "0" }).catch(ignoreGone)),
      );
      missed = undefined;
      // Only a page reported as hanging is reported as responsive, and a crash during the probe is
      // not overwritten.
      if (page.trouble !== "hanging" || page.isDestroyed) return;
      setTrouble(undefined);
      raise(page.contents, "responsive");
    }

    function onCrash({ targetId, status, errorCode }: Protocol.Target.TargetCrashedEvent) {
      // The event is heard for the whole browser, so other pages' crashes arrive here too.
      if (targetId !== page.target?.id) return;
      // The state is set first, so that isCrashed() is already true in the app's listeners.
      setTrouble("crashed");
      page.signals.emit("crashed");
      const details = { reason: status === "killed" ? "killed" : "crashed", exitCode: errorCode };
      raise(page.contents, "render-process-gone", {}, details);
      if (!isForeign(page)) raise(app, "render-process-gone", {}, page.contents, details);
    }

    page.signals.once("attached", ({ browser }) => {
      if (page.isDestroyed) return;
      // Without unref, the timer alone would keep the process running.
      const timer = setInterval(probe, PROBE_EVERY_MS).unref();
      browser.events.on("Target.targetCrashed", onCrash);
      page.signals.once("closed", () => {
        clearInterval(timer);
        browser.events.off("Target.targetCrashed", onCrash);
      });
    });
    // A committed navigation means that the page has a working process again.
    page.signals.on("committed", () => page.trouble === "crashed" && setTrouble(undefined));

    return {
      isCrashed: () => page.trouble === "crashed",
      forcefullyCrashRenderer: () => void page.send("Page.crash").catch(ignoreGone),
    };
  };
}
