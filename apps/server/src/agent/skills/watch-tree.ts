import { type FSWatcher, lstatSync, readdirSync, watch } from "node:fs";
import { join, sep } from "node:path";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { HISTORY_FOLDER } from "@ombrelay/skills/skill-folders";

type Listeners = { onChange(): void; onError(): void };

/** A closed folder, or one that is gone by now. */
const UNWATCHED: unknown[] = ["EACCES", "ENOENT"];

/**
 * Watches a folder with all that lies in it, but follows no links, and returns how to end that. What
 * happens in a new folder may go unheard until `onChange` was called for the folder itself.
 */
export function watchTree(root: string, { onChange, onError }: Listeners): () => void {
  const watchers = new Map<string, FSWatcher>();

  function end(folder = root) {
    for (const [path, watcher] of watchers) {
      if (path !== folder && !path.startsWith(folder + sep)) continue;
      watcher.close();
      watchers.delete(path);
    }
  }

  /**
   * The runtime's own recursive watch follows links on Linux, on this thread: the whole app would stand
   * still while a linked drive is silent. It also loses a folder that is replaced by another.
   */
  function addEach(folder: string) {
    const watcher = watch(folder, { persistent: false }, (event, name) => {
      onChange();
      if (event === "rename" && name) lookAgain(join(folder, name));
    });
    watchers.set(folder, watcher.on("error", onError));
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      if (entry.isDirectory() && entry.name !== HISTORY_FOLDER) addIfOpen(join(folder, entry.name));
    }
  }

  function addIfOpen(folder: string) {
    try {
      addEach(folder);
    } catch (error) {
      if (!UNWATCHED.includes(errorCodeOf(error))) throw error;
    }
  }

  /** For what was made, moved or removed. */
  function lookAgain(path: string) {
    if (watchers.has(path)) end(path);
    try {
      const found = lstatSync(path, { throwIfNoEntry: false });
      if (found?.isDirectory() && !path.endsWith(sep + HISTORY_FOLDER)) addIfOpen(path);
    } catch {
      onError();
    }
  }

  try {
    if (process.platform === "linux") addEach(root);
    else {
      const watcher = watch(root, { recursive: true, persistent: false }, onChange);
      watchers.set(root, watcher.on("error", onError));
    }
  } catch (error) {
    end();
    throw error;
  }
  return end;
}
