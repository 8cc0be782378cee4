// The file that brings the member's tabs back after a restart. An agent reopens what it needs.
import { renameSync } from "node:fs";
import { rm } from "node:fs/promises";
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { readJsonObject } from "@ombrelay/foundation/files/json-object";
import { renameWithRetry, replaceFileWhole } from "@ombrelay/foundation/files/private-files";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textOf } from "@ombrelay/foundation/values/texts";
import type { PanelTab } from "@ombrelay/types/desktop/browser";
import { replaceFileNow } from "../../runtime/replace-file-now.ts";

const SAVE_TABS_MS = 500;

type SavedTab = Pick<PanelTab, "id" | "url" | "label" | "chatId">;
export type SavedTabs = { tabs: SavedTab[]; activeTabId: string | null };

const isSavable = (url: string) => /^https?:$/.test(URL.parse(url)?.protocol ?? "");

export function createSavedTabs(file: string) {
  const writes = createJobQueue();
  /** The newest text: written, being written or waiting for the timer. None after a failed write. */
  let wanted: string | undefined;
  let written: string | undefined;
  let timer: NodeJS.Timeout | undefined;

  function fail(error: unknown) {
    wanted = undefined;
    console.warn("[browser] saving the member's tabs failed", error);
  }

  async function writeWanted() {
    const text = wanted;
    if (text === undefined || text === written) return;
    // Checked in the same turn as the rename, so that this never undoes a later `saveMemberTabsNow`.
    const renameFn = async (from: string, to: string) => {
      if (wanted !== text) return rm(from);
      renameSync(from, to);
      written = text;
    };
    await replaceFileWhole(file, text, {
      move: (from, to) => renameWithRetry(from, to, { renameFn }),
    });
  }

  return {
    /** A missing or damaged file is no tabs. */
    read(): SavedTabs {
      const { tabs, activeTabId } = readJsonObject(file) ?? {};
      return {
        tabs: Array.isArray(tabs) ? tabs.flatMap(readTab) : [],
        activeTabId: textOf(activeTabId) ?? null,
      };
    },

    /** Writes after a short delay, so a page that changes its tab all the time costs few writes. */
    saveMemberTabs(state: SavedTabs) {
      const text = textToSave(state);
      if (text === wanted) return;
      wanted = text;
      timer ??= setTimeout(() => {
        timer = undefined;
        writes.run(writeWanted).catch(fail);
      }, SAVE_TABS_MS);
    },

    /** Writes what is pending before it returns, since the process may end before the timer. */
    saveMemberTabsNow() {
      clearTimeout(timer);
      timer = undefined;
      if (wanted === undefined || wanted === written) return;
      try {
        replaceFileNow(file, wanted);
        written = wanted;
      } catch (error) {
        fail(error);
      }
    },
  };
}

function textToSave(state: SavedTabs): string {
  const tabs = state.tabs
    .filter(({ url }) => isSavable(url))
    .map(({ id, url, label, chatId }) => ({ id, url, label, chatId }));
  const activeTabId = tabs.find(({ id }) => id === state.activeTabId)?.id ?? null;
  return JSON.stringify({ tabs, activeTabId });
}

function readTab(entry: unknown): SavedTab[] {
  const { id, url, label, chatId } = fieldsOf(entry);
  if (typeof id !== "string" || typeof url !== "string" || !isSavable(url)) return [];
  return [{ id, url, label: textOf(label) || url, chatId: textOf(chatId) || null }];
}
