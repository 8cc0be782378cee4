/*
 * Tests which schedules are accepted and at which instants they fall due, above all where clocks
 * change. Hand-written cases go through parseSchedule and then dueTimes, which steps
 * nextOccurrence through a window, and are compared with fixed UTC instants. The last test takes
 * its expected instants from secondOpinion instead, which derives them with Temporal.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Temporal } from "@js-temporal/polyfill";
import { nextOccurrence, parseSchedule, type Schedule } from "./schedule.ts";

const timezone = "Europe/Stockholm";
const EVERY_DAY = [0, 1, 2, 3, 4, 5, 6];
const daily = { kind: "daily", time: "02:30", timezone } as const;
const hourly = { kind: "hourly", minute: 0, days: EVERY_DAY, from: 2, to: 4, timezone } as const;
const monthly = (...dates: (number | "last")[]) => ({ ...daily, kind: "monthly", dates }) as const;

function dueTimes(schedule: Schedule, from: number, to: number): number[] {
  const times = [];
  // The window includes `from` but not `to`. Searching again one millisecond after a hit keeps the
  // same instant from being returned for ever.
  for (let at = nextOccurrence(schedule, from); at < to; at = nextOccurrence(schedule, at + 1)) {
    times.push(at);
  }
  return times;
}

test("a schedule keeps only its own fields, and one that breaks a rule is refused", () => {
  assert.deepEqual(parseSchedule({ ...daily, days: [1], note: "x" }), daily);
  for (const schedule of [hourly, monthly(31, "last"), { ...daily, kind: "weekly", days: [0] }]) {
    assert.deepEqual(parseSchedule(schedule), schedule);
  }
  for (const bad of [
    ...["24:00", "7:30", "07:60"].map((time) => ({ ...daily, time })),
    ...[[1, 1], [], [7]].map((days) => ({ ...hourly, days })),
    ...[60, 1.5, "5"].map((minute) => ({ ...hourly, minute })),
    ...[monthly(0), monthly(32), monthly(), { ...hourly, from: 10, to: 9 }],
    ...["Mars/Olympus", "", undefined].map((timezone) => ({ ...daily, timezone })),
    ...[{ ...daily, kind: "yearly" }, null, [], "daily"],
  ]) {
    assert.equal(parseSchedule(bad), null, JSON.stringify(bad));
  }
});

// In the first case 02:30 doesn't exist on 29 March, so it is due at 03:00 summer time, which is
// 01:00 UTC. A day later 02:30 is 00:30 UTC.
for (const [what, schedule, from, expected] of [
  ["a skipped time moves to the gap's end", daily, "03-29", ["03-29T01:00", "03-30T00:30"]],
  ["a repeated time is due once", daily, "10-25", ["10-25T00:30", "10-26T01:30"]],
  ["a skipped hour is left out", hourly, "03-29", ["03-29T01:00", "03-29T02:00", "03-30T00:00"]],
  ["a repeated hour is due once", hourly, "10-25", ["10-25T00:00", "10-25T02:00", "10-25T03:00"]],
  [
    "the 31st is a short month's last day",
    monthly(31, "last"),
    "02-01",
    ["02-28T01:30", "03-31T00:30", "04-30T00:30"],
  ],
  ["the longest wait is found", monthly(1), "01-01", ["01-01T01:30", "02-01T01:30"]],
  [
    "a weekday is the zone's",
    { kind: "weekdays", time: "08:00", timezone: "Pacific/Auckland" },
    "06-05",
    ["06-07T20:00"],
  ],
] as const) {
  test(what, () => {
    // A bare date parses as midnight UTC, and the millisecond added to the last expected instant
    // lets that instant itself be found.
    const instants = expected.map((time) => Date.parse(`2026-${time}Z`));
    const found = dueTimes(
      parseSchedule(schedule)!,
      Date.parse(`2026-${from}`),
      instants.at(-1)! + 1,
    );
    assert.deepEqual(found, instants);
  });
}

/** The due times of one date, as the other library works them out. */
function secondOpinion(schedule: Schedule, date: Temporal.PlainDate): number[] {
  // Temporal counts Monday as 1 and Sunday as 7; the remainder turns Sunday into 0, as schedules
  // have it.
  const weekday = date.dayOfWeek % 7;
  if ("days" in schedule && !schedule.days.includes(weekday)) return [];
  // Monthly dates aren't checked here, since the caller's monthly schedule lists the very days
  // that it passes in.
  if (schedule.kind === "weekdays" && date.dayOfWeek > 5) return [];
  const isHourly = schedule.kind === "hourly";
  // These hours must match the 0 to 4 of the hourly schedule in the test below.
  const times = isHourly
    ? [0, 1, 2, 3, 4].map((hour) => ({ hour, minute: schedule.minute }))
    : [schedule.time];
  return times.flatMap((time) => {
    const wall = date.toPlainDateTime(time);
    // For a repeated time "earlier" gives the first of the two. For a skipped one it gives an
    // instant before the gap: 02:30 in Stockholm becomes 01:30, so the next transition is the
    // gap's end. With "later" it would be the following clock change.
    const zoned = wall.toZonedDateTime(schedule.timezone, { disambiguation: "earlier" });
    if (zoned.toPlainDateTime().equals(wall)) return zoned.epochMilliseconds;
    return isHourly ? [] : zoned.getTimeZoneTransition("next")!.epochMilliseconds;
  });
}

