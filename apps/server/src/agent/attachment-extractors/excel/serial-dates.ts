// Excel keeps a date as a serial: the days since its epoch, with the time of day as the fraction.
import type { DateFormat, DurationFormat } from "./cell-styles.ts";

/** Two days before 1900: Excel counts from 1, and counts a 29 February 1900 that never was. */
const EPOCH_1900 = Date.UTC(1899, 11, 30);
const EPOCH_1904 = Date.UTC(1904, 0, 1);
const YEAR_10000 = Date.UTC(10_000, 0, 1);

/** The serial's text to the nearest second; undefined where Excel shows no date either. */
export function dateOfSerial(
  serial: number,
  date1904: boolean,
  format: DateFormat,
): string | undefined {
  if (serial < 0 && format.shows !== "duration") return undefined;
  const moment = (date1904 ? EPOCH_1904 : EPOCH_1900) + secondsOf(serial) * 1000;
  if (moment >= YEAR_10000) return undefined;
  if (format.shows === "duration") return durationOf(serial, format);
  const iso = new Date(moment).toISOString();
  const [day, time] = [iso.slice(0, 10), iso.slice(11, 19)];
  if (format.shows === "time" || serial < 1) return time;
  return Number.isInteger(serial) ? day : `${day} ${time}`;
}

/** A duration is cut to its last unit, not rounded to it. */
function durationOf(days: number, format: DurationFormat): string {
  const seconds = secondsOf(days);
  const units = [padded(seconds / 3600, format.hourDigits)];
  if (format.minutes) units.push(padded((seconds / 60) % 60, 2));
  if (format.seconds) units.push(padded(seconds % 60, 2));
  return (days < 0 && seconds > 0 ? "-" : "") + units.join(":");
}

const secondsOf = (days: number) => Math.round(Math.abs(days) * 86_400);

const padded = (value: number, digits: number) => String(Math.floor(value)).padStart(digits, "0");
