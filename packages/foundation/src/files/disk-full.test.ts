/*
 * Checks the verdict of `isDiskFull` on a table of failures, one test for each row. System errors
 * are built by hand, while the database errors come from real statements, run as the table is put
 * together.
 */
import assert from "node:assert/strict";
import { constants } from "node:os";
import { DatabaseSync } from "node:sqlite";
import { test } from "node:test";
import { isDiskFull } from "./disk-full.ts";

const systemError = (code: string, syscall = "write") =>
  Object.assign(new Error(code), { code, syscall });

const quotaError = Object.assign(systemError("UNKNOWN"), { errno: -constants.errno.EDQUOT });

function errorOfSql(sql: string): unknown {
  using database = new DatabaseSync(":memory:");
  try {
    // The schema and the empty table take up both pages, so a blob of 99,999 bytes finds no room.
    database.exec(`PRAGMA max_page_count = 2; CREATE TABLE notes (text); ${sql}`);
  } catch (error) {
    return error;
  }
  // Stands outside the `try`, which would otherwise return this failure as the statement's error.
  return assert.fail("The statement succeeded.");
}

for (const [what, failure, isFull] of [
  ["a write without space", systemError("ENOSPC"), true],
  ["a used-up quota, as a cause", new Error("Not saved", { cause: quotaError }), true],
  ["a database that can't grow", errorOfSql("INSERT INTO notes VALUES (zeroblob(99999))"), true],
  ["another database error", errorOfSql("SELECT * FROM missing"), false],
  ["the limit on file watchers", systemError("ENOSPC", "watch"), false],
  ["a refused write", systemError("EACCES"), false],
] as const) {
  test(`${what} is ${isFull ? "a" : "no"} full disk`, () => {
    assert.equal(isDiskFull(failure), isFull);
  });
}
