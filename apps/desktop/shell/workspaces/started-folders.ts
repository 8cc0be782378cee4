// The server tokens file, which tells when each project folder was last started. A lost workspace
// list is rebuilt from it. Older versions kept tokens in its entries; those fields are left alone.
import { access } from "node:fs/promises";
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { lookPatiently, NoAnswer } from "@ombrelay/foundation/files/patient-looks";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { readJsonFile, warnOfTrailingData, writePrivateJson } from "./json-file.ts";
import {
  absoluteFolder,
  normalizeRecoveredWorkspacePath,
  normalizeWorkspacePathKey,
} from "./paths.ts";

/**
 * Keeps the start times in one file. Both changes run their whole read, edit and write as one
 * queued job, so that overlapping calls don't drop each other's entries.
 */
export function createStartedFolders(roots: Roots) {
  const path = roots.desktop.serverTokensFile;
  const writes = createJobQueue();
  const storedForm = (folder: string) => normalizeRecoveredWorkspacePath(folder, roots.platform);

  async function read() {
    const file = await readJsonFile(path);
    const folders = fieldsOf(fieldsOf(file.value).workspaces);
    // Replaces the folder map but keeps the file's other top-level fields. A file that couldn't be
    // read throws its own error here, before anything is written over it.
    async function write(workspaces: Record<string, unknown>): Promise<void> {
      if (file.found === "unreadable") throw file.error;
      await writePrivateJson(path, { ...fieldsOf(file.value), workspaces });
      if (file.found === "trailing-data") warnOfTrailingData(path);
    }
    return { folders, write };
  }

  return {
    record: (folder: string): Promise<void> =>
      writes.run(async () => {
        const { folders, write } = await read();
        // Fields that the entry already has survive; only the time is new.
        const entry = { ...fieldsOf(folders[folder]), updatedAt: Date.now() };
        await write({ ...folders, [folder]: entry });
      }),

    forget: (folder: string): Promise<void> =>
      writes.run(async () => {
        const { folders, write } = await read();
        const all = Object.entries(folders);
        const key = normalizeWorkspacePathKey(folder);
        // Names are compared by key, so every spelling of the folder goes: forgetting "/b" drops
        // "/b/" too.
        const kept = all.filter(([name]) => normalizeWorkspacePathKey(storedForm(name)) !== key);
        // With no match the file isn't written at all.
        if (kept.length < all.length) await write(Object.fromEntries(kept));
      }),

    /** Those that aren't known to be gone, the one started last first. */
    async existing(): Promise<string[]> {
      const folders = Object.entries((await read()).folders).flatMap(([name, entry]) => {
        const { updatedAt } = fieldsOf(entry);
        // An entry without a numeric time counts as 0 and so sorts last.
        const startedAt = typeof updatedAt === "number" ? updatedAt : 0;
        const folder = storedForm(name);
        return folder ? { folder: absoluteFolder(folder, roots.realHome), startedAt } : [];
      });
      // A drive that gives no answer counts as still there; any other error counts as gone.
      // Neither rejects, so one bad folder can't fail the rest.
      const isGone = await Promise.all(
        folders.map(({ folder }) =>
          lookPatiently(folder, () => access(folder)).then(
            () => false,
            (error: unknown) => !(error instanceof NoAnswer),
          ),
        ),
      );
      // Filtered before sorting, because isGone goes by the original positions.
      return folders
        .filter((_, at) => !isGone[at])
        .sort((a, b) => b.startedAt - a.startedAt)
        .map(({ folder }) => folder);
    },
  };
}
