/*
 * Presents files as the agent does and follows them through listing, renaming, opening and
 * deleting their workspace. The tests build real folders, since most cases turn on how a path is
 * spelt: through a link, with decomposed letters, with a leading blank or in another case. What
 * the routes list is compared with what lies on disk. The last test gives the resolver a mixture
 * of good and bad targets and checks which become preview items.
 */
import assert from "node:assert/strict";
import { readdir, rename, symlink } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { listArtifacts, recordArtifact } from "../core/state/workspace-artifacts.ts";
import { type Items, runFileServer } from "./testing/file-server.ts";

test("presented files are listed with whether they exist, and go with their workspace", async (t) => {
  const { ask, read, write, config, id, site, folder } = await runFileServer(t, {
    "b.md": "",
    was: "",
  });
  const directory = join(folder, "alias");
  // The directory is given by way of a link, so a workspace must be found by where the path leads
  // and not by its text. The link type matters only on Windows.
  await symlink(site, directory, "junction");
  const present = (body: object) =>
    ask("POST /artifacts/presented", { body: { directory, ...body } });
  await present({ path: "./a.md", title: " a ", turnId: "t", sessionId: "s" });
  // "./a.md" and "a.md" are one path, and " t " is the same turn as "t", so the count stays 1.
  await present({ path: "a.md", turnId: " t " });
  await present({ path: "gone.md" });
  // On disk `was` is a file. Recorded as a folder, it is listed as not existing.
  await recordArtifact(config, id, { path: "was", title: null, sessionId: "", kind: "folder" });
  // This renames the record and no file: `a.md` was never on disk and `b.md` already is. The entry
  // therefore turns up as existing, and its title "a" becomes "b".
  await write("POST artifacts/rename", { from: "a.md", to: "b.md" });

  const items = (await read("GET artifacts")).body["items"] as Items;
  const shown = items.map(({ path, title, count, exists, kind }) => [
    path,
    title,
    count,
    exists,
    kind,
  ]);
  assert.deepEqual(shown.sort(), [
    ["b.md", "b", 1, true, undefined],
    ["gone.md", null, 1, false, undefined],
    ["was", null, 1, false, "folder"],
  ]);
  // Neither an empty directory nor the folder around the site belongs to a workspace.
  for (const elsewhere of ["", folder]) {
    const { body } = await present({ directory: elsewhere, path: "a.md" });
    assert.equal(body["message"], "No workspace has that directory");
  }
  await ask(`DELETE /workspaces/${id}`, { as: "host" });
  assert.deepEqual(await listArtifacts(config, id), []);
});

test("a file with a decomposed name, as from a Mac, is opened and saved by its listed one", async (t) => {
  // In NFD the ü and ä are a letter plus a combining mark, so on a disk that compares names byte
  // by byte this is another name than the composed one.
  const onDisk = "Verträge/Büro.md".normalize("NFD");
  const { ask, read, write, site, textOf } = await runFileServer(t, { [onDisk]: "old" });
  await ask("POST /artifacts/presented", { body: { directory: site, path: onDisk } });
  const [item] = (await read("GET artifacts")).body["items"] as Items;
  // `normalize()` without an argument composes, so the listed path differs from the name on disk
  // and yet is found.
  assert.deepEqual([item?.["path"], item?.["exists"]], [onDisk.normalize(), true]);

  const path = String(item?.["path"]);
  const { body } = await read(`GET files/content?path=${encodeURIComponent(path)}`);
  assert.equal(body["content"], "old");
  await write("POST files/content", { path, content: "new" });
  assert.equal(await textOf(onDisk), "new");
  // A single folder shows that the save went to the existing file and made no composed twin beside
  // it.
  assert.deepEqual(await readdir(site), ["Verträge".normalize("NFD")]);
});

test("a file whose name begins with a blank is previewed and renamed as itself", async (t) => {
  // Both names exist, so trimming the blank would open the wrong file without an error.
  const files = { " Plan.md": "first", "Plan.md": "the other", "New.md": "" };
  const { ask, read, write, site } = await runFileServer(t, files);
  // The first two targets are the same file, given relative and absolute, and make one item. No
  // file is called " New.md", so the trimmed name is used.
  const targets = [" Plan.md", join(site, " Plan.md"), " New.md"].map((value) => ({ value }));
  const resolved = (await write("POST artifacts/resolve", { targets })).body["items"] as Items;
  assert.deepEqual(
    resolved.map(({ value }) => value),
    [" Plan.md", "New.md"],
  );

  for (const path of [" Plan.md", "Plan.md"]) {
    await ask("POST /artifacts/presented", { body: { directory: site, path } });
  }
  // The file itself is moved first; the call after it makes the record follow.
  await rename(join(site, " Plan.md"), join(site, " Old.md"));
  await write("POST artifacts/rename", { from: " Plan.md", to: " Old.md" });
  const items = (await read("GET artifacts")).body["items"] as Items;
  assert.deepEqual(items.map(({ path }) => path).toSorted(), [" Old.md", "Plan.md"]);
});

test("a chat's targets resolve into preview items, and bad ones are skipped", async (t) => {
  const server = await runFileServer(t, { "report.md": "hi", "dir/x.xlsx": "" });
  await server.linkOut("out");
  const resolve = async (targets: unknown) =>
    (await server.write("POST artifacts/resolve", { targets })).body["items"] as Items;
  // The three spellings of `report.md` become one item, in the place of the first. The site
  // itself, paths outside it, the blank, the number, the `javascript:` address and null are
  // skipped.
  const items = await resolve([
    { value: "Report.md", confidence: 0.4 },
    { kind: "url", value: "https://example.com" },
    { value: "report.md", confidence: 0.9 },
    { value: "REPORT.md" },
    ...[join(server.site, "dir/x.xlsx"), "dir", "out/secret.md"].map((value) => ({ value })),
    ...[server.site, server.outside, "../x", " ", 7].map((value) => ({ value })),
    { kind: "url", value: "javascript:alert(1)" },
    null,
  ]);
  // The path through the link keeps its item but is shown as not existing, since the link leads
  // out of the site. A folder also has `exists` false, though its kind is known.
  assert.deepEqual(
    items.map(({ value, preview, exists, fileKind }) => [value, preview, exists, fileKind]),
    [
      ["report.md", "markdown", true, "file"],
      ["https://example.com/", "browser", true, undefined],
      ["dir/x.xlsx", "sheet", true, "file"],
      ["dir", "external", false, "dir"],
      ["out/secret.md", "markdown", false, undefined],
    ],
  );
  // None of these hundred names has a file, yet they still give items, and the limit of 80
  // applies.
  assert.equal(
    (await resolve(Array.from({ length: 100 }, (_, at) => ({ value: `${at}` })))).length,
    80,
  );
});
