// A year of three tasks on a clock that the test sets, with the real store and scheduler.
import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { nextOccurrence, type Schedule } from "@ombrelay/types/schedule";
import type { ScheduledRun, ScheduledTask, TaskIdentity } from "@ombrelay/types/scheduled-tasks";
import { runtimeDbPath } from "../../core/state/runtime-database.ts";
import { temporaryServer } from "../../core/state/testing/temporary-server.ts";
import { createDueTimes } from "./due-times.ts";
import type { Executor } from "./executor.ts";
import { TOOK_TOO_LONG } from "./outcome.ts";
import { createScheduler } from "./scheduler.ts";
import { openTasksDb } from "./store.ts";

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
/** The scheduler looks this long after each half hour, at which all the tasks are due. */
const DELAY = 20_000;
const on = (date: string) => Date.parse(`2026-${date}Z`);
/**
 * END itself isn't looked at: the last look is at 23:00.
 */
const [START, END] = [on("01-01T00:00"), on("12-31T23:30")];

const timezone = "Europe/Stockholm";
/**
 * In UTC, all these times fall on a full or half hour. The loop below steps by half hours and
 * would pass over a time such as 08:15.
 */
const SCHEDULES: Schedule[] = [
  { kind: "hourly", minute: 0, days: [1, 2, 3, 4, 5], from: 8, to: 12, timezone },
  { kind: "daily", time: "02:30", timezone }, // skipped on 29 March, and repeated on 25 October
  { kind: "monthly", dates: [1, 15, "last"], time: "08:00", timezone: "America/New_York" },
];

const ann: TaskIdentity = { memberId: "ann", organisationId: "org" };

// What happens in the year, in the true time.
const ASLEEP = [
  ["01-20T08:10", "01-20T09:00"], // during a run, until the task is due again
  ["02-03T18:10", "02-04T07:10"],
  ["03-28T20:10", "03-29T06:10"],
  ["07-01T12:10", "08-15T09:10"],
  ["11-25T06:10", "11-25T10:10"],
] as const;
/**
 * The third value is who is signed in instead of ann: nobody, ann in another organisation, or
 * another member. None of them owns the tasks, so nothing may run.
 */
const SIGNED_IN = [
  ["04-02T06:10", "04-02T09:10", null],
  ["05-04T08:10", "05-08T17:10", { ...ann, organisationId: "other" }],
  ["06-01T00:10", "06-03T00:10", { ...ann, memberId: "bo" }],
] as const;
/**
 * The third value is added to the true time, so a negative one puts the clock behind.
 */
const CLOCK_AHEAD = [
  ["02-10T09:10", "02-10T12:10", DAY],
  ["05-20T09:10", "05-20T10:10", 60 * DAY],
  ["09-09T09:10", "09-12T12:10", -2 * HOUR],
  ["10-24T23:10", "10-25T08:10", HOUR],
  ["11-20T09:10", "11-20T10:10", 365 * DAY],
] as const;
/**
 * These are compared with the loop's time for equality, so each must lie on a half hour. The
 * second edit falls while the clock is 365 days ahead, which stores an `updatedAt` far in the
 * future.
 */
const RESTARTS = ["01-10T09:00", "06-15T12:00", "09-09T09:30", "11-11T11:00"].map(on);
const EDITS = ["03-03T10:30", "11-20T09:30"].map(on);

/**
 * The start counts and the end doesn't: the first sleep, 08:10 to 09:00, covers only the look at
 * 08:30.
 */
const during = <Span extends readonly [string, string, ...unknown[]]>(
  spans: readonly Span[],
  time: number,
) => spans.find(([from, to]) => on(from) <= time && time < on(to));

const named = ({ id }: ScheduledTask, at: number) => `${id} ${new Date(at).toJSON()}`;

