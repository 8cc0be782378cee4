// Converts between instants and the wall clock of a time zone. A wall time is written as the instant
// that its date and time would be in UTC, so that wall times can be added and subtracted.

const MINUTE_MS = 60_000;
export const DAY_MS = 24 * 60 * MINUTE_MS;

/** By zone. Making a formatter takes far longer than using one. */
const formatters = new Map<string, Intl.DateTimeFormat>();

function wallFormatter(timeZone: string): Intl.DateTimeFormat {
  const formatter =
    formatters.get(timeZone) ??
    new Intl.DateTimeFormat("en-US", {
      timeZone,
      hourCycle: "h23",
      year: "numeric",
      month: "numeric",
      day: "numeric",
      hour: "numeric",
      minute: "numeric",
      second: "numeric",
    });
  formatters.set(timeZone, formatter);
  return formatter;
}

export function isTimeZone(name: string): boolean {
  try {
    wallFormatter(name);
    return true;
  } catch {
    return false;
  }
}

/** The wall time that the zone's clocks show at the instant, in whole seconds. */
export function wallAsUtc(zone: string, instant: number): number {
  const parts = wallFormatter(zone).formatToParts(instant);
  const of = (field: string) => Number(parts.find(({ type }) => type === field)?.value);
  return Date.UTC(of("year"), of("month") - 1, of("day"), of("hour"), of("minute"), of("second"));
}

const offsetAt = (zone: string, instant: number) =>
  wallAsUtc(zone, instant) - Math.floor(instant / 1000) * 1000;

/** When the wall time happens: the first time if it repeats, the end of the gap if it is skipped. */
export const instantOf = (zone: string, wall: number): number =>
  exactInstantOf(zone, wall) ?? endOfGap(zone, wall);

/** Like `instantOf`, but null for a wall time that the clocks skip. */
export const exactInstantOf = (zone: string, wall: number): number | null =>
  candidatesFor(zone, wall).find((instant) => wallAsUtc(zone, instant) === wall) ?? null;

/** The wall time's instant by the offsets of the day before and the day after, earliest first. */
function candidatesFor(zone: string, wall: number): [number, number] {
  const [before, after] = [offsetAt(zone, wall - DAY_MS), offsetAt(zone, wall + DAY_MS)];
  return [wall - Math.max(before, after), wall - Math.min(before, after)];
}

/** A binary search for the first whole minute on the later offset. */
function endOfGap(zone: string, wall: number): number {
  let [low, high] = candidatesFor(zone, wall);
  const laterOffset = offsetAt(zone, high);
  while (high - low > MINUTE_MS) {
    const middle = low + Math.max(1, Math.floor((high - low) / MINUTE_MS / 2)) * MINUTE_MS;
    if (offsetAt(zone, middle) === laterOffset) high = middle;
    else low = middle;
  }
  return high;
}
