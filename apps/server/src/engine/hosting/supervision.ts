// Keeps the server's engine running: one that exits unexpectedly is restarted with growing delays,
// until it has failed too often.

import { setTimeout as wait } from "node:timers/promises";
import { messageOf } from "@ombrelay/foundation/values/errors";
import type { ManagedEngineState } from "../../core/config/server-config.ts";
import type { EngineExit } from "./engine-child.ts";
import { EngineIsolationError } from "./isolation.ts";
import type { ManagedOpencodeServer } from "./process.ts";
import { createRestartPlan, type EngineSupervisionTimes } from "./restart-plan.ts";

/** The engine kept crashing, or it loaded something foreign. */
export type GaveUpReason = "crashed" | "not_isolated";

type Needs = {
  /** The engine that runs already. */
  engine: ManagedOpencodeServer;
  /** Starts and checks the next one; the signal ends a start that is under way. */
  start(signal: AbortSignal): Promise<ManagedOpencodeServer>;
  onRestarted(): void;
  onGaveUp(reason: GaveUpReason): void;
  times?: EngineSupervisionTimes;
};

export function superviseEngine({ start, onRestarted, onGaveUp, times, ...needs }: Needs) {
  let { engine } = needs;
  let state: ManagedEngineState = "running";
  let isRestartAsked = false;
  const planRestart = createRestartPlan(times);
  const ending = new AbortController();
  const { signal } = ending;
  const ended = new Promise<void>((tell) => {
    signal.addEventListener("abort", () => tell());
  });

  function giveUp(reason: GaveUpReason): void {
    if (state === "gave-up") return;
    state = "gave-up";
    onGaveUp(reason);
  }

  /** When to restart; undefined when it won't be. */
  function nextAfter(exit: EngineExit, livedMs: number) {
    if (isRestartAsked) {
      isRestartAsked = false;
      return { waitMs: 0 };
    }
    const next = planRestart({ now: performance.now(), livedMs });
    if (next.waitMs === undefined) {
      const seconds = Math.round(next.withinMs / 1000);
      console.error(
        `[ombrelay-server] OpenCode engine failed ${next.restarts} restarts in ${seconds} s; it is not started again until Try again`,
      );
      return undefined;
    }
    console.error(
      `[ombrelay-server] OpenCode engine exited unexpectedly (code ${exit.code}, signal ${exit.signal}); restarting in ${next.waitMs}ms (attempt ${next.attempt})`,
    );
    const lastLines = exit.output.trimEnd().split("\n").slice(-LAST_LINES).join("\n");
    // Bypass the console, which feeds the main log: the engine may quote what the member typed.
    if (lastLines) process.stderr.write(`${lastLines}\n`);
    return next;
  }

  /** Resolves once an engine is running again, or the supervisor has given up. */
  async function startAgain(exit: EngineExit, livedMs: number): Promise<void> {
    const next = nextAfter(exit, livedMs);
    if (!next) return giveUp("crashed");
    state = "restarting";
    try {
      // The last engine's child processes may still hold its database.
      await Promise.all([engine.close(), wait(next.waitMs, undefined, { signal })]);
      engine = await start(signal);
    } catch (error) {
      if (signal.aborted) return;
      if (error instanceof EngineIsolationError && !error.unanswered) {
        console.error(
          "[engine-isolation] the engine is not started again: it read something from outside Plenvo's folders",
        );
        return giveUp("not_isolated");
      }
      const why = messageOf(error);
      console.error(`[ombrelay-server] OpenCode engine restart failed: ${why}`);
      return startAgain({ code: null, signal: null, output: "" }, 0);
    }
    if (signal.aborted) return;
    state = "running";
    console.info(`[ombrelay-server] OpenCode engine restarted at ${engine.url}`);
    onRestarted();
  }

  async function supervise(): Promise<void> {
    while (state !== "gave-up") {
      const startedAt = performance.now();
      const exited = new Promise<EngineExit>((tell) => engine.onExit(tell));
      const exit = await Promise.race([exited, ended]);
      if (!exit || signal.aborted) return;
      await startAgain(exit, performance.now() - startedAt);
    }
  }
  const supervising = supervise();

  /** Stops restarting. Resolves when any start in progress has finished. */
  async function end(): Promise<void> {
    ending.abort();
    await supervising;
  }

  return {
    /** The engine that runs now; while none does, the last one. */
    engine: () => engine,
    state: () => state,
    end,

    /** Restarts the engine at once, unless it has already exited or been replaced. */
    restart(asked: ManagedOpencodeServer): void {
      if (asked !== engine || !engine.isAlive()) return;
      isRestartAsked = true;
      state = "restarting";
      void engine.close();
    },

    /** For an engine that loaded something foreign: stops it and starts no other. */
    async refuse(): Promise<void> {
      ending.abort();
      giveUp("not_isolated");
      await supervising;
      await engine.close();
    },
  };
}

const LAST_LINES = 12;
