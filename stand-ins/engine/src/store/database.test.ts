/*
 * Checks against a real database file that a write failing for lack of space inside a transaction
 * reports that cause, not an error from the rollback.
 */
import assert from "node:assert/strict";
import { mkdtempDisposableSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { createDatabase } from "./database.ts";

test("a transaction that runs out of space fails with that reason", (t) => {
  const folder = mkdtempDisposableSync(join(tmpdir(), "database-"));
  const database = createDatabase(join(folder.path, "chats.db"));
  t.after(() => {
    database.close();
    folder.remove();
  });
  database.run("CREATE TABLE notes (text)");
  // SQLite raises this limit to the file's present size.
  database.rows("PRAGMA max_page_count = 1");
  // 99,999 bytes don't fit in the few pages the file has, so the insert must ask for more and hit
  // the limit.
  const write = () => database.run("INSERT INTO notes VALUES (zeroblob(99999))");
  assert.throws(() => database.together(write), /disk is full/);
});
