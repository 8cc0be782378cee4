/*
 * Checks when tasks start, which due times are recorded as missed, and what outlasts a relaunch, a
 * changed clock or a damaged store. The tests move the desk's clock, have the schedules checked at
 * that moment with `lookAt`, and read back the task's runs and missed time. A run stays going
 * until the engine emits an event for its chat, its limit passes or a relaunch ends it. Chats are
 * numbered in the order in which runs open them, so "chat2" belongs to the second run that got
 * one.
 */
import assert from "node:assert/strict";
import { mkdir, rmdir } from "node:fs/promises";
import { DatabaseSync } from "node:sqlite";
import { test } from "node:test";
import type { TaskIdentity } from "@ombrelay/types/scheduled-tasks";
import { runtimeDbPath } from "../../core/state/runtime-database.ts";
import { until } from "../../testing/until.ts";
import type { TaskChange } from "./operations.ts";
import { at, DAILY, MINUTE, openTaskDesk, type TaskDesk } from "./testing/task-desk.ts";

const DAY = 24 * 60 * MINUTE;
const hourly = {
  kind: "hourly" as const,
  minute: 0,
  days: [0, 1, 2, 3, 4, 5, 6],
  from: 0,
  to: 23,
  timezone: "UTC",
};

function inDatabase({ config }: TaskDesk, sql: string) {
  // `using` closes this second connection on return, so it holds nothing open when the server goes
  // on with the same file.
  using database = new DatabaseSync(runtimeDbPath(config));
  database.exec(sql);
}

// The last two columns are the due time that ran and the one that was missed. Exactly five minutes
// late is still in time because the scheduler compares with `>`; one second more is too late. In
// the last row 09:00 is ten minutes past, so it is missed, and the hundreds of hours before it
// leave no trace.
for (const [what, schedule, now, ran, missed] of [
  ["before its time a task waits", DAILY, at("07:59:59")],
  ["five minutes late it runs", DAILY, at("08:05"), at("08:00")],
  ["any later it is missed", DAILY, at("08:05:01"), undefined, at("08:00")],
  [
    "after weeks away only the latest time counts",
    hourly,
    at("09:10") + 40 * DAY,
    undefined,
    at("09:00") + 40 * DAY,
  ],
] as const) {
  test(what, async (t) => {
    const desk = await openTaskDesk(t);
    desk.now = at("07:30");
    const { id } = await desk.create({ schedule });
    // Two checks are asked for at the same moment. They must not overlap, or both could find the
    // time unclaimed; the exact list of occurrences below would show a second run.
    await Promise.all([desk.lookAt(now), desk.service.wake()]);
    const task = await desk.task(id);
    assert.deepEqual(
      task.runs.map(({ occurrence }) => occurrence),
      ran ? [ran] : [],
    );
    assert.deepEqual(task.missed, missed ? { at: missed, reason: "app_closed" } : null);
    assert.equal(task.attention, missed !== undefined);
    assert.ok(task.nextRun! > now);
  });
}

test("a launch ends the run that a crash left going, and doesn't run its time again", async (t) => {
  const desk = await openTaskDesk(t);
  const { id } = await desk.create({ schedule: DAILY });
  await desk.lookAt(at("08:00"));
  await desk.relaunch();
  // 08:00 is one minute past and still in time, so what stops a second run is that the first one
  // already stands for this time.
  await desk.lookAt(at("08:01"));
  const { runs, missed } = await desk.task(id);
  assert.deepEqual(
    runs.map((run) => [run.status, run.failureCode]),
    [["failed", "app_closed"]],
  );
  assert.equal(missed, null);
});

test("beside another server that runs the tasks, this one leaves them and their runs alone", async (t) => {
  let isTaken = false;
  const desk = await openTaskDesk(t, {}, { areTasksTaken: async () => isTaken });
  const { id } = await desk.create({ schedule: DAILY });
  await desk.runNow(id);
  // From here another server holds the tasks. Relaunching, checking and stopping must neither end
  // the run that is going nor claim 08:00.
  isTaken = true;
  await desk.relaunch();
  await desk.lookAt(at("08:00"));
  await desk.service.stop();
  await desk.relaunch();

  const { runs, missed } = await desk.task(id);
  assert.deepEqual([runs.map(({ status }) => status), missed], [["running"], null]);
  isTaken = false; // that server has crashed, and this one goes on
  await desk.lookAt(at("08:01"));
  // The second run is the one due at 08:00, one minute late. It could start only because the run
  // left going was ended first; otherwise the time would have been claimed as
  // "previous_run_running".
  assert.equal((await desk.task(id)).runs.length, 2);
});

