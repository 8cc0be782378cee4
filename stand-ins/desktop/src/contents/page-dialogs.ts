// What a page itself asks of the member: alert, confirm, "leave this page?" and file inputs.
import type { EventEmitter } from "node:events";
import type { BrowserWindow, Dialog } from "electron";
import { emitSafely, raise } from "../api/events.ts";
import { ignoreGone } from "../chromium/connection.ts";
import type { ContentsFeature, Page } from "./page.ts";

type Request = { dialogType: string; messageText: string };
type Reply = (accept: boolean, text: string) => void;

export function createPageDialogs(
  dialog: Dialog,
  windowOf: (page: Page) => BrowserWindow | undefined,
): ContentsFeature {
  return (page) => {
    // The real runtime's private events: an app takes dialogs over by replacing this listener.
    const contents = page.contents as unknown as EventEmitter;
    // Set only while an alert or confirm is up; the other dialog types are answered without it.
    let open: AbortController | undefined;

    // The answer is the index of the pressed button, so 0 accepts and Cancel, at 1, declines.
    // `open` must be set before this runs, or the box gets no signal to close it by.
    contents.on("-run-dialog", async ({ dialogType, messageText }: Request, reply: Reply) => {
      const buttons = dialogType === "confirm" ? ["OK", "Cancel"] : ["OK"];
      const options = { message: messageText, buttons, signal: open?.signal };
      const { response } = await dialog.showMessageBox(windowOf(page)!, options);
      reply(response === 0, "");
    });

    page.frames.on("Page.javascriptDialogOpening", ({ type, message }, { send }) => {
      const asking = new AbortController();
      const reply = (accept: boolean) => {
        // An answer that comes after `cancel` is dropped. It would otherwise clear the state of a
        // newer dialog and answer that one instead.
        if (asking.signal.aborted) return;
        open = undefined;
        page.isBlocked = false;
        send("Page.handleJavaScriptDialog", { accept }).catch(ignoreGone);
      };
      if (type === "beforeunload") {
        // True when a listener prevents the default, which here means that the page may be left.
        // If not, "kept" lets a waiting `leave` resolve with false.
        const mayLeave = raise(contents, "will-prevent-unload");
        reply(mayLeave);
        if (!mayLeave) page.signals.emit("kept");
        return;
      }
      if (type === "prompt") return reply(false);
      open = asking;
      page.isBlocked = true;
      const request = { dialogType: type, messageText: message, frame: page.contents.mainFrame };
      emitSafely(contents, "-run-dialog", request, reply);
    });

    function cancel() {
      // After a normal reply `open` is already empty, so the closing that Chromium then reports
      // raises no "-cancel-dialogs".
      if (!open) return;
      open.abort();
      open = undefined;
      page.isBlocked = false;
      emitSafely(contents, "-cancel-dialogs");
    }
    page.frames.on("Page.javascriptDialogClosed", cancel);
    page.signals.on("committed", cancel).on("crashed", cancel).on("closed", cancel);

    // Asked of each session, so choosers in frames with their own process arrive too. The files go
    // back through the session that reported the chooser.
    page.onSetUp(({ send }) => [send("Page.setInterceptFileChooserDialog", { enabled: true })]);
    page.frames.on("Page.fileChooserOpened", async ({ mode, backendNodeId }, { send }) => {
      if (page.hasOwnChoosers) return;
      const { filePaths: files } = await dialog.showOpenDialog(windowOf(page)!, {
        properties: mode === "selectMultiple" ? ["openFile", "multiSelections"] : ["openFile"],
      });
      // Nothing was chosen, so the input keeps what it has.
      if (files.length === 0) return;
      await send("DOM.setFileInputFiles", { files, backendNodeId }).catch(ignoreGone);
    });
    return {};
  };
}
