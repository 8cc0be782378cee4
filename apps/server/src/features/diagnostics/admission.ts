// Rations diagnostics runs, since each reads the engine and may send the member's token to the rail.
import { appVariable } from "@ombrelay/foundation/process/app-variables";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import { ApiError } from "../../core/http/errors.ts";

const AGENT_DIAGNOSTICS_RATE_LIMIT_CAPACITY = 1000;
const AGENT_DIAGNOSTICS_MAX_IN_FLIGHT_PER_SERVER = 16;
const DEFAULT_COOLDOWN_MS = 3000;
const SHORTEST_MEMORY_MS = 60_000;

export function createDiagnosticsAdmission({ now = steadyNow, env = process.env } = {}) {
  const lastAttempts = new Map<string, number>();
  const inFlight = new Set<string>();

  // Throws if the key's last recorded attempt is too recent, and otherwise records this one. A
  // refusal throws before the record is written, so retrying doesn't push the end of the cooldown
  // back.
  function requireAgentDiagnosticsRateLimit(key: string): void {
    const time = now();
    const setting = Number(appVariable("OMBRELAY_AGENT_DIAGNOSTICS_COOLDOWN_MS", env));
    // A negative or non-finite setting gives the default of 3000; 0 turns the cooldown off, since
    // no elapsed time is below it.
    const cooldownMs = Number.isFinite(setting) && setting >= 0 ? setting : DEFAULT_COOLDOWN_MS;
    const last = lastAttempts.get(key);
    if (last !== undefined && time - last < cooldownMs) {
      throw tooMany("agent_diagnostics_rate_limited", "Agent diagnostics were run too recently");
    }
    // Entries stay for at least a minute, or for the cooldown if that is longer, so this sweep
    // can't drop one that still has to refuse.
    for (const [other, at] of lastAttempts) {
      if (time - at > Math.max(cooldownMs, SHORTEST_MEMORY_MS)) lastAttempts.delete(other);
    }
    // A Map lists its keys in insertion order. Removing the first at 1000 entries, before the new
    // one is set, keeps the map from growing past that.
    const [oldest = ""] = lastAttempts.keys();
    if (lastAttempts.size >= AGENT_DIAGNOSTICS_RATE_LIMIT_CAPACITY) lastAttempts.delete(oldest);
    lastAttempts.set(key, time);
  }

  return {
    /**
     * Returns the function that ends the reservation, or throws 429. An attempt that is refused as
     * in progress or busy starts the cooldown too.
     */
    reserveAgentDiagnosticsRun(tokenHash: string, workspaceId: string): () => void {
      // The separator keeps pairs apart: "a" with "bc" and "ab" with "c" give different keys.
      const key = `${tokenHash}\0${workspaceId}`;
      requireAgentDiagnosticsRateLimit(key);
      if (inFlight.has(key)) {
        throw tooMany("agent_diagnostics_in_progress", "Agent diagnostics are already in progress");
      }
      if (inFlight.size >= AGENT_DIAGNOSTICS_MAX_IN_FLIGHT_PER_SERVER) {
        throw tooMany("agent_diagnostics_busy", "Agent diagnostics are temporarily busy");
      }
      inFlight.add(key);
      // Makes the release work once. A repeated call would otherwise free the slot of a later run
      // with the same key.
      let isHeld = true;
      return () => {
        if (isHeld) inFlight.delete(key);
        isHeld = false;
      };
    },
  };
}

const tooMany = (code: string, message: string) => new ApiError(429, code, message);