test("a run that a crash cut off while it was being started is kept as a failed one", async (t) => {
  // A promise that never settles holds the run in the middle of its start.
  const renewMcpToken = t.mock.fn(() => new Promise<never>(() => {}));
  const desk = await openTaskDesk(t, { renewMcpToken });
  const { id } = await desk.create({ schedule: DAILY });
  // Not awaited, since this check hangs with the start. The wait below makes sure the start has
  // got as far as the token before the relaunch.
  void desk.lookAt(at("08:00"));
  await until(() => renewMcpToken.mock.callCount() === 1);
  await desk.relaunch();
  await desk.lookAt(at("08:01"));
  const { missed, runs } = await desk.task(id);
  assert.deepEqual([missed, runs.map(({ failureCode }) => failureCode)], [null, ["app_closed"]]);
});

test("a missed time is shown until it is dismissed", async (t) => {
  const desk = await openTaskDesk(t);
  const { id } = await desk.create({ schedule: DAILY });
  await desk.lookAt(at("08:06"));
  assert.ok((await desk.task(id)).missed);
  await desk.service.use((tasks) => tasks.dismissMissed(id));
  // The relaunch shows that the dismissal is in the store and not just in memory.
  await desk.relaunch();
  assert.equal((await desk.task(id)).missed, null);
});

test("a task has one run at a time: a press is refused and a due time is missed", async (t) => {
  const desk = await openTaskDesk(t);
  desk.now = at("07:50");
  const { id } = await desk.create({ schedule: DAILY });
  // Both presses are made before either has finished. The scheduler stores the run with no wait
  // after asking whether one is going, so the second press finds the first one's run.
  const [first, second] = await Promise.allSettled([desk.runNow(id), desk.runNow(id)]);
  assert.equal(first.status, "fulfilled");
  assert.equal(second.status === "rejected" && second.reason.code, "run_in_progress");
  await desk.lookAt(at("08:00"));
  const { runs, missed } = await desk.task(id);
  assert.deepEqual([runs.length, missed?.reason], [1, "previous_run_running"]);

  desk.engine.emit("session.idle", { sessionID: "chat1" });
  const ended = await desk.ended(id);
  // This starts a new run, in "chat2", from the ended one. It leaves the missed time in place,
  // whereas `runNow` further down clears it.
  await desk.service.use((tasks) => tasks.runAgain(ended.id));
  assert.ok((await desk.task(id)).missed, "running a run again leaves the missed time");
  desk.engine.emit("session.idle", { sessionID: "chat2" });
  await desk.ended(id);
  await desk.runNow(id);
  assert.equal((await desk.task(id)).missed, null);
});

test("after the clock was set back, a task's times count again, and none is shown as missed", async (t) => {
  const desk = await openTaskDesk(t);
  const { id } = await desk.create({ schedule: DAILY });
  await desk.lookAt(at("08:00") + 10 * DAY);
  // The clock is now almost ten days behind the time that was claimed last. Unless the check
  // corrects the stored times, 08:00 on the next day would lie before that claim and the second
  // run would not come.
  await desk.lookAt(at("09:00"));
  await desk.relaunch();
  assert.equal((await desk.task(id)).missed, null);
  await desk.lookAt(at("08:00") + DAY);
  assert.equal((await desk.task(id)).runs.length, 2);
});

test("after the clock was set back, the next run is the newest, so its failure needs the member", async (t) => {
  const desk = await openTaskDesk(t);
  await desk.create();
  desk.now = at("08:00") + 60 * DAY;
  const { id } = await desk.create();
  const early = await desk.runNow(id);
  desk.engine.emit("session.idle", { sessionID: "chat1" });
  await desk.ended(id);
  assert.equal((await desk.task(id)).attention, false);
  // The second run starts sixty days before the first by the clock. Sorted by start time it would
  // come last, and the first run's success would hide its failure; the order in which they were
  // started has to decide.
  desk.now = at("08:00");
  const late = await desk.runNow(id);
  desk.engine.emit("session.error", { sessionID: "chat2", error: { message: "No" } });
  await desk.ended(id);
  const { runs, attention } = await desk.task(id);
  assert.deepEqual([runs.map((run) => run.id), attention], [[late.id, early.id], true]);
});

test("nothing is due at a clock that lost its date, and the next time runs once it is right", async (t) => {
  const desk = await openTaskDesk(t);
  const { id } = await desk.create({ schedule: { ...DAILY, time: "00:00" } });
  // This moment is itself midnight in UTC, the task's time of day, so it is the date that must
  // keep it from being due.
  await desk.lookAt(Date.UTC(2000, 0));
  assert.deepEqual((await desk.task(id)).runs, []);
  await desk.lookAt(at("07:00"));
  await desk.lookAt(at("00:00") + DAY);
  assert.equal((await desk.task(id)).runs.length, 1);
});

