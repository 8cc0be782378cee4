// One run over the steps: which of them run, and what becomes of those that were cut off.
import { join } from "node:path";
import { messageOf } from "@ombrelay/foundation/values/errors";
import type { StepStatus } from "@ombrelay/types/desktop/move";
import { settleInterrupted } from "./interruptions.ts";
import type { MoveRecord, OwnerMark } from "./records.ts";
import { runStep, type StepNeeds } from "./run-step.ts";
import { remove, STAGING_NAME } from "./staging.ts";
import type { MoveMode, MoveStep } from "./step.ts";

/** What telemetry learns of a run: no path, item or message. */
export type MoveRun = {
  startedAt: number;
  steps: Record<string, StepStatus | "unknown">;
  stopped?: true;
};

type Needs = StepNeeds & {
  steps: readonly MoveStep[];
  newMark(): OwnerMark;
  report?(run: MoveRun): void;
};

export const isSettled = (status?: StepStatus) => status === "done" || status === "skipped";

/** Whether every step that the cleanup waits for is done. */
export const allDone = (steps: readonly MoveStep[], move: MoveRecord) =>
  steps.every(({ id, afterAll }) => afterAll || move.steps[id]?.status === "done");

/**
 * The copy makes one pass, since a second would bring back what the member has deleted. Only what
 * was cut off goes on.
 */
export function isOwedToCopy({ steps, copyDone }: MoveRecord, id: string): boolean {
  const entry = steps[id];
  return entry ? entry.status === "running" || entry.inBackground === true : !copyDone;
}

export function createRunner(needs: Needs) {
  const { roots, records, steps, copySource, appVersion, log } = needs;
  let underWay: string | undefined;

  function begin(mode: MoveMode) {
    const startedAt = new Date().toISOString();
    const stored = records.readMark();
    const move = { startedAt, setupAfterMove: true, copiedFrom: copySource?.appId, steps: {} };
    const mark = stored?.move ? stored : { ...needs.newMark(), move };
    records.writeMark({ ...mark, lastWriterVersion: appVersion });
    records.changeReport((report) => {
      report.lastRun = { mode, startedAt, version: appVersion };
    });
  }

  /** Returns the ids of the steps that an earlier run left "running". */
  function settleCutOff(): string[] {
    const entries = Object.entries(records.readMove()?.steps ?? {});
    const cutOff = entries.filter(([, { status }]) => status === "running");
    for (const [id, found] of cutOff) {
      const { entry, logSuffix } = settleInterrupted(found, Boolean(copySource));
      const { status, reason, cause } = entry;
      log(`[move] step ${id}${logSuffix}`);
      records.changeMove((move) => {
        move.steps[id] = entry;
      });
      if (status !== "skipped") continue;
      records.changeReport((report) => {
        report.steps[id] = { ...report.steps[id], status, skipped: [{ item: id, reason, cause }] };
      });
    }
    return cutOff.map(([id]) => id);
  }

  function isDue(step: MoveStep, mode: MoveMode, cutOff: string[]) {
    const move = records.readMove();
    if (!move) return false;
    const previous = move.steps[step.id]?.status;
    if (isSettled(previous) && (mode === "first" || step.once)) return false;
    if (copySource && !cutOff.includes(step.id) && !isOwedToCopy(move, step.id)) return false;
    return !step.afterAll || allDone(steps, move);
  }

  async function runSteps(mode: MoveMode, touched: Set<string>) {
    begin(mode);
    const cutOff = settleCutOff();
    for (const id of cutOff) touched.add(id);
    const ordered = steps.toSorted((a, b) => Number(!!a.afterAll) - Number(!!b.afterAll));
    for (const step of ordered) {
      if (!isDue(step, mode, cutOff)) continue;
      touched.add(step.id);
      underWay = step.id;
      await runStep(step, mode, needs).finally(() => {
        underWay = undefined;
      });
    }
    await remove(join(roots.machineRoot, STAGING_NAME)).catch(() => {});
    if (!copySource) return;
    records.changeMove((move) => {
      move.copyDone = true;
    });
  }

  function report(run: Omit<MoveRun, "steps">, touched: Set<string>) {
    if (touched.size === 0 && !run.stopped) return;
    const entries = records.readMove()?.steps ?? {};
    const statuses = [...touched].map((id) => [id, entries[id]?.status ?? "unknown"]);
    try {
      needs.report?.({ ...run, steps: Object.fromEntries(statuses) });
    } catch {
      // Telemetry never fails the move.
    }
  }

  return {
    /** Never rejects: nothing in the move may stop the app's start. */
    async run(mode: MoveMode): Promise<void> {
      const startedAt = Date.now();
      const touched = new Set<string>();
      try {
        await runSteps(mode, touched);
        report({ startedAt }, touched);
      } catch (error) {
        log(`[move] stopped: ${messageOf(error)}`);
        report({ startedAt, stopped: true }, touched);
      }
    },

    /** Notes that the step under way ends by a quit and not a crash. The process may end next. */
    quitting(): void {
      const id = underWay;
      if (id === undefined) return;
      try {
        records.changeMove(({ steps: { [id]: entry } }) => {
          if (entry?.status === "running") entry.quit = true;
        });
      } catch (error) {
        log(`[move] could not note the quit: ${messageOf(error)}`);
      }
    },
  };
}
