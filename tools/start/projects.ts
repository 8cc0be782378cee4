// Puts projects into the app's list before it starts.
import { existsSync } from "node:fs";
import { cp } from "node:fs/promises";
import { join } from "node:path";
import { holdsPlenvoFolders, type Roots } from "@ombrelay/foundation/layout/folder-layout";
import { newEntries, projectEntry } from "../../apps/desktop/shell/workspaces/entries.ts";
import { createListFile } from "../../apps/desktop/shell/workspaces/list-file.ts";
import { Problem } from "./options.ts";

/** One to try the agent on, and one whose files it may not read from there. */
const EXAMPLES = ["garden", "diary"];

/** The folder that was asked for, else the examples at a data folder's first start. */
export async function listProjects(roots: Roots, workspace: string | undefined) {
  if (workspace && (await holdsPlenvoFolders(roots, workspace))) {
    throw new Problem(
      `${workspace} holds the app's own data, so it can't be a project. Name another place after --data.`,
    );
  }
  const folders = workspace ? [workspace] : await layExamples(roots);
  const entries = folders.map((folder) => projectEntry(folder));
  const selectedId = entries[0]?.id;
  if (!selectedId) return;
  const list = createListFile({
    path: roots.desktop.workspacesFile,
    recover: async () => [],
    tellOfLoss() {},
  });
  await list.change(({ workspaces, activeId }) => ({
    selectedId,
    watchedId: selectedId,
    activeId,
    workspaces: [...workspaces, ...newEntries(entries, workspaces)],
  }));
}

async function layExamples({ realHome, desktop }: Roots) {
  const place = join(realHome, "Examples");
  const folders = EXAMPLES.map((name) => join(place, name));
  if ([desktop.workspacesFile, ...folders].some((path) => existsSync(path))) return [];
  // With them come a few documents to attach.
  await cp(join(import.meta.dirname, "example"), place, { recursive: true, force: false });
  return folders;
}
