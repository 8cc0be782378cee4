/*
 * Checks which folder an engine is told to work in, and how the text of its response is read. Each
 * row gives a workspace, the platform where it matters, and the expected folder.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { WorkspaceInfo } from "../config/workspace-info.ts";
import { parseOpencodeErrorBody, resolveOpencodeDirectory } from "./engine-folder.ts";

const local = { path: "/projects/site", workspaceType: "local" };

// A blank `directory` counts as none, so the project's path is used. Otherwise only the leading
// blank goes, since a folder's name may end in one.
for (const { what, workspace, platform = "linux", folder } of [
  {
    what: "its own folder, whose name may end in a blank",
    workspace: { ...local, directory: " /mnt/Clients " },
    folder: "/mnt/Clients ",
  },
  { what: "a project's path", workspace: { ...local, directory: "  " }, folder: "/projects/site" },
  {
    what: "nothing for a remote workspace that names none",
    workspace: { ...local, workspaceType: "remote" },
    folder: undefined,
  },
  {
    what: "a Windows path as the engine writes it",
    workspace: { ...local, path: "\\\\?\\C:\\site" },
    platform: "win32",
    folder: "C:\\site",
  },
  {
    what: "that text unchanged elsewhere",
    workspace: { ...local, path: "\\\\?\\C:\\site" },
    folder: "\\\\?\\C:\\site",
  },
] as const) {
  test(`The engine works in ${what}`, () => {
    // The platform is an argument, so the Windows row runs on any system.
    assert.equal(resolveOpencodeDirectory(workspace as unknown as WorkspaceInfo, platform), folder);
  });
}

// Text that isn't JSON comes back trimmed.
test("An engine's error body reads as JSON, else as text, and blank as none", () => {
  assert.deepEqual(parseOpencodeErrorBody(' {"name":"A"} '), { name: "A" });
  assert.equal(parseOpencodeErrorBody(" Bad gateway\n"), "Bad gateway");
  assert.equal(parseOpencodeErrorBody(" \n"), undefined);
});
