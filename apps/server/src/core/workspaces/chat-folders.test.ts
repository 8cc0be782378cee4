import assert from "node:assert/strict";
import { mkdir, mkdtemp, readdir, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { workspaceIdForPath } from "@ombrelay/foundation/workspaces/ids";
import { ensureWorkspaceFiles, opencodeConfigPath, syncScratchDirs } from "./chat-folders.ts";
import { buildWorkspaceInfos } from "./entries.ts";

let folder = "";
before(async () => {
  folder = await mkdtemp(join(tmpdir(), "chat-folders-"));
});
after(() => rm(folder, { recursive: true }));

const projects = (...paths: string[]) =>
  buildWorkspaceInfos(
    paths.map((path) => ({ path })),
    "/",
  );

test("the scratch root holds the folders of the newest projects, and whatever isn't one of them", async () => {
  const root = join(folder, "scratch");
  const [a, b, c] = [workspaceIdForPath("/a"), workspaceIdForPath("/b"), workspaceIdForPath("/c")];
  const others = ["notes.txt", "ws_ABCDEF012345", "ws_0123"];
  await mkdir(join(root, b, "work"), { recursive: true });
  for (const name of others) await mkdir(join(root, name));

  const remote = { id: "rem_1", name: "", path: "/c", preset: "", workspaceType: "remote" };
  await syncScratchDirs(root, [...(await projects("/a", "/b")), remote]);
  await writeFile(join(root, b, "work", "draft.txt"), "kept");
  assert.deepEqual(new Set(await readdir(root)), new Set([...others, a, b]));

  // Changes in quick succession: the first must not remove what the second keeps.
  const lists = [await projects("/a"), await projects("/b", "/c")];
  await Promise.all(lists.map((list) => syncScratchDirs(root, list)));
  assert.deepEqual(new Set(await readdir(root)), new Set([...others, b, c]));
  assert.deepEqual(await readdir(join(root, b, "work")), ["draft.txt"]);

  await rm(root, { recursive: true });
  await assert.rejects(syncScratchDirs(root, []), { code: "ENOENT" });
  await syncScratchDirs(root, await projects("/a"));
  assert.deepEqual(await readdir(root), [a]);
});

test("a folder is addressed by the engine configuration it has, its own before the hidden one", async () => {
  const site = join(folder, "site");
  await mkdir(join(site, ".opencode"), { recursive: true });
  assert.equal(opencodeConfigPath(site), join(site, "opencode.jsonc"));
  for (const name of [".opencode/opencode.json", ".opencode/opencode.jsonc", "opencode.json"]) {
    await writeFile(join(site, name), "{}");
    assert.equal(opencodeConfigPath(site), join(site, name));
  }
});

test("a folder whose engine configuration can't be read can't become a project", async () => {
  await mkdir(join(folder, "odd", "opencode.json"), { recursive: true });
  await assert.rejects(ensureWorkspaceFiles(join(folder, "odd")), { code: "EISDIR" });
  await assert.rejects(ensureWorkspaceFiles(" "), { code: "invalid_workspace_path" });
  await ensureWorkspaceFiles(join(folder, "new"));
});
