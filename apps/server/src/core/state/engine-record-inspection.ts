// Reads the engine's record for diagnostics, without creating a folder, file or table and without
// loading an oversized row.
import { existsSync } from "node:fs";
import { DatabaseSync } from "node:sqlite";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import type { ServerConfig } from "../config/server-config.ts";
import {
  APP_RUNTIME_CONFIG_ID,
  normalizeRuntimeConfig,
  RUNTIME_TABLE,
  type RuntimeOpencodeConfig,
} from "./engine-record.ts";
import { runtimeDbPath } from "./runtime-database.ts";

export type RuntimeInspectionStatus =
  "database-missing" | "table-missing" | "unreadable" | "row-missing" | "invalid-row" | "available";

/**
 * `config` is empty for every status but `available`, so only the status tells a missing record
 * from an empty one.
 */
type Inspection = { status: RuntimeInspectionStatus; config: RuntimeOpencodeConfig };
type InspectionOptions = { maxBytes?: number; signal?: AbortSignal };

const DEFAULT_MAX_BYTES = 1024 * 1024;
const MAX_VALUES = 20_000;
const MAX_DEPTH = 32;

/** The read is synchronous, so the signal is only checked at the start. */
export async function inspectRuntimeOpencodeConfigState(
  config: ServerConfig,
  { maxBytes = 0, signal }: InspectionOptions = {},
): Promise<Inspection> {
  signal?.throwIfAborted();
  const path = runtimeDbPath(config);
  // Must come before the open, since a read-only open of a missing file throws and would count as
  // `unreadable`.
  if (!existsSync(path)) return { status: "database-missing", config: {} };
  // Zero, a negative number, a fraction or NaN gives the default, so leaving `maxBytes` out means
  // 1 MiB.
  const limit = Number.isSafeInteger(maxBytes) && maxBytes > 0 ? maxBytes : DEFAULT_MAX_BYTES;
  try {
    return judge(readRow(path, limit));
  } catch (error) {
    // SQLite names a missing table only in the message, its error code being a general one. Any
    // other failure, from opening to judging, is `unreadable`.
    const hasNoTable = String(error).toLowerCase().includes("no such table");
    return { status: hasNoTable ? "table-missing" : "unreadable", config: {} };
  }
}

export const inspectRuntimeOpencodeConfig = async (
  config: ServerConfig,
  options?: InspectionOptions,
): Promise<RuntimeOpencodeConfig> =>
  (await inspectRuntimeOpencodeConfigState(config, options)).config;

/** The row's text, or null for one above the limit; `undefined` without a row. */
function readRow(path: string, limit: number): unknown {
  const sqlite = new DatabaseSync(path, { readOnly: true });
  try {
    // `octet_length` counts bytes, where `length` would count characters. Without an ELSE a longer
    // text turns into NULL inside SQLite and never reaches JavaScript. The limit is bound first,
    // as its placeholder comes first.
    const row = sqlite
      .prepare(
        `SELECT CASE WHEN octet_length(config_json) <= ? THEN config_json END AS text
         FROM ${RUNTIME_TABLE} WHERE workspace_id = ?`,
      )
      .get(limit, APP_RUNTIME_CONFIG_ID);
    return row?.text;
  } finally {
    sqlite.close();
  }
}

function judge(text: unknown): Inspection {
  if (text === undefined) return { status: "row-missing", config: {} };
  // An oversized row arrives as null and so ends as `invalid-row`, not as `row-missing`.
  const record = typeof text === "string" ? parsedRecord(text) : undefined;
  return record
    ? { status: "available", config: normalizeRuntimeConfig(record) }
    : { status: "invalid-row", config: {} };
}

function parsedRecord(text: string): Record<string, unknown> | undefined {
  const value = jsonIn(text);
  if (!isRecord(value) || !isBounded(value)) return undefined;
  // The default covers only a record without `mcp`. One that is there must be a map whose entries
  // are all records, or the whole row is invalid.
  const { mcp = {} } = value;
  return isRecord(mcp) && Object.values(mcp).every(isRecord) ? value : undefined;
}

/** Whether the value is small and shallow enough for recursive readers. */
function isBounded(top: unknown): boolean {
  // An explicit stack instead of recursion, so that a deeply nested value can't exhaust the call
  // stack in the very check that should catch it.
  const waiting = [{ value: top, depth: 0 }];
  // Starts at 1 for the top value: `{ a: [0, 0] }` counts 4, with the list and its two items.
  let values = 1;
  for (let item = waiting.pop(); item; item = waiting.pop()) {
    const { value, depth } = item;
    if (depth > MAX_DEPTH) return false;
    if (typeof value !== "object" || value === null) continue;
    for (const child of Object.values(value)) {
      // Counting before the push keeps the stack itself within the limit.
      if (++values > MAX_VALUES) return false;
      waiting.push({ value: child, depth: depth + 1 });
    }
  }
  return true;
}
