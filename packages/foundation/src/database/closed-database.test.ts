/*
 * Cuts a real SQLite file down in steps and checks at each step whether it counts as cut short.
 */
import assert from "node:assert/strict";
import { mkdtemp, rm, stat, truncate } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { test } from "node:test";
import { isDatabaseCutShort } from "./closed-database.ts";

test("a database that lost its end is told from a whole, an empty and a missing one", async (t) => {
  const folder = await mkdtemp(join(tmpdir(), "cut-short-"));
  t.after(() => rm(folder, { recursive: true }));
  const file = join(folder, "a.db");
  assert.equal(await isDatabaseCutShort(file), false);
  const database = new DatabaseSync(file);
  // The large blob spreads over many pages, so half of the file still holds the whole header.
  database.exec("CREATE TABLE a (b); INSERT INTO a VALUES (zeroblob(100000))");
  database.close();
  assert.equal(await isDatabaseCutShort(file), false);
  const { size } = await stat(file);
  // The sizes must fall, since `truncate` would fill a shorter file up with zeros. 50 bytes are
  // less than the 100-byte header; an empty file passes for a new database.
  for (const [left, isCut] of [
    [size / 2, true],
    [50, true],
    [0, false],
  ] as const) {
    await truncate(file, left);
    assert.equal(await isDatabaseCutShort(file), isCut, `${left} bytes`);
  }
});
