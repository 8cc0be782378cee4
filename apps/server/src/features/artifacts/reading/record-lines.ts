// The records that people saved on a page, as lines of text within a cap.
import { KIB } from "@ombrelay/foundation/values/amounts";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { oneLine, stripInvisible } from "./visible-text.ts";

export const RECORDS_CAP_BYTES = 60 * KIB;
export const NAME_LIMIT = 80;
export const SOMEONE_WHO_LEFT = "someone who has left the organization";

type Collection = {
  name: string;
  count: number;
  records: unknown[];
  rule?: unknown;
  one?: unknown;
};

export function recordLines(collections: unknown[]): string[] {
  const lines: string[] = [];
  let size = 0;
  let inOtherCollections = 0;

  function take(line: string, { pastCap = false } = {}): boolean {
    // Sizes are UTF-8 bytes, not characters, and the extra 1 leaves room for a line break after
    // each line.
    const grown = size + Buffer.byteLength(line) + 1;
    if (grown > RECORDS_CAP_BYTES && !pastCap) return false;
    size = grown;
    lines.push(line);
    return true;
  }

  for (const collection of collections.filter(holdsRecords)) {
    // A collection whose heading doesn't fit is left out whole, but the loop goes on, since the
    // heading of a later one may be shorter and still fit.
    if (!take(headOf(collection))) {
      inOtherCollections += collection.count;
      continue;
    }
    // Starts from the stated count, not from the length of the array, so that records which
    // weren't delivered or are skipped below are reported too. With a count of 10 and 4 records,
    // one of them without usable data, 3 lines are followed by "[7 more records not shown]".
    let rest = collection.count;
    for (const record of collection.records.map(fieldsOf)) {
      if (!isRecord(record.data)) continue;
      if (!take(lineOf(record))) break;
      rest--;
    }
    if (rest > 0) take(`[${counted(rest, "more ")} not shown]`, { pastCap: true });
  }
  if (inOtherCollections === 0) return lines;
  return [...lines, `[${counted(inOtherCollections, "more ")} in other collections not shown]`];
}

function holdsRecords(value: unknown): value is Collection {
  const { name, count, records } = fieldsOf(value);
  const isCounted = typeof count === "number" && count >= 1;
  return typeof name === "string" && isCounted && Array.isArray(records);
}

const counted = (count: number, more = "") => `${count} ${more}record${count === 1 ? "" : "s"}`;

function headOf({ name, rule, one, count }: Collection): string {
  const words =
    typeof rule === "string" ? oneLine(rule, 20) + (one === true ? ", one each" : "") : "unknown";
  return `Records in ${JSON.stringify(oneLine(name, 64))} (rule ${words}, ${counted(count)}):`;
}

/**
 * Stringifying escapes line breaks inside the data, which keeps a record on one line, and drops
 * the key when it is undefined. Stripping comes last so that it also reaches text nested deep in
 * the data.
 */
const lineOf = ({ createdBy, createdAt, key, data }: Record<string, unknown>) =>
  stripInvisible(
    JSON.stringify({
      by: authorOf(createdBy),
      at: oneLine(createdAt, 40),
      key: typeof key === "string" ? oneLine(key, 1000) : undefined,
      data,
    }),
  );

/**
 * A usable name wins over both flags, and erased wins over left. A missing, blank or non-string
 * name becomes empty in oneLine and falls through to the substitutes.
 */
function authorOf(author: unknown): string {
  const { name, erased, left } = fieldsOf(author);
  const nameless = left === true ? SOMEONE_WHO_LEFT : "an unknown member";
  return oneLine(name, NAME_LIMIT) || (erased === true ? "an erased member" : nameless);
}
