/*
 * Checks how a member's text becomes a folder name, and that folders asked for at the same moment
 * get different names.
 */
import assert from "node:assert/strict";
import { basename, join } from "node:path";
import { test } from "node:test";
import { PROJECTS_FOLDER_NAME, projectFolderName } from "./project-folder.ts";
import { createDesktop, put } from "./testing/desktop.ts";

// The emoji is two code units: after 79 letters the cut at 80 halves it, and the half is dropped.
for (const [name, folder] of [
  ["../a/b: \t\n c?. ", "a b c"],
  [". <>|", "Project"],
  ["nul.txt", "Project"],
  ["lpt10", "lpt10"],
  [`${"a".repeat(78)}. more`, "a".repeat(78)],
  [`${"a".repeat(79)}🌱`, "a".repeat(79)],
  ["garden 🌱", "garden 🌱"],
]) {
  test(`a project called ${JSON.stringify(name)} gets the folder ${folder}`, () => {
    assert.equal(projectFolderName(name), folder);
  });
}

test("a new project never gets a name that is taken, also when asked at the same moment", async (t) => {
  const { home, call } = await createDesktop(t);
  await put(join(home, PROJECTS_FOLDER_NAME, "Site"), "a file");
  // A file already holds "Site", so 98 calls use up "Site 2" to "Site 99". The 99th attempt is the
  // last, so one more call fails.
  const asked = Array.from({ length: 98 }, () => call("createProjectFolder", "Site"));
  const names = new Set((await Promise.all(asked)).map((folder) => basename(folder)));
  assert.deepEqual([names.size, names.has("Site 2"), names.has("Site 99")], [98, true, true]);
  const message = "There are too many folders called Site.";
  await assert.rejects(call("createProjectFolder", "Site"), { message });
});
