// The moved chats' undo history: one Git object store for each project. It may be large, so it is
// copied while the engine already runs, and the local server holds an undo back until then.
import { existsSync } from "node:fs";
import { copyFile, readdir } from "node:fs/promises";
import { join } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { copyFolder } from "@ombrelay/foundation/files/copy-folder";
import { renameWithRetry } from "@ombrelay/foundation/files/private-files";
import { readChatsState } from "@ombrelay/foundation/move/chats-state";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { changeChatsState } from "../../records.ts";
import { isTaken, remove, STAGING_NAME } from "../../staging.ts";
import { DONE, type MoveStepContext, type MoveStepResult } from "../../step.ts";
import { sizeOf } from "./database-thread.ts";

type Store = { project: string; source: string; target: string };

/** A project's id comes from a database that other programs write. */
const isPlainName = (id: string) => !/^\.{0,2}$|[/\\\0]/.test(id);

export function startUndoHistory(context: MoveStepContext, oldData: string): MoveStepResult {
  const { roots } = context;
  const toCopy: Store[] = [];
  changeChatsState(roots.owner.chatsFile, ({ snapshots }) => {
    for (const [project, state] of Object.entries(snapshots)) {
      const source = join(oldData, "snapshot", project);
      const target = join(roots.engine.data, "snapshot", project);
      // A folder at the target proves nothing: the engine makes one at a chat's first message.
      if (state === "done" && existsSync(target)) continue;
      if (isPlainName(project) && existsSync(source)) {
        snapshots[project] = "pending";
        toCopy.push({ project, source, target });
      } else if (state === "pending" && context.wasPlaced(roots.engine.db)) {
        // It went before it was copied. An undo without it would remove files.
        snapshots[project] = "failed";
      } else if (state !== "failed") delete snapshots[project];
    }
  });
  if (toCopy.length === 0) return DONE;
  context.background(() => copySnapshots(context, toCopy));
  const note = `undo history of ${toCopy.length} project(s) is copying in the background`;
  return { status: "partly done", note };
}

async function copySnapshots(context: MoveStepContext, toCopy: Store[]) {
  const { chatsFile } = context.roots.owner;
  let failures = 0;
  for (const store of toCopy) {
    let outcome: "done" | "failed" = "done";
    try {
      await copyStore(context, store);
    } catch (error) {
      outcome = "failed";
      failures += 1;
      context.skipped(store.source, `the undo history could not be copied: ${messageOf(error)}`);
    }
    // A Reset has emptied the app's folders meanwhile.
    if (!(store.project in readChatsState(chatsFile).snapshots)) return undefined;
    changeChatsState(chatsFile, ({ snapshots }) => {
      snapshots[store.project] = outcome;
    });
  }
  const note = `undo is off for the chats of ${failures} project(s) whose history could not be copied`;
  return failures === 0 ? DONE : ({ status: "partly done", note } as const);
}

async function copyStore(context: MoveStepContext, { source, target }: Store) {
  await context.ensureFreeSpace(await bytesIn(source), context.roots.engine.data);
  const staged = await context.stagePathFor(target);
  try {
    if (!(await isTaken(target))) {
      await copyFolder(source, staged);
      if (await context.place(staged, target)) return;
    }
  } catch (error) {
    await remove(staged);
    if (!(await isTaken(target))) throw error;
  }
  // The engine was first. Without the old objects, an undo would remove the files it should restore.
  await addMissing(source, target);
  context.copied(target);
}

async function bytesIn(folder: string): Promise<number> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile());
  const sizes = await mapBounded(files, ({ parentPath, name }) => sizeOf(join(parentPath, name)));
  return sizes.reduce((sum, size) => sum + size, 0);
}

/** Replaces nothing, and lets each entry appear whole: the engine may be using the store. */
async function addMissing(source: string, target: string): Promise<void> {
  // Git reads a pack by its index, so the pack goes in first.
  const isIndex = ({ name }: { name: string }) => Number(name.endsWith(".idx"));
  const entries = await readdir(source, { withFileTypes: true });
  for (const entry of entries.sort((a, b) => isIndex(a) - isIndex(b))) {
    const [from, to] = [join(source, entry.name), join(target, entry.name)];
    if (!entry.isDirectory() && !entry.isFile()) continue;
    const isAdded = !(await isTaken(to)) && (await addEntry(from, to, entry.isDirectory()));
    if (!isAdded && entry.isDirectory()) await addMissing(from, to);
  }
}

/** Resolves to false when the engine made the entry meanwhile. */
async function addEntry(from: string, to: string, isFolder: boolean): Promise<boolean> {
  const staged = to + STAGING_NAME;
  await remove(staged);
  try {
    await (isFolder ? copyFolder(from, staged) : copyFile(from, staged));
    await renameWithRetry(staged, to);
    return true;
  } catch (error) {
    await remove(staged);
    if (await isTaken(to)) return false;
    throw error;
  }
}
