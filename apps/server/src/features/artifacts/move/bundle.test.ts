/*
 * Feeds zips built in memory to readMoveBundle, and checks the error code of those it refuses and
 * the pages it makes of one that it takes. The helper bundleOf takes the bundle's files by path,
 * and a second list of raw entries whose declared size or method can differ from their data. That
 * is how the size checks are reached without large zips.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { MIB } from "@ombrelay/foundation/values/amounts";
import { makeZip } from "@ombrelay/foundation/zip/testing/make-zip";
import { readMoveBundle } from "./bundle.ts";
import { bundleOf } from "./testing/bundles.ts";

test("a zip that is no bundle, or lies about its sizes, is refused", async () => {
  const file = "export/pages/a/files/index.html";
  // Sizes are wrong in two ways here: five bytes declared as four, and a MiB of zeros that is
  // deflated and declared as ten bytes. The 201 MiB under "skills/" are only declared, which is
  // enough to pass the cap of 200. The row with format 7 expects "unknown_source", because the
  // source is checked before the format.
  for (const [zip, code] of [
    [Buffer.from("not a zip"), "invalid_bundle"],
    [bundleOf({}, [{ name: "unread", size: 0xffffffff }]), "invalid_bundle"],
    [bundleOf({}, [{ name: file, method: 12 }]), "invalid_bundle"],
    [bundleOf({}, [{ name: file, data: "12345", size: 4 }]), "bundle_too_large"],
    [
      bundleOf({}, [{ name: file, data: Buffer.alloc(MIB), size: 10, method: 8 }]),
      "bundle_too_large",
    ],
    [bundleOf({}, [{ name: "export/skills/a/big", size: 201 * MIB }]), "bundle_too_large"],
    [bundleOf({}, [{ name: "bundle.json" }]), "not_a_move_bundle"],
    [makeZip([{ name: "a/b/bundle.json", data: "{}" }]), "not_a_move_bundle"],
    [bundleOf({ "bundle.json": { format: 7, source: "other" } }), "unknown_source"],
    [bundleOf({ "bundle.json": { format: 2, source: "claude" } }), "bundle_too_new"],
  ] as const) {
    await assert.rejects(readMoveBundle(zip), { code });
  }
});

test("pages come newest first, with only the files that may be published", async () => {
  // Each odd entry stands for one rule: a path with ".." is dropped, backslashes count as slashes,
  // "bad id" is no valid folder name because of its space, and the unknown capability "x"
  // disappears. "export/unread" declares a wrong size, but does no harm since it is never read.
  const zip = bundleOf(
    {
      "pages/new/page.json": {
        title: " Board ",
        updatedAt: "2026-02",
        audience: "all",
        raw: { uses: ["room", "x"] },
      },
      "pages/new/files/app/index.html": "<script>claude.use?.( `db` )</script>",
      "pages/new/files/.git/notes.md": "hidden",
      "pages/new/files/../../../escape.html": "outside",
      "pages\\new\\files\\smörgås.css": "p{}",
      "pages/old/page.json": { sourceId: "../x", updatedAt: "2026-01" },
      "pages/old/files/a.html": "",
      "pages/old/files/b.html": "",
      "pages/bare/page.json": "not JSON",
      "pages/bare/files/letter.docx": "",
      "pages/bad id/files/index.html": "",
      "skipped.json": [{ id: "s1", kind: "video" }],
    },
    [{ name: "export/unread", data: "12345", size: 1 }],
  );
  const { pages, skipped } = await readMoveBundle(zip);
  // "bare" has no date that can be read, so it comes after the two dated pages.
  assert.deepEqual(
    pages.map(({ sourceId, title, problem, uses, files }) => [
      sourceId,
      title,
      problem,
      uses,
      [...files.keys()],
    ]),
    [
      ["new", "Board", null, ["db", "room"], ["app/index.html", "smörgås.css"]],
      ["old", "old", "no_index_html", [], ["a.html", "b.html"]],
      ["bare", "bare", "empty", [], []],
    ],
  );
  // The unknown kind "video" becomes "page", and `id` stands in for the absent `sourceId`.
  assert.deepEqual(skipped, [{ sourceId: "s1", title: null, reason: null, kind: "page" }]);
});
