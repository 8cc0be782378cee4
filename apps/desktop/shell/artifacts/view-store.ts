// The views that exist, one for each artifact whose tab is open: making, finding and ending them.
import type { ArtifactViewState } from "@ombrelay/types/desktop/artifact-views";
import type { BrowserWindow, View, WebContents, WebContentsView, WebPreferences } from "electron";
import type { Push } from "../bridge/push.ts";
import { onCloseKey, onReloadKey } from "../browser/menu-keys.ts";
import { createEnding, type ProcessNeeds } from "./ending.ts";
import { createPlacing, type WindowNeeds } from "./placing.ts";
import { artifactViewWebPreferences } from "./view-policy.ts";
import { guardView, type ViewRecord } from "./view-record.ts";

export type StoreNeeds = WindowNeeds &
  ProcessNeeds & {
    platform: NodeJS.Platform;
    createView(options: { webPreferences: WebPreferences }): WebContentsView;
    attachEditMenu(
      page: WebContents,
      place: { surface: "artifact"; host(): BrowserWindow | undefined; view: View },
    ): void;
    openExternal(url: string): unknown;
    sendToAppWindows(...push: Push): void;
    now(): number;
    /** For the age of the console's sessions, which also end while the computer sleeps. */
    nowWithSleep(): number;
  };

/**
 * `records` is the one list of what exists: placing and ending read it through the functions
 * passed to them, at the moment they need it, and keep no copy.
 */
export function createViewStore(needs: StoreNeeds & { reload(id: string): void }) {
  const records = new Map<string, ViewRecord>();

  function liveRecord(id: string) {
    const record = records.get(id);
    return record?.page.isDestroyed() ? undefined : record;
  }

  const placing = createPlacing({ ...needs, liveRecord });
  const endPage = createEnding({
    ...needs,
    // A process can serve several pages, so those of the remaining views and of the windows are
    // spared when leftovers are killed.
    pagesInUse: () => [
      ...[...records.values()].map(({ page }) => page),
      ...needs.hostWindows().map(({ webContents }) => webContents),
    ],
  });
  const pushState = (state: ArtifactViewState) =>
    needs.sendToAppWindows("ombrelay:published-artifact:state", state);

  // Takes the view out of its window and forgets it, but leaves the page running; `end` sees to
  // that.
  function release(id: string) {
    placing.hide(id);
    records.delete(id);
  }

  function create(id: string, origin: string): ViewRecord {
    const view = needs.createView({ webPreferences: artifactViewWebPreferences(id) });
    const record = { id, view, page: view.webContents, origin, enteredAt: needs.nowWithSleep() };
    records.set(id, record);
    // Compares the record, not the id. After a close and a new open the same id has another
    // record, and late events of the first page must not act on it.
    const isCurrent = () => records.get(id) === record;
    // Looked up at each use, since a view can move to another window.
    const host = () => placing.windowOf(id);
    function returnKeyboard() {
      host()?.webContents.focus();
      needs.sendToAppWindows("ombrelay:published-artifact:focus-returned", { id });
    }
    guardView(record, { ...needs, isCurrent, pushState, returnKeyboard });
    const isMac = needs.platform === "darwin";
    // The tab belongs to the window's page, so the key closes nothing.
    onCloseKey(record.page, isMac, { press() {} });
    onReloadKey(record.page, isMac, { press: () => needs.reload(id) });
    needs.attachEditMenu(record.page, { surface: "artifact", host, view });
    // A page can go without `end`, for instance when it closes itself. Without `isCurrent`, the
    // late event of a replaced page would remove its successor.
    record.page.on("destroyed", () => isCurrent() && release(id));
    return record;
  }

  return {
    placing,
    liveRecord,
    create,
    pushState,
    // A copy, so a caller may end views while going through it.
    ids: () => [...records.keys()],

    /** Returns whether there was a view. */
    end(id: string, { atOnce = false } = {}): boolean {
      // Not `liveRecord`, so a record whose page is already destroyed is cleared away too.
      const record = records.get(id);
      if (!record) return false;
      // Must come before `endPage`. While the record is listed its page counts as in use, and its
      // own process would be spared as one that is still needed.
      release(id);
      // A stuck page can't use the grace period, so it is crashed and its processes are killed
      // right away.
      endPage(record.page, { isStuck: atOnce || record.unresponsive === true });
      return true;
    },
  };
}
