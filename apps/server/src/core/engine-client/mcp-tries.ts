// How the MCP servers took the latest try to connect them. It holds for all projects: a server whose
// program is missing, or whose network is away, fails in each.
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import type { EngineMcpRegistration } from "../config/engine-findings.ts";

/** The longest that anything waits for a server. One that was silent for so long isn't waited for again. */
const PATIENCE_MS = 5000;
/**
 * The shortest time between two tries of a server that fails. A member who has mended what it lacked, such
 * as the company's network, writes again soon after.
 */
const PAUSE_MS = 10_000;
/** A program may be downloaded at its start, which another try would begin anew. */
const SLOW_START_MS = 60_000;
/**
 * The longest time between two tries of a program that stays silent. It may be waiting for the member's
 * sign-in, for which each start opens another page in the browser.
 */
const LONGEST_PAUSE_MS = 10 * 60_000;

export type McpTries = ReturnType<typeof createMcpTries>;

type Try = {
  triedAt: number;
  /** When it may be tried again if it fails. */
  dueAt: number;
  /** When the first of the tries began that it left unanswered; undefined if it answered the latest. */
  silentSince: number | undefined;
};

export function createMcpTries(longestWaitMs = PATIENCE_MS) {
  /** The servers that didn't connect at the latest try. */
  const unconnected = new Map<string, Try>();

  return {
    /**
     * Those that the server starts for the first time itself, by name, each until that start has ended.
     * Meanwhile the engine has them switched off.
     */
    firstStarts: new Map<string, Promise<unknown>>(),
    /** Call it as a server is handed to the engine. `isProgram` says that the engine starts it. */
    begin(name: string, { isProgram = false } = {}) {
      const triedAt = steadyNow();
      const silentSince = unconnected.get(name)?.silentSince ?? triedAt;
      const latest: Try = { triedAt, dueAt: triedAt + SLOW_START_MS, silentSince };
      unconnected.set(name, latest);
      return {
        /** How long to wait for it. Several projects may start it at once, each with the whole time. */
        patienceMs: triedAt - silentSince < longestWaitMs ? longestWaitMs : 0,
        /** Call it with what came of it, unless the engine was reloaded meanwhile. */
        end({ status }: EngineMcpRegistration): void {
          if (unconnected.get(name) !== latest) return;
          const now = steadyNow();
          // One that failed sooner has ended by itself.
          const wasSilent = isProgram && now >= latest.dueAt;
          // No pause follows the first silent try: the program may have been installing itself.
          latest.dueAt = wasSilent
            ? now + Math.min(triedAt - silentSince, LONGEST_PAUSE_MS)
            : triedAt + PAUSE_MS;
          const isInTime = now - triedAt < longestWaitMs;
          if (status !== "failed" && (status || isInTime)) unconnected.delete(name);
          if (isInTime) latest.silentSince = undefined;
        },
      };
    },
    /** How long ago a server was tried that hasn't connected since. */
    sinceTry: (name: string): number =>
      steadyNow() - (unconnected.get(name)?.triedAt ?? Number.NEGATIVE_INFINITY),
    /** Whether a server that has failed may be started again. One that had connected may at once. */
    isDue(name: string): boolean {
      return steadyNow() >= (unconnected.get(name)?.dueAt ?? 0);
    },
  };
}
