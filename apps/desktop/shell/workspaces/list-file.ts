// The file of the workspace list. Everything that writes it, repairs included, runs in one queue:
// of two overlapping changes the later would otherwise undo the earlier.
import { rm } from "node:fs/promises";
import { isDeepStrictEqual } from "node:util";
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { ensurePrivateFile, writePrivateFile } from "@ombrelay/foundation/files/private-files";
import type { WorkspaceEntry, WorkspaceList } from "@ombrelay/types/desktop/workspaces";
import { readJsonFile, warnOfTrailingData, writePrivateJson } from "./json-file.ts";
import { listOfStored, repairList, storedFormOf } from "./list-form.ts";

type Needs = {
  path: string;
  /** The projects to begin with while the file doesn't exist, the one to select first. */
  recover(): Promise<WorkspaceEntry[]>;
};

type Change = (list: WorkspaceList) => WorkspaceList | Promise<WorkspaceList>;

export type ListFile = ReturnType<typeof createListFile>;

export function createListFile({ path, recover }: Needs) {
  const writes = createJobQueue();
  const damagedCopy = `${path}.damaged`;

  async function load() {
    // The file holds tokens, and an older version may have left it readable by others.
    await ensurePrivateFile(path);
    const file = await readJsonFile(path);
    const stored = listOfStored(file.value);
    const workspaces = file.found === "missing" ? await recover() : [];
    const id = workspaces[0]?.id;
    const list = id
      ? { selectedId: id, watchedId: id, activeId: id, workspaces }
      : repairList(stored);
    const needsRepair = file.found === "trailing-data" || !isDeepStrictEqual(list, stored);
    return { file, list, needsRepair };
  }

  function change(next: Change): Promise<WorkspaceList> {
    return writes.run(async () => {
      const { file, list } = await load();
      // Writing now would replace the member's list with one built from nothing.
      if (file.found === "unreadable") throw file.error;
      const written = storedFormOf(await next(list));
      if (file.found === "damaged") {
        await writePrivateFile(damagedCopy, file.text);
        console.warn(`[workspaces] the list was damaged; its text is kept in ${damagedCopy}`);
      }
      await writePrivateJson(path, written);
      if (file.found === "trailing-data") warnOfTrailingData(path);
      if (file.found === "missing" && list.workspaces.length > 0) logRecovery(list);
      return written;
    });
  }

  return {
    /** A file that is missing, damaged or unreadable reads as the empty list. */
    async read(): Promise<WorkspaceList> {
      const { list, needsRepair } = await load();
      return needsRepair ? change((repaired) => repaired) : list;
    },

    /** Reads the list once the changes before have ended, and writes what `next` makes of it. */
    change,

    remove: () =>
      writes.run(async () => {
        for (const file of [path, damagedCopy]) await rm(file, { force: true });
      }),
  };
}

function logRecovery({ workspaces, selectedId }: WorkspaceList): void {
  console.info("[migration] recovered desktop workspaces from persisted Brivane Plenvo state", {
    count: workspaces.length,
    selectedWorkspaceId: selectedId,
  });
}
