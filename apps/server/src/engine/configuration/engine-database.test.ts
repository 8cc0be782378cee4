/*
 * Checks which database path is chosen, first with no database on disk and then with two.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { orchestratorDataDir, resolveRoots } from "@ombrelay/foundation/layout/folder-layout";
import { resolveOpencodeDbPath } from "./engine-database.ts";

test("the engine's chats are found where it keeps them, or where an older manager had them", async (t) => {
  const home = await mkdtemp(join(tmpdir(), "engine-database-"));
  t.after(() => rm(home, { recursive: true }));
  const base = join(home, "managed");
  const roots = resolveRoots({ platform: process.platform, env: {}, home, userData: home });
  // Nothing exists yet, so this is the first candidate, the place of a database still to come.
  assert.equal(resolveOpencodeDbPath(roots), roots.engine.db);

  const files = { ...roots.files, orchestratorDataBases: [base] };
  const older = join(orchestratorDataDir(process.platform, base, "first"), "opencode.db");
  // Both files exist in the end, so the order of the candidates decides, not which one is found.
  for (const database of [older, roots.engine.db]) {
    await mkdir(dirname(database), { recursive: true });
    await writeFile(database, "");
  }
  assert.equal(resolveOpencodeDbPath({ ...roots, files }), older);
});
