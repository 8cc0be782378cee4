/*
 * Checks planFolder against listings made up of paths and sizes, then against real temporary
 * folders. The `plan` helper turns a record of sizes into entries and applies caps small enough to
 * exceed with a few bytes. The last two tests go to the disk: one plans from walkFolder's entries
 * and reads through readFolderFiles, the other makes the walk itself fail.
 */
import assert from "node:assert/strict";
import { appendFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import { readFolderFiles, walkFolder } from "../../core/artifacts/folder-walk.ts";
import { planFolder } from "./folder-plan.ts";
import { folderReadFailure } from "./read-failures.ts";

const limits = { maxFiles: 3, maxBytes: 30 };
const plan = (sizes: Record<string, number>, truncated = false) =>
  planFolder(
    Object.entries(sizes).map(([path, size]) => ({ path, size })),
    { limits, truncated },
  );

test("a folder needs one entry page and must fit in a version", () => {
  // Three rules show only in the numbers. 99 bytes of big.mp4 would break the cap of 30, so the
  // first row passes only if that file is left out before sizes are summed. An empty index.html
  // beside 99 bytes gives "empty_file", so the entry page is judged before the caps. The last rows
  // are one over each cap.
  for (const [sizes, expected] of [
    [{ "a.html": 10, "INDEX.html": 10, "index.html": 10, "big.mp4": 99 }, { entry: "INDEX.html" }],
    [{ "deep/only.html": 1 }, { entry: "deep/only.html" }],
    [{ "a.html": 1, "deep/index.html": 1 }, { code: "no_index_html" }],
    [{ "a.htm": 1, "b.jsx": 1 }, { code: "no_html_in_folder" }],
    [{ "index.html": 0, "a.png": 99 }, { code: "empty_file" }],
    [{ "index.html": 1, "a.js": 1, "b.js": 1, "c.js": 1 }, { details: { limit: 3, count: 4 } }],
    [{ "index.html": 1, "a.png": 30 }, { details: { limit: 30, size: 31 } }],
  ] as const) {
    assert.partialDeepStrictEqual(plan(sizes), expected);
  }
  assert.partialDeepStrictEqual(plan({ "index.html": 1 }, true), { code: "too_many_files" });
});

test("a name that the cloud would refuse, or confuse with another, is left out", () => {
  // The last name has 130 characters but takes 257 bytes in UTF-8, since each "ö" takes two.
  const refused = ["C:x.js", "a#b.js", "a\\b.js", `${"ö".repeat(127)}.js`];
  const planned = plan(
    Object.fromEntries(["index.html", "e\u0301.js", "é.js", ...refused].map((path) => [path, 1])),
  );
  // The two spellings of é.js meet in one published path. The one with the combining accent is
  // kept, and its `source` holds the spelling that was listed.
  assert.deepEqual(new Set(planned.skipped.map(({ path }) => path)), new Set([...refused, "é.js"]));
  assert.partialDeepStrictEqual(planned, { files: [{ path: "é.js", source: "e\u0301.js" }] });
});

test("a file that grows after the plan ends the read", async (t) => {
  const root = await temporaryFolder(t, { "index.html": "a", "js/app.js": "b" });
  const planned = planFolder((await walkFolder(root)).entries);
  assert.ok(planned.ok);
  // The plan holds a size of 1 for this file, and the disk now has 2 bytes.
  await appendFile(join(root, "js/app.js"), "c");
  await assert.rejects(
    readFolderFiles(root, planned.files).catch((error) => Promise.reject(folderReadFailure(error))),
    {
      code: "folder_changed",
      message: "js/app.js changed size. Try again when nothing is changing it.",
    },
  );
});

test("a folder that can't be listed gives a sentence", async (t) => {
  const root = await temporaryFolder(t, {});
  const message = "The folder is not there any more.";
  await assert.rejects(walkFolder(join(root, "gone")), { reason: "gone", message });
});
