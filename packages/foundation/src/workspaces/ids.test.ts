/*
 * Pins how folders and addresses become workspace ids and names, and how an id leads back to its
 * workspace. The folder test works on real directories and a link under a temporary root; the
 * other tests only compare values in memory.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtemp, realpath, rm, symlink } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, relative } from "node:path";
import { test } from "node:test";
import {
  fileNameForWorkspaceId,
  findWorkspace,
  normalizeWorkspacePath,
  ombrelayRemoteWorkspaceId,
  parseOmbrelayWorkspaceIdFromUrl,
  stripOmbrelayWorkspaceMount,
  workspaceIdForOmbrelay,
  workspaceIdForPath,
  workspaceIdForRemote,
} from "./ids.ts";

test("ids stay what they were, since folders, logs and settings are kept under them", () => {
  const engine = "http://10.0.0.5:4096";
  assert.equal(workspaceIdForPath("/home/m/projects/site"), "ws_c8b4a37bd5f4");
  assert.equal(workspaceIdForRemote(` ${engine} `, "  "), "ws_d3f5de8551ac");
  assert.equal(workspaceIdForRemote(engine, " /srv/site "), "ws_8bec3f9bbaa9");
  assert.equal(workspaceIdForOmbrelay("http://10.0.0.5:8787", "ws_1"), "ws_98cdf35a69b0");
  assert.equal(ombrelayRemoteWorkspaceId("http://10.0.0.5:8787/w/ws_1"), "rem_ws_1");
  assert.equal(ombrelayRemoteWorkspaceId(engine, " "), workspaceIdForRemote(engine));
});

test("a folder has one name, however it is reached", async () => {
  // The temporary folder may itself lie behind a link, and the expected paths below would then
  // differ from the real ones.
  const root = await realpath(await mkdtemp(join(tmpdir(), "ids-")));
  try {
    const folder = join(root, "site");
    await mkdir(folder);
    await symlink(folder, join(root, "link"), "dir");
    assert.equal(await normalizeWorkspacePath(`${root}/link/`), folder);
    // resolve drops "link/.." as text, before a link is followed. Only the leading space is cut by
    // then; the trailing one still reaches givenPath.
    assert.equal(await normalizeWorkspacePath(" ./link/../site ", root), folder);
    assert.equal(await normalizeWorkspacePath(relative(process.cwd(), folder)), folder);
    // realpath fails for a missing folder, so the resolved path is the answer.
    assert.equal(await normalizeWorkspacePath("gone", root), join(root, "gone"));
    assert.equal(await normalizeWorkspacePath("  ", root), "");
  } finally {
    await rm(root, { recursive: true });
  }
});

// In the third address "workspace" wins over the earlier "w". "host:8787/w/abc?x" parses with
// "host:" as its scheme and no leading slash in its path, so the pattern reads it instead. The
// pattern also reads "/w/abc", where cutting the mount would leave nothing and the whole text is
// kept.
for (const { address, id, rest } of [
  { address: "http://host:8787/w/abc", id: "abc", rest: "http://host:8787" },
  {
    address: "https://host/api/workspace/a%20b/extra?x=1",
    id: "a b",
    rest: "https://host/api?x=1",
  },
  { address: "http://host/w/x/workspace/y/", id: "y", rest: "http://host/w/x" },
  { address: "http://host/w/%zz", id: "%zz", rest: "http://host" },
  { address: "host:8787/w/abc?x", id: "abc", rest: "host:8787" },
  { address: " http://host/workspace/ ", id: undefined, rest: "http://host/workspace" },
  { address: "/w/abc", id: "abc", rest: "/w/abc" },
  { address: "  ", id: undefined, rest: undefined },
]) {
  test(`"${address}" names the workspace ${id} of ${rest}`, () => {
    assert.equal(parseOmbrelayWorkspaceIdFromUrl(address), id);
    assert.equal(stripOmbrelayWorkspaceMount(address), rest);
  });
}

test("another computer's name for a workspace finds it, unless one has that very id", () => {
  const own = { id: "ws_1" };
  const remote = { id: "rem_ws_1" };
  assert.equal(findWorkspace([own], " rem_ws_1 "), own);
  // The exact id is tried before "rem_" is cut off, so the order of the list does not matter.
  assert.equal(findWorkspace([own, remote], "rem_ws_1"), remote);
  assert.equal(findWorkspace([own], "ws_2"), undefined);
});

test("an id from elsewhere names no file outside its folder", () => {
  assert.equal(fileNameForWorkspaceId("rem_ws_1"), "rem_ws_1");
  // One case for each way to fail the pattern: separators, no characters, 65 of them, and a final
  // newline, which $ does not skip in JavaScript.
  for (const id of ["rem_../../x", "rem_a\\b", "", "x".repeat(65), "ws_1\n"]) {
    assert.match(fileNameForWorkspaceId(id), /^[0-9a-f]{64}$/);
  }
});
