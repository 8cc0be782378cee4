// A page's alerts and confirms. In an agent's tab the agent answers them, or the member while they have
// the tab. The runtime has no public way to take them over, and this file alone knows its private events.
import type { EventEmitter } from "node:events";
import { shownText } from "@ombrelay/types/shown-text";
import type { WebContents } from "electron";
import {
  type BrowserTab,
  isAgentsTab,
  livePageOf,
  noteClickOrKey,
  type PageDialog,
} from "./tab.ts";

const RUN_DIALOG = "-run-dialog";
const CANCEL_DIALOGS = "-cancel-dialogs";
/** A page that opens one dialog after another then costs the app next to nothing. */
const DISMISS_AFTER_MS = 1000;

type Request = { dialogType: string; messageText: string };
type Reply = (accept: boolean, text: string) => void;

export function takeOverDialogs(tab: BrowserTab, page: WebContents) {
  const events: EventEmitter = page;
  // The runtime's own listener shows the dialog to the member.
  const usualHandling = events.listeners(RUN_DIALOG);
  events.removeAllListeners(RUN_DIALOG);

  events.on(RUN_DIALOG, (request: Request, reply: Reply) => {
    // The click that opened the dialog may be long past when it's answered. An alert has no other answer
    // than OK, and any page can show one without a click.
    const isOkClick = request.dialogType === "confirm" || tab.popups.isOpen();
    function showToMember(messageText: string) {
      const onAnswer: Reply = (accept, text) => {
        if (accept && isOkClick) noteClickOrKey(tab);
        reply(accept, text);
      };
      for (const handle of usualHandling) handle.call(page, { ...request, messageText }, onAnswer);
    }
    if (!isAgentsTab(tab)) return showToMember(request.messageText);

    const dialog: PageDialog = {
      type: request.dialogType,
      message: request.messageText,
      isOkClick,
      askMember() {
        tab.dialog = undefined;
        // The box looks like one of the app's own, and the page may be in no window.
        const site = URL.parse(page.getURL())?.host;
        const words = [site, request.messageText].filter(Boolean);
        showToMember(shownText(words.join("\n\n")));
      },
      answer(accept, text) {
        tab.dialog = undefined;
        reply(accept, text);
      },
    };
    tab.dialog = dialog;
    if (tab.holder !== "agent") return passDialogOn(tab);
    for (const listener of [...tab.onDialog]) listener(dialog);
  });
  events.on(CANCEL_DIALOGS, () => {
    tab.dialog = undefined;
  });
}

/** Once the agent no longer has the tab, the member answers its open dialog, or nobody does. */
export function passDialogOn(tab: BrowserTab) {
  const { dialog } = tab;
  if (tab.holder === "member") return dialog?.askMember();
  const dismiss = () => {
    const isOpen = livePageOf(tab) && tab.dialog === dialog;
    if (isOpen && tab.holder === "nobody") dialog?.answer(false, "");
  };
  if (dialog) setTimeout(dismiss, DISMISS_AFTER_MS).unref();
}
