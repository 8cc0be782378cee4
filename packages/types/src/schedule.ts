// When a scheduled task is due, on the wall clock of its own time zone. The server and the window's
// page both use this, so they name the same times.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { DAY_MS, exactInstantOf, instantOf, isTimeZone, wallAsUtc } from "./wall-clock.ts";

/** `days` are weekdays, 0 for Sunday; `time` is "HH:MM"; `from` and `to` are hours, both included. */
export type Schedule = { timezone: string } & (
  | { kind: "hourly"; minute: number; days: number[]; from: number; to: number }
  | { kind: "daily" | "weekdays"; time: string }
  | { kind: "weekly"; days: number[]; time: string }
  | { kind: "monthly"; dates: (number | "last")[]; time: string }
);

/** A month and a day: the longest that any valid schedule waits. */
const DAYS_SEARCHED = 33;
export const LONGEST_WAIT_MS = DAYS_SEARCHED * DAY_MS;

const TIME = /^([01]\d|2[0-3]):[0-5]\d$/;

/** The value as a schedule without unknown keys; null when it isn't a valid one. */
export function parseSchedule(value: unknown): Schedule | null {
  const { kind, timezone, time, minute, days, from, to, dates } = fieldsOf(value);
  if (typeof timezone !== "string" || !isTimeZone(timezone)) return null;
  if (kind === "hourly") {
    const hasHours = isWhole(from, 0, 23) && isWhole(to, from, 23);
    const isValid = hasHours && isWhole(minute, 0, 59) && isSetOf(days, isWeekday);
    return isValid ? { kind, minute, days, from, to, timezone } : null;
  }
  if (typeof time !== "string" || !TIME.test(time)) return null;
  if (kind === "daily" || kind === "weekdays") return { kind, time, timezone };
  if (kind === "weekly" && isSetOf(days, isWeekday)) return { kind, days, time, timezone };
  if (kind === "monthly" && isSetOf(dates, isDate)) return { kind, dates, time, timezone };
  return null;
}

/** The first instant at or after `from` at which the schedule is due. */
export function nextOccurrence(schedule: Schedule, from: number): number {
  // A moment earlier, since a skipped time late in a day moves to the first minute of the next.
  const firstDay = Math.floor(wallAsUtc(schedule.timezone, from - 1) / DAY_MS) * DAY_MS;
  for (let later = 0; later < DAYS_SEARCHED; later += 1) {
    for (const instant of instantsOn(schedule, firstDay + later * DAY_MS)) {
      if (instant >= from) return instant;
    }
  }
  throw new Error("a valid schedule always has an occurrence within a month");
}

/** The due instants of one calendar day, earliest first. `day` is the wall time of its midnight. */
function* instantsOn(schedule: Schedule, day: number): Generator<number> {
  if (!runsOn(schedule, new Date(day))) return;
  const wallAt = (hour: number, minute: number) => day + (hour * 60 + minute) * 60_000;
  if (schedule.kind !== "hourly") {
    const { timezone, time } = schedule;
    yield instantOf(timezone, wallAt(Number(time.slice(0, 2)), Number(time.slice(3))));
    return;
  }
  for (let hour = schedule.from; hour <= schedule.to; hour += 1) {
    // An hour that the clocks skip is left out: moved, it would run twice within half an hour.
    const instant = exactInstantOf(schedule.timezone, wallAt(hour, schedule.minute));
    if (instant !== null) yield instant;
  }
}

function runsOn(schedule: Schedule, day: Date): boolean {
  const weekday = day.getUTCDay();
  if ("days" in schedule) return schedule.days.includes(weekday);
  if (schedule.kind !== "monthly") return schedule.kind === "daily" || isWhole(weekday, 1, 5);
  const last = new Date(Date.UTC(day.getUTCFullYear(), day.getUTCMonth() + 1, 0)).getUTCDate();
  return schedule.dates.some(
    (date) => day.getUTCDate() === (date === "last" ? last : Math.min(date, last)),
  );
}

const isWhole = (value: unknown, least: number, most: number): value is number =>
  typeof value === "number" && Number.isInteger(value) && value >= least && value <= most;

const isWeekday = (value: unknown): value is number => isWhole(value, 0, 6);

const isDate = (value: unknown): value is number | "last" =>
  value === "last" || isWhole(value, 1, 31);

const isSetOf = <Item>(list: unknown, isItem: (item: unknown) => item is Item): list is Item[] =>
  Array.isArray(list) &&
  list.length > 0 &&
  new Set(list).size === list.length &&
  list.every(isItem);
