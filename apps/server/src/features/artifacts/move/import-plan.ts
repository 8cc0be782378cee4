// Sorts a moved page's stored documents into the batches in which the cloud takes them as records.
import { KIB } from "@ombrelay/foundation/values/amounts";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import type { MovePage } from "./bundle-page.ts";
import { jsonInBytes } from "./json.ts";
import { recordTargetFor } from "./page-data.ts";

const BATCH_RECORDS = 500;
/** The cloud takes 1 MiB; the rest is room for the keys and the envelope. */
const BATCH_BYTES = 768 * KIB;
const RECORD_MAX_BYTES = 256 * KIB;
const BYTES_AROUND_A_RECORD = 64;

export type MoveRecord = { collection: string; key: string; data: object };

/** `unmapped` and `tooLarge` count the documents that stay behind. */
export type MoveImportPlan = { batches: MoveRecord[][]; unmapped: number; tooLarge: number };

export function planMoveImport(page: MovePage, ownerId: string): MoveImportPlan {
  const plan: MoveImportPlan = { batches: [], unmapped: 0, tooLarge: 0 };
  let batch: MoveRecord[] = [];
  let batchBytes = 0;
  for (const [path, bytes] of [...page.documents].sort(([a], [b]) => a.localeCompare(b))) {
    const target = page.data && recordTargetFor(page.data, path, ownerId);
    const data = target && jsonInBytes(bytes);
    if (!target || !isRecord(data)) plan.unmapped += 1;
    else if (bytes.length > RECORD_MAX_BYTES) plan.tooLarge += 1;
    else {
      const size = bytes.length + target.key.length + BYTES_AROUND_A_RECORD;
      if (batch.length === BATCH_RECORDS || batchBytes + size > BATCH_BYTES)
        [batch, batchBytes] = [[], 0];
      if (batch.length === 0) plan.batches.push(batch);
      batch.push({ ...target, data });
      batchBytes += size;
    }
  }
  return plan;
}

/** How many of the page's documents have a place in the cloud. */
export const movableRecords = ({ data, documents }: MovePage): number =>
  [...documents.keys()].filter((path) => data && recordTargetFor(data, path, "")).length;

export const hasPerPersonRecords = ({ data, documents }: MovePage): boolean =>
  documents.keys().some((path) => path.startsWith("data/users/")) ||
  (data?.rules.values().some((rule) => rule === "own") ?? false);
