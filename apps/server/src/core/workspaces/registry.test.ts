/*
 * Checks which projects are marked missing, which one the engine starts in, and that a renamed
 * skill reaches both the running configuration and `server.json`. The first test uses real
 * folders, the second a probe that stands in for a slow drive, and the third a real configuration
 * file that is read back.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { NoAnswer } from "@ombrelay/foundation/files/patient-looks";
import { resolveServerConfig } from "../../start/configuration.ts";
import { buildWorkspaceInfos } from "./entries.ts";
import {
  findManagedEngineWorkspace,
  markMissingWorkspaces,
  renameSkillButtons,
} from "./registry.ts";
import { readServerConfigFile } from "./server-file.ts";

let folder = "";
before(async () => {
  folder = await mkdtemp(join(tmpdir(), "registry-"));
});
after(() => rm(folder, { recursive: true }));

test("a project is missing while its folder is, and the engine starts in the first that is there", async () => {
  await mkdir(join(folder, "here"));
  await writeFile(join(folder, "file"), "");
  // The first two count as no projects: they are neither marked missing nor chosen for the engine,
  // although they come before the others.
  const workspaces = await buildWorkspaceInfos(
    [
      { workspaceType: "remote", path: "gone" },
      { path: "" },
      { path: "gone" },
      { path: "file" },
      { path: "here" },
    ],
    folder,
  );
  const missing = () => workspaces.filter(({ missing }) => missing).map(({ name }) => name);

  await markMissingWorkspaces(workspaces);
  assert.deepEqual(missing(), ["gone", "file"]);
  assert.equal(findManagedEngineWorkspace(workspaces)?.name, "here");
  // Once it is back, "gone" takes the engine from "here", since the list's order decides and not
  // which folder was found first.
  await mkdir(join(folder, "gone"));
  await markMissingWorkspaces(workspaces);
  assert.deepEqual(missing(), ["file"]);
  assert.equal(findManagedEngineWorkspace(workspaces)?.name, "gone");
});

test("all projects come back on a drive that is too slow to tell of each in time", async () => {
  const workspaces = await buildWorkspaceInfos(
    ["a", "b", "c", "d"].map((path) => ({ path })),
    "/slow",
  );
  const missing = () => workspaces.filter(({ missing }) => missing).length;
  await markMissingWorkspaces(workspaces, async () => false);
  assert.equal(missing(), 4);
  // Each round answers for two folders and throws for the rest, which then keep their last state.
  // Round one brings back a and b, leaving 2. In round two c and d are asked first because they
  // are missing, leaving 0. Asked in list order, a and b would use up the answers again, and c and
  // d would never return.
  for (const left of [2, 0]) {
    let answers = 2;
    await markMissingWorkspaces(workspaces, async (folder) => {
      if (answers === 0) throw new NoAnswer(folder, false);
      answers -= 1;
      return true;
    });
    assert.equal(missing(), left);
  }
});

test("a project's buttons follow a renamed skill, each once, and the file with them", async () => {
  const configPath = join(folder, "server.json");
  // Replacing "old" gives new, other, new; the set then keeps the first of each, so the result is
  // new, other.
  const workspaces = [{ path: "site", skillButtons: ["old", "other", "new"] }, { path: "docs" }];
  await writeFile(configPath, JSON.stringify({ workspaces }));
  const config = await resolveServerConfig({ workspaces: [], configPath }, {});
  // No project has this button, so it returns before anything is written.
  assert.equal(await renameSkillButtons(config, "absent", "new"), false);
  assert.equal(await renameSkillButtons(config, "old", "new"), true);
  assert.deepEqual(config.workspaces[0]?.skillButtons, ["new", "other"]);
  const { workspaces: stored } = await readServerConfigFile(configPath);
  assert.deepEqual((stored as typeof workspaces)[0]?.skillButtons, ["new", "other"]);
});
