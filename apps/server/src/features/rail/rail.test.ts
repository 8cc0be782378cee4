/*
 * Checks on a running server that a member's skill gives way to the organisation's skill of the
 * same name when the engine gets its copies.
 */
import assert from "node:assert/strict";
import { mkdir, readdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { startRailServer } from "./testing/rail-server.ts";

test("the organisation's skill wins over the member's from the first engine of a run on", async (t) => {
  const { cloud, home, reconcile, startAgain, stop } = await startRailServer();
  t.after(stop);
  cloud.rail.setSkills([{ name: "expenses", description: "The organisation's way" }]);
  await reconcile();
  for (const name of ["expenses", "diary"]) {
    const folder = join(home, "content", "skills", name);
    await mkdir(folder, { recursive: true });
    await writeFile(join(folder, "SKILL.md"), `---\nname: ${name}\ndescription: Mine\n---\nDo it.`);
  }

  // Both skills were written after the reconcile, so the copies below come from this new start.
  await startAgain();
  const copies = join(home, "machine", "engine", "config", "opencode", "skills");
  assert.deepEqual(await readdir(copies), ["diary"]);
});