test("a clock that goes back by a moment after an edit makes no time before the edit due", async (t) => {
  const desk = await openTaskDesk(t);
  const { id } = await desk.create({ schedule: { ...DAILY, time: "18:00" } });
  desk.now = at("08:01");
  await desk.service.use((tasks) => tasks.update(id, { schedule: DAILY }));
  // 08:00 is 59.999 seconds past here and in time for a run. What rules it out is the moment of
  // the edit, which must still count as later than 08:00 after the clock slips back by a
  // millisecond.
  await desk.lookAt(at("08:01") - 1);
  assert.deepEqual((await desk.task(id)).runs, []);
});

test("ended runs keep their times and their order, whatever the clock said", async (t) => {
  const desk = await openTaskDesk(t);
  const { id } = await desk.create();
  // The clock goes back twice, the second time to the year 2000, then forward again. The list must
  // be these times reversed, 09:30 first and 08:00 last, and not sorted by value.
  const times = [at("08:00"), at("09:00"), at("07:30"), Date.UTC(2000, 0), at("09:30")];
  for (const [index, now] of times.entries()) {
    await desk.lookAt(now);
    await desk.runNow(id);
    desk.engine.emit("session.idle", { sessionID: `chat${index + 1}` });
    await desk.ended(id);
  }
  const { runs } = await desk.task(id);
  assert.deepEqual(
    runs.map(({ startedAt }) => startedAt),
    times.toReversed(),
  );
});

test("a run whose limit the computer slept through doesn't cost the task its next time", async (t) => {
  const desk = await openTaskDesk(t);
  const { id } = await desk.create({ schedule: hourly });
  await desk.lookAt(at("08:00"));
  const { runs, missed } = await desk.task(id);
  // The 07:00 run has outlived its limit by 08:00. Its end is recorded before the due times are
  // judged, or 08:00 would be claimed as missed because of a run that is over.
  assert.deepEqual(
    [missed, ...runs.map(({ occurrence, status }) => [occurrence, status])],
    [null, [at("08:00"), "running"], [at("07:00"), "failed"]],
  );
});

// The number is how many runs follow. The first case passes a schedule equal to the old one, which
// must not count as a change; the second keeps the time of day and is still a new schedule.
for (const [what, changes, runs] of [
  ["a new name keeps", [{ name: "Other", schedule: DAILY }], 1],
  ["a new schedule drops", [{ schedule: { ...DAILY, kind: "weekdays" } }], 0],
  ["switching off and on drops", [{ enabled: false }, { enabled: true }], 0],
] as [string, TaskChange[], number][]) {
  test(`${what} a time that is due`, async (t) => {
    const desk = await openTaskDesk(t);
    const { id } = await desk.create({ schedule: DAILY });
    // The clock moves without a check, so the edits reach the task while 08:00 is due and
    // unclaimed.
    desk.now = at("08:01");
    for (const change of changes) await desk.service.use((tasks) => tasks.update(id, change));
    await desk.service.wake();
    assert.equal((await desk.task(id)).runs.length, runs);
  });
}

test("a time before an edit isn't due either when the edit comes during a check", async (t) => {
  let edit: (() => Promise<unknown>) | undefined;
  const desk = await openTaskDesk(t, {
    async identity() {
      const now = edit;
      // Cleared before the edit runs, so that asking for the identity during the edit doesn't
      // start it again.
      edit = undefined;
      await now?.();
      return { memberId: "ann", organisationId: "org" };
    },
  });
  const { id } = await desk.create({ schedule: { ...DAILY, time: "18:00" } });
  // The check asks for the identity before it goes through the tasks, so this edit lands in the
  // middle of it. By then 08:00 is a minute past, and a new schedule doesn't reach back.
  edit = async () => {
    desk.now += 1;
    await desk.service.use((tasks) => tasks.update(id, { schedule: DAILY }));
  };
  await desk.lookAt(at("08:01"));
  assert.deepEqual((await desk.task(id)).runs, []);
});

test("a task that is switched off while another one starts doesn't run", async (t) => {
  const desk = await openTaskDesk(t, {
    async renewMcpToken() {
      // Tasks are checked newest first, so this runs while the task made last is starting and
      // `later` still waits its turn. The scheduler has to read `later` from the store again; the
      // copy it listed still says enabled.
      await desk.service.use((tasks) => tasks.update(later.id, { enabled: false }));
      return { ok: true };
    },
  });
  const later = await desk.create({ schedule: DAILY });
  await desk.create({ schedule: DAILY });
  await desk.lookAt(at("08:00"));
  assert.deepEqual(
    (await desk.list()).map(({ runs }) => runs.length),
    [1, 0],
  );
});

