// A macOS app that runs from Downloads or from its disk image is read-only, and can't be updated.
import { messageOf } from "@ombrelay/foundation/values/errors";
import type { DialogWords } from "@ombrelay/types/desktop/windows";
import type { App, MessageBoxOptions } from "electron";

type Needs = {
  app: Pick<App, "isPackaged" | "isInApplicationsFolder" | "moveToApplicationsFolder">;
  dialog: { showMessageBox(options: MessageBoxOptions): Promise<{ response: number }> };
  platform: NodeJS.Platform;
  /** A test copy is meant to run where it is, and the question would hold its start. */
  scratchRun: boolean;
  words: DialogWords;
};

/** True when the app was moved: this run then quits, and the moved app starts. */
export async function offerMoveToApplications(needs: Needs): Promise<boolean> {
  const { app, dialog, platform, scratchRun, words } = needs;
  if (platform !== "darwin" || !app.isPackaged || scratchRun) return false;
  if (app.isInApplicationsFolder()) return false;
  const { response } = await dialog.showMessageBox({
    type: "question",
    buttons: [words.moveConfirm, words.moveNotNow],
    defaultId: 0,
    cancelId: 1,
    message: words.moveMessage,
    detail: words.moveDetail,
  });
  try {
    return response === 0 && app.moveToApplicationsFolder();
  } catch (error) {
    console.warn("[move-to-applications] move failed", messageOf(error));
    return false;
  }
}

export const isReadOnlyVolumeError = (error: unknown) => /read-only volume/i.test(messageOf(error));
