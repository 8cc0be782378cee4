/*
 * Runs the id's storage against real files in a temporary folder, because keeping, replacing or
 * retrying depends on the file system's own errors.
 */
import assert from "node:assert/strict";
import { mkdir, readFile, rmdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryFolder } from "../../sign-in/testing/fixtures.ts";
import { createDesktopInstanceId } from "./instance-id.ts";

test("a valid id is kept, an invalid one replaced once, and a failed read tried again", async (t) => {
  const filePath = join(await temporaryFolder(t), "desktop-instance-id");
  const { get } = createDesktopInstanceId({ filePath });
  await mkdir(filePath);
  await assert.rejects(get(), { code: "EISDIR" });
  await rmdir(filePath);
  await writeFile(filePath, "abc");
  // "abc" is shorter than the 8 characters an id needs. Both calls must share one replacement, or
  // each would write its own UUID.
  const [first, second] = await Promise.all([get(), get()]);
  assert.deepEqual(
    [first.length, second, await readFile(filePath, "utf8")],
    [36, first, `${first}\n`],
  );
  assert.equal(await createDesktopInstanceId({ filePath }).get(), first);
});

test("an id that this user may not read is replaced", {
  skip: process.getuid?.() === 0 && "to root no file is closed",
}, async (t) => {
  const filePath = join(await temporaryFolder(t), "desktop-instance-id");
  // The text itself would pass as an id, so only the failed read can cause the replacement.
  await writeFile(filePath, "an-id-of-roots", { mode: 0 });
  const id = await createDesktopInstanceId({ filePath }).get();
  assert.equal(await readFile(filePath, "utf8"), `${id}\n`);
});