test("a project on which the engine hangs holds up no other project's tasks", async (t) => {
  const hanging = new Promise<void>(() => {});
  const getReadyForRun = async ({ id }: { id: string }) => (id === "site" ? hanging : undefined);
  const desk = await openTaskDesk(t, {}, { startWaitMs: 20, getReadyForRun });
  desk.now = at("07:30");
  // It has no folder and so belongs to another project than "site". Made first, it is checked
  // second, behind the start that hangs.
  const other = await desk.create({ schedule: hourly, folder: null });
  const { id } = await desk.create({ schedule: hourly });
  await desk.lookAt(at("08:00"));
  await until(async () => (await desk.task(other.id)).runs[0]?.sessionId);
  await desk.lookAt(at("08:05"));
  assert.equal((await desk.ended(id)).failure, "The engine was not ready in time");
});

test("a task whose member signs out while another one starts is left for their return", async (t) => {
  const ann = { memberId: "ann", organisationId: "org" };
  let identity: TaskIdentity | null = ann;
  const desk = await openTaskDesk(t, {
    identity: async () => identity,
    async renewMcpToken() {
      // The member leaves while the newer task starts. The scheduler asks for the identity again
      // before it starts `later`, and leaves 08:00 unclaimed.
      identity = null;
      return { ok: false, reason: "signed_out" };
    },
  });
  const later = await desk.create({ schedule: DAILY });
  const first = await desk.create({ schedule: DAILY });
  await desk.lookAt(at("08:00"));
  identity = ann;
  assert.equal((await desk.task(first.id)).runs.length, 1);
  assert.deepEqual((await desk.task(later.id)).runs, []);
  // Four minutes late is in time, so the unclaimed 08:00 runs after all.
  await desk.lookAt(at("08:04"));
  // Starting that run called `renewMcpToken`, which signed the member out again, so the identity
  // is put back before the task is read.
  identity = ann;
  assert.equal((await desk.task(later.id)).runs[0]?.occurrence, at("08:00"));
});

test("only the signed-in member's tasks are seen, changed and run", async (t) => {
  const own = { memberId: "ann", organisationId: "org" };
  let identity: TaskIdentity | null = own;
  const desk = await openTaskDesk(t, { identity: async () => identity });
  // The given `memberId` has no say: the task belongs to "ann", who is signed in, as her run and
  // the last check show.
  const { id } = await desk.create({ schedule: DAILY, memberId: "somebody else" });
  const run = await desk.runNow(id);
  // The loop assigns the outer `identity`, which the hook reads: another member, the same member
  // in another organisation, and nobody.
  for (identity of [{ ...own, memberId: "bo" }, { ...own, organisationId: "other" }, null]) {
    await desk.lookAt(at("08:00"));
    assert.deepEqual(await desk.list(), []);
    assert.equal((await desk.service.runChats("site")).size, 1, "no list shows a run's chat");
    const notFound = { status: 404, code: "scheduled_task_not_found" };
    await assert.rejects(
      desk.service.use((tasks) => tasks.delete(id)),
      notFound,
    );
    await assert.rejects(
      desk.service.use((tasks) => tasks.allowNeeded(run.id)),
      notFound,
    );
  }
  await assert.rejects(desk.create(), { status: 401, code: "signed_out" });
  identity = own;
  await desk.lookAt(at("08:06"));
  // 08:00 is still there to be missed, so the checks under the other identities did not claim it.
  // Lateness is judged before a going run, hence "app_closed".
  assert.deepEqual((await desk.task(id)).missed, { at: at("08:00"), reason: "app_closed" });
});

