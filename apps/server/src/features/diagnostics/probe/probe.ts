// One bounded look at the rail's catalogue of tools. The result holds only codes, statuses and fixed
// names, so that a compromised rail can't echo the token into a report.
import type { McpFetch } from "../../../agent/connectors/mcp-http.ts";
import { OMBRELAY_CLOUD_DIRECT_TOOL_NAMES } from "../../rail/health/tools.ts";
import { observeCatalog, type Progress } from "./exchange.ts";
import { codeOfNetworkError, type FailureCode, ProbeFailure } from "./failures.ts";
import { admitProbe, type GuardCode, type ProbeSubject } from "./guards.ts";

const TIMEOUT_MS = 12_000;
const MAX_RUNNING = 16;

export type ProbeCode = "catalog_observed" | "probe_busy" | GuardCode | FailureCode;

export type ProbeResult = Progress & {
  performed: boolean;
  status: "not-performed" | "observed" | "failed";
  code: ProbeCode;
  toolIds: string[];
  durationMs: number;
};

export type ProbeInput = ProbeSubject & {
  signal?: AbortSignal;
  /** May shorten the time limit, never lengthen it. */
  timeoutMs?: number;
};

/** Whole milliseconds since a reading of `performance.now()`. */
export const elapsedSince = (start: number): number => Math.round(performance.now() - start);

export function createCloudCatalogProbe({ fetch }: { fetch?: McpFetch } = {}) {
  let running = 0;

  return {
    /** Never throws: every refusal and failure is a result. */
    async probeOmbrelayCloudCatalog(input: ProbeInput): Promise<ProbeResult> {
      const began = performance.now();
      const progress: Progress = { httpStatus: null, toolsListPerformed: false };
      const result = (status: ProbeResult["status"], code: ProbeCode): ProbeResult => ({
        performed: status !== "not-performed",
        status,
        code,
        ...progress,
        toolIds: status === "observed" ? [...OMBRELAY_CLOUD_DIRECT_TOOL_NAMES] : [],
        durationMs: elapsedSince(began),
      });

      if (input.signal?.aborted) return result("not-performed", "timeout");
      const target = admitProbe(input);
      if (typeof target === "string") return result("not-performed", target);
      if (running >= MAX_RUNNING) return result("not-performed", "probe_busy");

      running += 1;
      const { requestId, timeoutMs = TIMEOUT_MS } = input;
      const ending = new AbortController();
      const timer = setTimeout(() => ending.abort(), Math.min(Math.max(timeoutMs, 1), TIMEOUT_MS));
      const signal = AbortSignal.any(
        input.signal ? [ending.signal, input.signal] : [ending.signal],
      );
      try {
        await observeCatalog({ ...target, requestId, signal, fetch }, progress);
        return result("observed", "catalog_observed");
      } catch (error) {
        if (signal.aborted) return result("failed", "timeout");
        return result(
          "failed",
          error instanceof ProbeFailure ? error.code : codeOfNetworkError(error),
        );
      } finally {
        clearTimeout(timer);
        // Drops the body of a response that was refused unread.
        ending.abort();
        running -= 1;
      }
    },
  };
}
