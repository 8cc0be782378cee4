// Runs one step, and records in the Owner mark and the report that it began and how it ended.
import { access, constants } from "node:fs/promises";
import { join } from "node:path";
import { isDiskFull } from "@ombrelay/foundation/files/disk-full";
import { explainFailure, memberCanMend } from "@ombrelay/foundation/files/explain-failure";
import { isRefusedAccess } from "@ombrelay/foundation/files/refused-access";
import type { CopySource, Roots } from "@ombrelay/foundation/layout/folder-layout";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { textsIn } from "@ombrelay/foundation/values/texts";
import type { TelemetryLevel } from "@ombrelay/telemetry";
import type { MoveRecords, SkippedItem, StepEntry } from "./records.ts";
import { createStaging, remove, STAGING_NAME } from "./staging.ts";
import type { MoveMode, MoveStep, MoveStepContext, MoveStepResult } from "./step.ts";

export type StepNeeds = {
  roots: Roots;
  records: MoveRecords;
  appVersion: string;
  copySource?: CopySource | null;
  log(line: string): void;
  freeBytes?(atPath: string): Promise<number>;
  lowerTelemetry?(level: TelemetryLevel): void;
  /** Receives the end of each piece of background work, which never rejects. */
  trackBackground(ended: Promise<void>): void;
};

export async function runStep(step: MoveStep, mode: MoveMode, needs: StepNeeds): Promise<void> {
  const { roots, records, copySource, log } = needs;
  const { id } = step;
  const folder = join(roots.machineRoot, STAGING_NAME, id);
  const journal = createJournal(id, needs);
  const recorded = Promise.withResolvers<void>();
  let inBackground: true | undefined;

  async function finishInBackground(work: () => Promise<MoveStepResult | undefined>) {
    try {
      const result = await work();
      await recorded.promise;
      if (result && records.readMove()) journal.end(result);
    } catch (error) {
      log(`[move] background work of ${id} failed: ${messageOf(error)}`);
    }
  }

  const copy = Boolean(copySource);
  const placedBefore = textsIn(records.readReport().steps[id]?.copied);
  const context: MoveStepContext = {
    roots,
    old: copySource ?? roots.old,
    mode,
    wasDone: hasBeenDone(records.readMove()?.steps[id]) ?? false,
    wasPlaced: (target) => placedBefore.includes(target),
    copy,
    ...journal.notes,
    ...createStaging({ ...journal.notes, folder, copy, freeBytes: needs.freeBytes }),
    background(work) {
      inBackground = true;
      needs.trackBackground(finishInBackground(work));
    },
    lowerTelemetry(level) {
      try {
        needs.lowerTelemetry?.(level);
      } catch {
        // Telemetry never fails the move, and the server reads the level from its database.
      }
    },
  };

  try {
    journal.begin();
    // A write-ahead log left by a run that was cut off must not be read with this run's copy.
    await remove(folder).catch(() => {});
    const result = await resultOf(step, context);
    await remove(folder).catch(() => {});
    journal.end(result, inBackground);
  } finally {
    recorded.resolve();
  }
}

async function resultOf(step: MoveStep, context: MoveStepContext): Promise<MoveStepResult> {
  try {
    // A closed source would read as an empty one, and the step would be done without it for good.
    for (const source of step.sources?.(context.old) ?? []) await refuseIfClosed(source);
    const result = await step.run(context);
    const hasStatus = ["done", "partly done", "failed"].includes(result?.status);
    return hasStatus ? result : { status: "failed", note: "the step returned no status" };
  } catch (error) {
    const cause = isDiskFull(error) ? "space" : undefined;
    const advice = memberCanMend(error)?.message;
    return { status: "failed", note: explainFailure(error), cause, advice };
  }
}

const refuseIfClosed = (path: string) =>
  access(path, constants.R_OK).catch((error: unknown) => {
    if (isRefusedAccess(error)) throw error;
  });

/** Collects what a step says about its work, and writes the step's entries. */
function createJournal(id: string, { records, appVersion: version, log }: StepNeeds) {
  const copied: string[] = [];
  const removed: string[] = [];
  const skipped: SkippedItem[] = [];
  let locale: string | undefined;

  const notes: Pick<MoveStepContext, "copied" | "removed" | "skipped" | "rememberLocale"> = {
    copied: (item) => void copied.push(item),
    removed: (item) => void removed.push(item),
    skipped: (item, reason, cause) => void skipped.push({ item, reason, cause }),
    rememberLocale(value) {
      locale = value;
    },
  };

  return {
    notes,
    begin() {
      records.changeMove(({ steps }) => {
        const earlier = steps[id];
        steps[id] = {
          status: "running",
          startedAt: new Date().toISOString(),
          version,
          interrupted: earlier?.interrupted,
          quits: earlier?.quits,
          wasDone: hasBeenDone(earlier),
        };
      });
    },
    /** The report comes first: once the mark says "done", nothing would write it any more. */
    end(result: MoveStepResult, inBackground?: true) {
      const { status, note } = result;
      records.changeReport(({ steps }) => {
        const allRemoved = joined(steps[id]?.removed, removed);
        steps[id] = {
          status,
          copied: joined(steps[id]?.copied, copied),
          removed: allRemoved.length > 0 ? allRemoved : undefined,
          skipped,
          note,
        };
      });
      records.changeMove((move) => {
        const finishedAt = new Date().toISOString();
        const { wasDone } = move.steps[id] ?? {};
        move.steps[id] = { ...result, finishedAt, version, inBackground, wasDone };
        if (locale !== undefined) move.carried = { ...move.carried, locale };
      });
      log(`[move] step ${id}: ${status}${note ? ` (${note})` : ""}`);
    },
  };
}

const hasBeenDone = (entry?: StepEntry) => entry?.status === "done" || entry?.wasDone;

const joined = (earlier: unknown, added: string[]) => [...new Set([...textsIn(earlier), ...added])];
