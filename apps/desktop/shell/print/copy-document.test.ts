/*
 * Runs the copying on real temporary folders and compares the names that arrive. The swaps strike
 * between the judging of a file and its opening, using `mayRead` as the hook, since the copy calls
 * it at just that point. The later tests cover a page that comes from another folder, and files
 * closed by their permissions.
 */
import assert from "node:assert/strict";
import { chmod, readdir, rename, rm, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import { copyDocument, copyDocumentFolder } from "./copy-document.ts";
import { PRINT_LIMITS } from "./limits.ts";

const SWAPS: Record<string, (root: string) => Promise<void>> = {
  "another file": (root) => rename(join(root, "secret/page.html"), join(root, "doc/page.html")),
  "a link in its folder's place": async (root) => {
    await rename(join(root, "doc"), join(root, "moved"));
    // The link's target is relative to the link's own folder, so "doc/page.html" now leads to the
    // secret page, though that file is no link itself.
    await symlink("secret", join(root, "doc"));
  },
};

for (const [name, swap] of Object.entries(SWAPS)) {
  test(`a file that gives way to ${name} after it was judged is not copied`, async (t) => {
    const root = await temporaryFolder(t, { "doc/page.html": "own", "secret/page.html": "secret" });
    const target = join(root, "copy");
    const mayRead = () => swap(root).then(() => true);
    await copyDocumentFolder(join(root, "doc"), target, PRINT_LIMITS, mayRead);
    // The target folder exists even so, as it is made before any file is judged.
    assert.deepEqual(await readdir(target), []);
  });
}

test("a page made from another is printed among that one's files, unless it became a link", async (t) => {
  const root = await temporaryFolder(t, { "own/source.html": "", "own/logo.svg": "" });
  const [html, beside] = [join(root, "made.html"), join(root, "own/source.html")];
  const copyTo = (name: string) =>
    copyDocument({ html, beside, mayRead: async () => true }, join(root, name), PRINT_LIMITS);
  await writeFile(html, "made");
  await copyTo("copy");
  const copied = await readdir(join(root, "copy"));
  assert.deepEqual(copied.sort(), ["logo.svg", "made.html", "source.html"]);

  await rm(html);
  // The link leads to a readable file, yet is refused: `lstat` sees the link and not what it
  // points to.
  await symlink(beside, html);
  await assert.rejects(copyTo("second"), /could not be loaded for printing/);
});

test("what can't be read beside a page is left out, and a page that can't be is named", {
  skip: process.getuid?.() === 0 && "to root no file is closed",
}, async (t) => {
  const files = { "page.html": "", "logo.svg": "", "key.pem": "", "closed/note.txt": "" };
  const root = await temporaryFolder(t, files);
  const html = join(root, "page.html");
  const copyTo = (target: string) =>
    copyDocument({ html, mayRead: async () => true }, join(target, "copy"), PRINT_LIMITS);
  for (const name of ["key.pem", "closed"]) await chmod(join(root, name), 0);
  const target = await temporaryFolder(t);
  await copyTo(target);
  const copied = await readdir(join(target, "copy"));
  // "closed" arrives as an empty folder, because its copy is made before the original is listed.
  assert.deepEqual(copied.sort(), ["closed", "logo.svg", "page.html"]);

  // The folder's copy passes over the page silently; the second attempt, for the page alone, lets
  // the error out.
  await chmod(html, 0);
  await assert.rejects(copyTo(await temporaryFolder(t)), { code: "EACCES", path: html });
});
