// The records of how a start-up and a move went. The relay passes on few attributes, so an outcome
// is in the record's name and its failure word.
import type { MoveRun } from "../move/runner.ts";

export type OutcomeRecord = {
  name: string;
  /** Milliseconds since the epoch. */
  startedAt: number;
  failure?: string;
  attributes: Record<string, string>;
};

/** Anything but a short identifier might be the member's text, and becomes "unknown". */
export const asWord = (value: unknown): string =>
  typeof value === "string" && /^[A-Za-z][\w-]{0,31}$/.test(value) ? value : "unknown";

export const startupRecord = (
  outcome: { ok: boolean; kind?: unknown },
  { startedAt, trigger }: { startedAt: number; trigger: "start" | "retry" },
): OutcomeRecord => ({
  name: "brivane.desktop.startup",
  startedAt,
  failure: outcome.ok ? undefined : asWord(outcome.kind),
  attributes: { "brivane.trigger": trigger },
});

const WORST_FIRST = ["failed", "skipped", "partly_done"];

/** One record for the run, then one for each step that isn't done. */
export function moveRecords({ startedAt, steps, stopped }: MoveRun): OutcomeRecord[] {
  const unfinished = Object.entries(steps)
    .filter(([, status]) => status !== "done")
    .map(([id, status]) => ({ id: asWord(id), status: asWord(status.replace(/\s+/g, "_")) }));
  const worst =
    WORST_FIRST.find((word) => unfinished.some(({ status }) => status === word)) ??
    (unfinished.length > 0 ? "unknown" : undefined);
  const record = (name: string, failure?: string) => ({ name, startedAt, failure, attributes: {} });
  return [
    record("brivane.desktop.move", stopped ? "stopped" : worst),
    ...unfinished.map(({ id, status }) => record(`brivane.desktop.move.step.${status}`, id)),
  ];
}
