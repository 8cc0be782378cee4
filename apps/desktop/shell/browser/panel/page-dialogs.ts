// In an agent's tab the agent answers the page's alerts and confirms, unless the member has the tab.
// The runtime has no public way to take them over. This file alone knows its private events.
import type { EventEmitter } from "node:events";
import type { WebContents } from "electron";
import type { BrowserTab, PageDialog } from "./tab.ts";

const RUN_DIALOG = "-run-dialog";
const CANCEL_DIALOGS = "-cancel-dialogs";

type Request = { dialogType: string; messageText: string };
type Reply = (accept: boolean, text: string) => void;

export function takeOverDialogs(tab: BrowserTab, page: WebContents) {
  const events: EventEmitter = page;
  // The runtime's own listener shows the dialog to the member.
  const usualHandling = events.listeners(RUN_DIALOG);
  events.removeAllListeners(RUN_DIALOG);

  events.on(RUN_DIALOG, (request: Request, reply: Reply) => {
    const askMember = () => {
      tab.dialog = undefined;
      for (const handle of usualHandling) handle.call(page, request, reply);
    };
    if (tab.membersTurn) return askMember();
    const dialog: PageDialog = {
      type: request.dialogType,
      message: request.messageText,
      askMember,
      answer(accept, text) {
        tab.dialog = undefined;
        reply(accept, text);
      },
    };
    tab.dialog = dialog;
    for (const listener of [...tab.onDialog]) listener(dialog);
  });
  events.on(CANCEL_DIALOGS, () => {
    tab.dialog = undefined;
  });

  // Preventing this event leaves the page although it asked "Leave this page?".
  page.on("will-prevent-unload", (event) => {
    if (!tab.membersTurn) event.preventDefault();
  });
}
