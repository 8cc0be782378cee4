/*
 * Checks what `makeAnew` does with something that already stands at the path: it is kept under
 * another name when the second try succeeds, and is found under its own name when making fails.
 * The warning about the move is silenced.
 */
import assert from "node:assert/strict";
import { readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryFolder } from "../testing/temporary-folder.ts";
import { makeAnew } from "./make-anew.ts";

test("what stands in the way is moved aside, and kept", async (t) => {
  t.mock.method(console, "warn", () => {});
  const root = await temporaryFolder(t, { "settings/mine": "mine" });
  const path = join(root, "settings");
  // Writing a file where a folder stands fails, which sets off the move.
  await makeAnew(path, () => writeFile(path, "new"));
  assert.equal(await readFile(path, "utf8"), "new");
  const aside = (await readdir(root)).find((name) => name !== "settings");
  assert.equal(await readFile(join(root, aside!, "mine"), "utf8"), "mine");
});

test("what can't be made anew stays as it was", async (t) => {
  t.mock.method(console, "warn", () => {});
  const root = await temporaryFolder(t, { settings: "mine" });
  const path = join(root, "settings");
  // After EACCES the file is moved aside, `make` fails again and the file is moved back. A full
  // disk is rethrown before any move, so `make` runs once.
  for (const { code, tries } of [
    { code: "EACCES", tries: 2 },
    { code: "ENOSPC", tries: 1 },
  ]) {
    let tried = 0;
    const make = async () => {
      tried += 1;
      throw Object.assign(new Error(), { code });
    };
    await assert.rejects(makeAnew(path, make), { code });
    assert.equal(tried, tries);
    assert.equal(await readFile(path, "utf8"), "mine");
  }
});
