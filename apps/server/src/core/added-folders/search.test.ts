/*
 * Searches a real temporary tree of empty files, since only names and kinds of entries count, and
 * compares full paths in order. The tests share one root, filled before the first and deleted
 * after the last. Later tests put their files in folders of their own, so that results below a
 * stay the same.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join, sep } from "node:path";
import { after, before, test } from "node:test";
import { searchAddedFolders } from "./search.ts";

let root: string;
before(async () => {
  root = await realpath(await mkdtemp(join(tmpdir(), "search-")));
  await put("a/report.pdf", "a/my-report.pdf", "a/reports-old/x.txt", "a/r-e-p.txt", "a/other");
  await put("a/node_modules/rep", "a/.git/rep", "a/Cafe\u0301/rep", "a/sub/deep/report.pdf");
  // By name this would match rep, but a link is neither a file nor a folder to the walk.
  await symlink("reports-old", join(root, "a", "rep-link"));
});
after(() => rm(root, { recursive: true }));

async function put(...names: string[]) {
  for (const name of names) {
    await mkdir(dirname(join(root, name)), { recursive: true });
    await writeFile(join(root, name), "");
  }
}

const inRoot = (...names: string[]) => names.map((name) => join(root, name));

test("the best match comes first, and what is hidden or taken off never", async () => {
  const removed = inRoot("a/Caf\u00e9");
  const found = await searchAddedFolders(inRoot("a"), removed, " Rep ", 10);
  // Three names start with rep, ordered by path length (10, 12, 19), and one contains it. Then
  // come a path that contains it and a name with its letters in order.
  const best = ["report.pdf", `reports-old${sep}`, "sub/deep/report.pdf", "my-report.pdf"];
  const rest = ["reports-old/x.txt", "r-e-p.txt"];
  assert.deepEqual(found, inRoot(...[...best, ...rest].map((name) => `a/${name}`)));
  // Every name starts with an empty query, so length decides: sub/ has 4 characters, other has 5.
  const first = await searchAddedFolders(inRoot("a"), removed, "", 2);
  assert.deepEqual(first, inRoot(`a/sub${sep}`, "a/other"));
});

test("a folder added inside another, or again inside one taken off, is found once", async () => {
  const found = await searchAddedFolders(inRoot("a", "a/sub/deep"), inRoot("a/sub"), "report.p", 9);
  assert.deepEqual(found, inRoot("a/report.pdf", "a/sub/deep/report.pdf", "a/my-report.pdf"));
  const twice = await searchAddedFolders(inRoot("a", "a/sub"), [], "deep", 1);
  assert.deepEqual(twice, inRoot(`a/sub/deep${sep}`));
});

test("a file is found in any letter case, with or without its accents", async () => {
  await put("Bu\u0308ro/U\u0308bersicht.md");
  const found = inRoot("Bu\u0308ro/U\u0308bersicht.md");
  for (const query of ["\u00dcBER", "uber"]) {
    // The record of added folders has composed names.
    assert.deepEqual(await searchAddedFolders(inRoot("B\u00fcro"), [], query, 9), found);
  }
});

test("a large folder leaves room for the others", async () => {
  await put(
    ...Array.from({ length: 30 }, (_, at) => `large/${at}`),
    "small/1",
    "small/2",
    "last/1",
  );
  const folders = inRoot("large", "small", "missing", "last");
  // Of 20 entries, large gets 20 / 4 = 5. Small may take 15 / 3 = 5 but uses 2, missing uses none,
  // and last may take all 13 left.
  const found = await searchAddedFolders(folders, [], "", 99, 20);
  const from = (name: string) => found.filter((path) => path.startsWith(join(root, name))).length;
  assert.deepEqual(["large", "small", "last"].map(from), [5, 2, 1]);
});

test("one walk answers what the member types within a few seconds", async (t) => {
  // Mocked before the first search, so that the timer which drops the cached walk obeys tick.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  await put("typed/one");
  const search = () => searchAddedFolders(inRoot("typed"), [], "one", 9);
  assert.equal((await search()).length, 1);
  await put("typed/one more");
  t.mock.timers.tick(14_999);
  assert.equal((await search()).length, 1);
  t.mock.timers.tick(1);
  assert.equal((await search()).length, 2);
});
