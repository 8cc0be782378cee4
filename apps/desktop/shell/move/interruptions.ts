import type { StepEntry } from "./records.ts";

const CRASHES_BEFORE_SKIP = 2;
const QUITS_BEFORE_SKIP = 3;

/**
 * What becomes of a step that an earlier run left "running". It is tried again, but one that keeps
 * stopping the app is skipped, so that the app can start. `logSuffix` ends its line in the log.
 */
export function settleInterrupted(
  { quit, ...entry }: StepEntry,
  isCopy: boolean,
): { entry: StepEntry & { reason: string }; logSuffix: string } {
  const quits = (entry.quits ?? 0) + (quit ? 1 : 0);
  const interrupted = (entry.interrupted ?? 0) + (quit ? 0 : 1);
  const counts = { ...entry, quits: quits || undefined, interrupted: interrupted || undefined };
  const triedAgain = (reason: string, logged: string) => ({
    entry: { ...counts, status: "failed" as const, reason: `${reason}, tried again` },
    logSuffix: ` ${logged}, tried again`,
  });

  if (quit && quits < QUITS_BEFORE_SKIP) {
    return triedAgain("the app was quit during it", "was stopped by a quit");
  }
  if (!quit && interrupted < CRASHES_BEFORE_SKIP) {
    return triedAgain("did not finish the last time", "did not finish last time");
  }
  const reason = quit
    ? `the app was quit during it ${QUITS_BEFORE_SKIP} times in a row`
    : "stopped the app twice in a row";
  return {
    entry: { ...counts, status: "skipped", reason, cause: isCopy ? "crashes" : undefined },
    logSuffix: `: ${reason}, skipped`,
  };
}
