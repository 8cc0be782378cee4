import { fieldsOf } from "@ombrelay/foundation/values/plain-object";

const MAX_RECORDS = 50;

/** The records that the window posted in one request, still unchecked. Any excess is ignored. */
export function postedRecords(body: unknown): unknown[] {
  const { records } = fieldsOf(body);
  return Array.isArray(records) ? records.slice(0, MAX_RECORDS) : [];
}
