// The file of the workspace list. Everything that writes it, repairs included, runs in one queue:
// of two overlapping changes the later would otherwise undo the earlier.
import { rm } from "node:fs/promises";
import { isDeepStrictEqual } from "node:util";
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { ensurePrivateFile, writePrivateFile } from "@ombrelay/foundation/files/private-files";
import type { WorkspaceEntry, WorkspaceList } from "@ombrelay/types/desktop/workspaces";
import { type JsonFile, readJsonFile, warnOfTrailingData, writePrivateJson } from "./json-file.ts";
import { listOfStored, repairList, storedFormOf } from "./list-form.ts";
import { damagedCopyOf, type TellOfLostList } from "./lost-lists.ts";

type Needs = {
  path: string;
  /**
   * The projects that are known from elsewhere, for a list that was lost; the one to select first.
   * None when the list isn't there because there never was one.
   */
  recover(file: JsonFile): Promise<WorkspaceEntry[]>;
  tellOfLoss: TellOfLostList;
};

type Change = (list: WorkspaceList) => WorkspaceList | Promise<WorkspaceList>;

export type ListFile = ReturnType<typeof createListFile>;

export function createListFile({ path, recover, tellOfLoss }: Needs) {
  const writes = createJobQueue();
  const damagedCopy = damagedCopyOf(path);
  let isRemoved = false;

  async function load() {
    // The file holds tokens, and an older version may have left it readable by others.
    await ensurePrivateFile(path);
    const file = await readJsonFile(path);
    const stored = listOfStored(file.value);
    const isThere = file.found === "whole" || file.found === "trailing-data";
    const workspaces = isThere ? [] : await recover(file);
    const isLost = workspaces.length > 0 || file.found === "damaged" || file.found === "unreadable";
    const id = workspaces[0]?.id;
    const list = id
      ? { selectedId: id, watchedId: id, activeId: id, workspaces }
      : repairList(stored);
    const isOdd = isLost || file.found === "trailing-data" || !isDeepStrictEqual(list, stored);
    return { file, list, isLost, needsRepair: isOdd };
  }

  function change(next: Change): Promise<WorkspaceList> {
    return writes.run(async () => {
      const { file, list, isLost } = await load();
      // Not before: on Windows a write under way can make the file look lost.
      if (isLost && !(isRemoved && file.found === "missing")) tellOfLoss(path, file);
      // Writing now would replace the member's list with one built from nothing.
      if (file.found === "unreadable") throw file.error;
      const written = storedFormOf(await next(list));
      if (file.found === "damaged") await writePrivateFile(damagedCopy, file.text);
      await writePrivateJson(path, written);
      if (file.found === "trailing-data") warnOfTrailingData(path);
      if (file.found === "missing" && list.workspaces.length > 0) logRecovery(list);
      return written;
    });
  }

  return {
    /** A list that was lost reads as the projects that are known from elsewhere. */
    async read(): Promise<WorkspaceList> {
      const { file, list, needsRepair } = await load();
      if (!needsRepair) return list;
      return change((repaired) => repaired).catch((error: unknown) => {
        if (file.found === "unreadable") return list;
        throw error;
      });
    },

    /** Reads the list once the changes before have ended, and writes what `next` makes of it. */
    change,

    remove: () =>
      writes.run(async () => {
        isRemoved = true;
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