test("a year of runs costs the task list next to nothing, and it still shows each change", async (t) => {
  const desk = await openTaskDesk(t);
  const { id } = await desk.create();
  // 8760 is the hours of 365 days. "run1" started an hour ago and "run8760" a year ago; the
  // descending order inserts the oldest first, as real runs would have been stored.
  inDatabase(
    desk,
    `WITH RECURSIVE hours(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM hours WHERE n < 8760)
     INSERT INTO scheduled_task_runs (id, task_id, workspace_id, session_id, started_at, ended_at, status)
     SELECT 'run' || n, '${id}', 'site', 'old' || n, ${desk.now} - n * 3600000, ${desk.now}, 'completed'
     FROM hours ORDER BY n DESC`,
  );
  async function cost() {
    // CPU time of this thread, so that waiting or a busy machine doesn't count.
    const before = process.threadCpuUsage();
    await desk.service.use((tasks) => tasks.listAsJson());
    const { user, system } = process.threadCpuUsage(before);
    return user + system;
  }
  const [first, ...later] = [await cost(), await cost(), await cost(), await cost()];
  // The first listing may be dear, but a later one must cost less than a twentieth of it. Taking
  // the least of three keeps one chance pause from failing the test.
  assert.ok(Math.min(...later) < first / 20, `${later} µs after ${first}`);

  await desk.runNow(id);
  assert.equal((await desk.task(id)).runs[0]?.status, "running");
  desk.engine.emit("session.idle", { sessionID: "chat1" });
  await desk.ended(id);
  await desk.service.use((tasks) => tasks.markSeen("run4000"));
  await desk.service.chatDeleted("old5000");
  const shown = await desk.list();
  const { runs } = shown[0]!;
  // The new run is at index 0, so "run4000" is at index 4000 and the total is 8761. The relaunch
  // below then compares what was shown after the changes with a fresh read of the store.
  assert.deepEqual([runs.length, runs[4000]?.seen, runs[5000]?.chatDeleted], [8761, true, true]);
  await desk.relaunch();
  assert.deepEqual(await desk.list(), shown);
});

test("an older or damaged store is read as far as it can be, and the other tasks run", async (t) => {
  const desk = await openTaskDesk(t);
  const sound = await desk.create({ schedule: DAILY, notifyOnComplete: false });
  const damaged = await desk.create({ schedule: DAILY });
  const lost = await desk.create({ schedule: DAILY });
  await desk.service.stop();
  // A missing column stands for an older store. One task gets a schedule that isn't JSON and
  // permissions of the wrong shape, the other a creation time that isn't a number.
  inDatabase(
    desk,
    `ALTER TABLE scheduled_tasks DROP COLUMN notify_on_complete;
     UPDATE scheduled_tasks SET schedule = '{', allowed_permissions = '[1,{"permission":"a"}]' WHERE id = '${damaged.id}';
     UPDATE scheduled_tasks SET created_at = 'never' WHERE id = '${lost.id}'`,
  );
  await desk.relaunch();
  await desk.lookAt(at("08:00"));
  assert.deepEqual(
    (await desk.list()).map((task) => [
      task.id,
      task.schedule,
      task.allowedPermissions,
      task.notifyOnComplete,
      task.runs.length,
    ]),
    [
      [damaged.id, null, [], true, 0],
      [sound.id, DAILY, [], true, 1],
    ],
  );
});

test("a newer version's kind of schedule outlasts an edit by this one", async (t) => {
  const desk = await openTaskDesk(t);
  const { id } = await desk.create({ schedule: DAILY });
  const rewrite = async (from: string, to: string) => {
    await desk.service.stop();
    // Changes the kind inside the stored text. Turning it back later gives DAILY again only if the
    // edit of the name left that text alone, although it was read as null.
    inDatabase(desk, `UPDATE scheduled_tasks SET schedule = replace(schedule, '${from}', '${to}')`);
    await desk.relaunch();
  };
  await rewrite("daily", "yearly");
  await desk.service.use((tasks) => tasks.update(id, { name: "Still here" }));
  assert.equal((await desk.task(id)).schedule, null);
  await rewrite("yearly", "daily");
  assert.deepEqual((await desk.task(id)).schedule, DAILY);
});

test("a store that can't be opened fails the start but no chat's deletion, and is tried again", async (t) => {
  const desk = await openTaskDesk(t);
  // A directory where the database file belongs makes opening it fail. Once it is removed, the
  // next listing opens the store with no new start.
  await mkdir(runtimeDbPath(desk.config), { recursive: true });
  await assert.rejects(desk.service.start());
  await desk.service.chatDeleted("chat1");
  await rmdir(runtimeDbPath(desk.config));
  assert.deepEqual(await desk.list(), []);
});

test("a due time whose start throws is kept as a failed run", async (t) => {
  const desk = await openTaskDesk(t);
  desk.engine.answers["POST /session"] = () => Response.json({}, { status: 500 });
  const { id } = await desk.create({ schedule: DAILY });
  await desk.lookAt(at("08:00"));
  const { failureCode, failure, occurrence } = await desk.ended(id);
  assert.deepEqual(
    [failureCode, failure, occurrence],
    ["engine_unavailable", "OpenCode could not make the chat", at("08:00")],
  );
  // The failed start must not leave its event stream to the engine open.
  assert.equal(desk.engine.streams.size, 0);
});
