/*
 * Takes one temporary server through the inspection's failure states in order, each step building
 * on what the one before left in the folder. A table of records then checks which stored shapes
 * count as available: each is written through `runtimeRows`, inspected and compared by status. The
 * limits on bytes, depth and number of values are tested on both sides of their edge.
 */
import assert from "node:assert/strict";
import { readdir, writeFile } from "node:fs/promises";
import { test } from "node:test";
import { APP_RUNTIME_CONFIG_ID, runtimeRows } from "./engine-record.ts";
import { inspectRuntimeOpencodeConfigState } from "./engine-record-inspection.ts";
import { openRuntimeSqliteDatabase, runtimeDbPath } from "./runtime-database.ts";
import { temporaryServer } from "./testing/temporary-server.ts";

test("an inspection makes nothing and says what is missing", async (t) => {
  const { config, folder } = await temporaryServer(t);
  const status = async () => (await inspectRuntimeOpencodeConfigState(config)).status;
  assert.equal(await status(), "database-missing");
  assert.deepEqual(await readdir(folder), []);
  await writeFile(runtimeDbPath(config), "this is no database at all, only some text");
  assert.equal(await status(), "unreadable");
  // SQLite takes an empty file for an empty database, so the open below succeeds where the text
  // would have failed.
  await writeFile(runtimeDbPath(config), "");
  await openRuntimeSqliteDatabase(runtimeDbPath(config));
  assert.equal(await status(), "table-missing");
  // This read finds no row but leaves the table behind, which moves the status on by one step.
  await runtimeRows.readText(config, "any");
  assert.equal(await status(), "row-missing");

  const signal = AbortSignal.abort(new Error("no longer asked"));
  const aborted = inspectRuntimeOpencodeConfigState(config, { signal });
  await assert.rejects(aborted, /no longer asked/);
});

/**
 * A 1 inside that many lists. Under `a`, whose value is at depth 1, `nested(31)` puts the 1 at
 * depth 32, the deepest allowed.
 */
const nested = (levels: number): unknown => (levels === 0 ? 1 : [nested(levels - 1)]);
const text = "é".repeat(50); // two bytes each

// The text row is 11 bytes of JSON around 100 bytes of text, so 111. The record and its list count
// as values too: 2 + 19,998 = 20,000.
for (const { row, stored, maxBytes, status } of [
  { row: "a record", stored: { plugin: ["a"], own: 1 }, status: "available" },
  { row: "a row of the limit's bytes", stored: { text }, maxBytes: 111, status: "available" },
  { row: "a row of a byte more", stored: { text }, maxBytes: 110, status: "invalid-row" },
  { row: "a list", stored: [], status: "invalid-row" },
  { row: "a text for an MCP server", stored: { mcp: { notes: "x" } }, status: "invalid-row" },
  { row: "32 levels", stored: { a: nested(31) }, status: "available" },
  { row: "33 levels", stored: { a: nested(32) }, status: "invalid-row" },
  { row: "20,000 values", stored: { a: Array(19_998).fill(0) }, status: "available" },
  { row: "20,001 values", stored: { a: Array(19_999).fill(0) }, status: "invalid-row" },
]) {
  test(`an inspection finds ${row} ${status}`, async (t) => {
    const { config } = await temporaryServer(t);
    // Hands the document through as it is, so that malformed shapes reach the table instead of
    // being normalized away.
    const record = { key: APP_RUNTIME_CONFIG_ID, fromDocument: (document: unknown) => document };
    await runtimeRows.update(config, record, () => stored);
    const inspected = await inspectRuntimeOpencodeConfigState(config, { maxBytes });
    assert.equal(inspected.status, status);
    // `own` is stored but isn't a field that `normalizeRuntimeConfig` keeps.
    if (row === "a record") assert.deepEqual(inspected.config, { plugin: ["a"] });
  });
}
