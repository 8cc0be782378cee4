// How the MCP servers took the latest try to connect them. It holds for all projects: a server whose
// program is missing, or whose network is away, fails in each.
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import type { EngineMcpRegistration } from "../config/engine-findings.ts";

/** The longest that anything waits for a server, from the first try that it left unanswered. */
const PATIENCE_MS = 5000;
/** The shortest time between two tries of a server that fails. */
const PAUSE_MS = 60_000;

export type McpTries = ReturnType<typeof createMcpTries>;

export function createMcpTries() {
  /** The servers that didn't connect at the latest try. */
  const unconnected = new Map<string, { triedAt: number; silentSince: number | undefined }>();

  return {
    /** Returns how long to wait for a server that is being connected now. */
    begin(name: string): number {
      const triedAt = steadyNow();
      const silentSince = unconnected.get(name)?.silentSince ?? triedAt;
      unconnected.set(name, { triedAt, silentSince });
      return Math.max(0, silentSince + PATIENCE_MS - triedAt);
    },
    end({ name, status, source }: EngineMcpRegistration): void {
      const last = unconnected.get(name);
      // Without a status of the engine's own, a newer try may have replaced this one.
      if (!last || !status || source !== "engine_status") return;
      if (status !== "failed") unconnected.delete(name);
      else if (steadyNow() - last.triedAt < PATIENCE_MS) last.silentSince = undefined;
    },
    /** Whether a server that has failed may be started again. One that had connected may at once. */
    isDue(name: string): boolean {
      const last = unconnected.get(name);
      return !last || steadyNow() - last.triedAt >= PAUSE_MS;
    },
  };
}
