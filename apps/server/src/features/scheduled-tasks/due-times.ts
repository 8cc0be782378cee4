// Which due time of a task comes next, and which one the scheduler must deal with now.
import { LONGEST_WAIT_MS, nextOccurrence, type Schedule } from "@ombrelay/types/schedule";
import type { ScheduledTask } from "@ombrelay/types/scheduled-tasks";
import { DAY_MS } from "@ombrelay/types/wall-clock";

/** Looking back a short way first spares a task that was away for weeks a walk over every hour. */
const LOOK_BACK_MS = [DAY_MS / 24, DAY_MS, 8 * DAY_MS, LONGEST_WAIT_MS];

export type DueTimes = ReturnType<typeof createDueTimes>;

export function createDueTimes() {
  /** By task. Working a time out is slow, and this thread also draws the windows. */
  const known = new Map<string, { schedule: string; from: number; next: number }>();

  function next(id: string, schedule: Schedule, from: number): number {
    const text = JSON.stringify(schedule);
    const kept = known.get(id);
    if (kept?.schedule === text && kept.from <= from && from <= kept.next) return kept.next;
    const found = nextOccurrence(schedule, from);
    known.set(id, { schedule: text, from, next: found });
    return found;
  }

  const unclaimedFrom = (task: ScheduledTask) => (task.lastClaimedOccurrence ?? 0) + 1;

  return {
    nextRun(task: ScheduledTask, now: number): number | null {
      const { id, enabled, schedule } = task;
      return enabled && schedule ? next(id, schedule, Math.max(now, unclaimedFrom(task))) : null;
    },

    /** The latest due time up to now that is unclaimed. Earlier ones are dropped without a record. */
    latestDue(task: ScheduledTask, now: number): number | undefined {
      const { id, enabled, schedule, updatedAt, createdAt } = task;
      const since = Math.max(updatedAt ?? createdAt, unclaimedFrom(task), now - LONGEST_WAIT_MS);
      if (!enabled || !schedule || next(id, schedule, since) > now) return undefined;
      for (const back of LOOK_BACK_MS) {
        const latest = latestBetween(schedule, Math.max(since, now - back), now);
        if (latest !== undefined) return latest;
      }
      return undefined;
    },

    forget: (taskId: string) => void known.delete(taskId),
  };
}

function latestBetween(schedule: Schedule, from: number, to: number): number | undefined {
  let latest: number | undefined;
  for (let at = nextOccurrence(schedule, from); at <= to; at = nextOccurrence(schedule, at + 1)) {
    latest = at;
  }
  return latest;
}
