import { type FSWatcher, readdirSync, watch } from "node:fs";
import { join } from "node:path";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { HISTORY_FOLDER } from "./walks.ts";

type Listeners = { onChange(): void; onError(): void };

/** A closed folder, or one that is gone by now. */
const UNWATCHED: unknown[] = ["EACCES", "ENOENT"];

/**
 * Watches a folder with all that lies in it now, and returns how to end that. On Linux, what happens in
 * folders that are made later goes unheard, so begin anew after a change.
 */
export function watchTree(root: string, { onChange, onError }: Listeners): () => void {
  const watchers: FSWatcher[] = [];
  const end = () => {
    for (const watcher of watchers) watcher.close();
  };
  function add(folder: string, recursive = false) {
    const watcher = watch(folder, { recursive, persistent: false }, onChange);
    watchers.push(watcher.on("error", onError));
  }
  /**
   * The runtime's own recursive watch follows links there, on this thread: the whole app would stand
   * still while a linked drive is silent.
   */
  function addEach(folder: string) {
    add(folder);
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      if (!entry.isDirectory() || entry.name === HISTORY_FOLDER) continue;
      try {
        addEach(join(folder, entry.name));
      } catch (error) {
        if (!UNWATCHED.includes(errorCodeOf(error))) throw error;
      }
    }
  }
  try {
    if (process.platform === "linux") addEach(root);
    else add(root, true);
  } catch (error) {
    end();
    throw error;
  }
  return end;
}