test("in a year, each time runs once that was due while the app could look, and no other", async (t) => {
  const { config } = await temporaryServer(t);
  // `time` is the true time and `now` is what the app's clock shows. What happens in the year goes
  // by `time`, while the store and scheduler get only `now`.
  let time = START;
  let now = START;
  let store = await openTasksDb(runtimeDbPath(config), now);
  const tasks = SCHEDULES.map((schedule, index) => {
    const task: ScheduledTask = {
      ...{ id: `task${index}`, name: "Task", prompt: "Do it", folder: null, schedule },
      ...{ organisation: ann.organisationId, memberId: ann.memberId, createdAt: now },
      ...{ model: { providerID: "p", modelID: "m" }, updatedAt: null, enabled: true },
      ...{ lastClaimedOccurrence: null, missed: null, notifyOnComplete: true },
      ...{ allowEverything: false, allowedPermissions: [] },
    };
    store.insertTask(task);
    return task;
  });

  const ran: string[] = [];
  const cutOff: string[] = [];
  /** A run is done before the next look, unless the computer falls asleep. */
  const executor: Executor = {
    saveAgain() {},
    async expireRuns() {
      // The runs end a turn of the event loop later, so a caller that doesn't wait still finds
      // them running in the store.
      await setImmediate();
      for (const run of cutOff.splice(0)) store.endRun(run, TOOK_TOO_LONG, now);
    },
    async endRunsOf() {},
    async endRunsOutOfScope() {},
    async startRun(task, trigger, occurrence = null) {
      ran.push(named(task, occurrence!));
      // Looks one step ahead. A run started at 08:00 on 20 January stays running, because the
      // computer is asleep at 08:30.
      const isCutOff = during(ASLEEP, time + HOUR / 2) !== undefined;
      const run: ScheduledRun = {
        ...{ id: `run${ran.length}`, taskId: task.id, workspaceId: "w", sessionId: "chat" },
        ...{ trigger, occurrence, startedAt: now, endedAt: isCutOff ? null : now },
        ...{ status: isCutOff ? "running" : "completed", failureCode: null, failure: null },
        ...{ model: null, needed: null, chatDeleted: false, seen: false },
      };
      // This also claims the due time and clears the task's missed time, which the check after an
      // absence relies on.
      store.insertRun(run);
      if (isCutOff) cutOff.push(run.id);
      return run;
    },
  };

  // Each launch starts with fresh due times, so only the store carries anything over a restart.
  // Outside the SIGNED_IN spans, the fallback tuple makes ann the signed-in member.
  const launch = () =>
    createScheduler({
      store,
      clock: () => now,
      hooks: { identity: async () => (during(SIGNED_IN, time) ?? [0, 0, ann])[2] },
      stopped: new AbortController().signal,
      dueTimes: createDueTimes(),
      loadExecutor: async () => () => executor,
    });
  let scheduler = launch();

  const due = new Set<string>();
  for (const task of tasks) {
    // Reaches past the year because the clock is once 365 days ahead, and the times it shows then
    // must be known too.
    const until = END + 400 * DAY;
    for (let at = START + 1; at < until; at += 1) {
      at = nextOccurrence(task.schedule!, at);
      due.add(named(task, at));
    }
  }

  const expected = new Set<string>();
  let wasAway = false;
  for (; time < END; time += HOUR / 2) {
    const isAsleep = during(ASLEEP, time) !== undefined;
    const isAway = isAsleep || during(SIGNED_IN, time) !== undefined;
    if (isAsleep) {
      wasAway = true;
      continue;
    }
    // At 09:30 with the clock an hour ahead, `now` is 10:30:20, and the time to look up below is
    // 10:30.
    now = time + DELAY + (during(CLOCK_AHEAD, time)?.[2] ?? 0);
    if (RESTARTS.includes(time)) {
      // Opening with a time ends runs still marked as running, as a real launch does.
      store.close();
      store = await openTasksDb(runtimeDbPath(config), now);
      scheduler = launch();
    }
    if (EDITS.includes(time)) {
      for (const { id } of tasks) store.updateTask({ ...store.getTask(id)!, updatedAt: now });
    }
    await scheduler.checkSchedules();
    for (const task of isAway ? [] : tasks) {
      let at = now - DELAY;
      // The app's clock decides what is due. With the clock a day ahead, the hourly task runs on
      // 10 February for 10:00 UTC on the 11th. The true 11th adds the same name again, so the set
      // still expects one run.
      if (due.has(named(task, at))) expected.add(named(task, at));
      if (!wasAway) continue;
      // Steps back to the latest due time, the only one shown as missed. After the night of 3
      // February, the look at 07:30 goes back to 01:30 UTC, which is 02:30 in Stockholm. The
      // search ends because each task has a due time before the first absence.
      while (!due.has(named(task, at))) at -= HOUR / 2;
      const shown = store.getTask(task.id)?.missed?.at;
      // If that time did run, nothing may be shown as missed.
      assert.equal(shown, expected.has(named(task, at)) ? undefined : at, named(task, at));
    }
    wasAway = isAway;
  }
  // `ran` is a list, so a time that ran twice fails here, as does one that was lost or never due.
  assert.deepEqual(ran.toSorted(), [...expected].sort());
});