test("due times agree with another library around each clock change of a year, in every zone", () => {
  const checked = new Set<string>();
  for (const timezone of Intl.supportedValuesOf("timeZone")) {
    const offsetIn = (month: number) =>
      Temporal.ZonedDateTime.from({ year: 2026, month, day: 1, timeZone: timezone }).offset;
    // March is compared as well as July, to catch a zone whose offset differs in early spring but
    // not in summer.
    if ([3, 7].every((month) => offsetIn(month) === offsetIn(1))) continue;
    let change = Temporal.ZonedDateTime.from(`2026-01-01[${timezone}]`).getTimeZoneTransition(
      "next",
    );
    for (; change?.year === 2026; change = change.getTimeZoneTransition("next")) {
      const dates = [-2, -1, 0, 1].map((days) => change!.toPlainDate().add({ days }));
      const [from, to] = [
        change.epochMilliseconds - 24 * 3_600_000,
        change.epochMilliseconds + 20 * 3_600_000,
      ];
      // Half an hour before the change and, by the old clock, a quarter of an hour after it.
      const before = change.subtract({ minutes: 30 }).toPlainTime();
      // In Stockholm these are 01:30 and 02:15 in spring, when 02:15 is skipped, and 02:30 and
      // 03:15 in autumn, when 02:30 comes twice.
      const [early = "", time = ""] = [before, before.add({ minutes: 45 })].map((one) =>
        one.toString().slice(0, 5),
      );
      for (const schedule of [
        { kind: "daily", time: early, timezone },
        { kind: "weekdays", time, timezone },
        { kind: "weekly", days: [0, 6], time, timezone },
        { kind: "monthly", dates: dates.map(({ day }) => day), time, timezone },
        { kind: "hourly", minute: 15, days: EVERY_DAY, from: 0, to: 4, timezone },
      ] satisfies Schedule[]) {
        const expected = dates
          .flatMap((date) => secondOpinion(schedule, date))
          .filter((at) => at >= from && at < to);
        assert.deepEqual(dueTimes(schedule, from, to), expected, JSON.stringify(schedule));
        for (const at of expected) assert.equal(nextOccurrence(schedule, at), at, timezone);
      }
      checked.add(timezone);
    }
  }
  // Fails if the loop passed over these zones without checking them. Lord Howe shifts its clocks
  // by only half an hour.
  assert.ok(checked.has("America/New_York") && checked.has("Australia/Lord_Howe"));
});
