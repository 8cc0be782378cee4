// Asks the member before a page goes that holds unsaved text. The web view itself shows no such
// question: it stays on the page without a word, as if the member's click had been lost.
import { firstOf } from "@ombrelay/foundation/async/first-of";
import type { Language } from "@ombrelay/types/languages";
import { shownName } from "@ombrelay/types/shown-text";
import type { BrowserWindow, MessageBoxOptions, WebContents } from "electron";
import { isTextKey, onClickOrKey } from "../browser/popup-gate.ts";
import { isPopoutRequest } from "./window-open.ts";

/** After which a page that hasn't said whether it holds unsaved text counts as one that does. */
const ANSWER_MS = 1000;
const [LEAVE, STAY] = [0, 1];

/**
 * Raises the event by which a browser finds out whether a page may be left. The web view does so only
 * when it really leaves or closes the page, which is too early while the member may still say no.
 */
const HOLDS_UNSAVED_TEXT = `(() => {
  const event = document.createEvent("BeforeUnloadEvent");
  event.initEvent("beforeunload", false, true);
  return !window.dispatchEvent(event) || event.returnValue !== "";
})()`;

const WORDS: Record<
  Language,
  { message: string; detail(sites: string): string; buttons: string[] }
> = {
  en: {
    message: "Leave without saving?",
    detail: (sites) => `What you have entered on ${sites} may not be saved.`,
    buttons: ["Leave", "Stay"],
  },
  sv: {
    message: "Lämna sidan utan att spara?",
    detail: (sites) => `Det du har skrivit in på ${sites} kanske inte har sparats.`,
    buttons: ["Lämna sidan", "Stanna på sidan"],
  },
  da: {
    message: "Forlad siden uden at gemme?",
    detail: (sites) => `Det, du har indtastet på ${sites}, er måske ikke gemt.`,
    buttons: ["Forlad siden", "Bliv på siden"],
  },
  nb: {
    message: "Forlate siden uten å lagre?",
    detail: (sites) => `Det du har skrevet inn på ${sites}, er kanskje ikke lagret.`,
    buttons: ["Forlat siden", "Bli på siden"],
  },
  fi: {
    message: "Poistutaanko tallentamatta?",
    detail: (sites) => `Sivustolle ${sites} kirjoittamiasi tietoja ei ehkä ole tallennettu.`,
    buttons: ["Poistu", "Pysy sivulla"],
  },
};

/** A browser tab, or a window that an app window's page opened for a local program, such as a notebook. */
export type PageHolder = {
  /** The member has typed in its present page, and would lose that with the page. */
  holdsMembersText?: boolean;
  /** What the member did last, if that may leave the page: it is taken again once they agree. */
  step?: () => unknown;
  /** The app window with which a local program's window closes. */
  appWindow?: BrowserWindow;
};

type Needs = {
  showMessageBox(options: MessageBoxOptions): Promise<{ response: number }>;
  language(): Language;
};

export type UnsavedText = ReturnType<typeof createUnsavedText>;

export function createUnsavedText({ showMessageBox, language }: Needs) {
  const pages = new Map<PageHolder, WebContents>();

  async function mayLeave(sites: string[]) {
    const { message, detail, buttons } = WORDS[language()];
    const { response } = await showMessageBox({
      type: "question",
      message,
      detail: detail([...new Set(sites)].join(", ")),
      buttons,
      defaultId: STAY,
      cancelId: STAY,
      noLink: true,
    });
    return response === LEAVE;
  }

  async function mayLoseTextIn(holders: PageHolder[]): Promise<boolean> {
    const sites = await Promise.all(holders.map((holder) => unsavedSiteOf(pages.get(holder))));
    const unsaved = sites.filter((site) => site !== undefined);
    if (unsaved.length > 0 && !(await mayLeave(unsaved))) return false;
    for (const holder of holders) holder.holdsMembersText = false;
    return true;
  }

  /** Asks when the page would not be left, unless the member isn't there to be asked. */
  function watch(holder: PageHolder, page: WebContents, isMembers: () => boolean) {
    let hasAgreed = false;
    pages.set(holder, page);
    page.once("destroyed", () => pages.delete(holder));
    onClickOrKey(page, (input) => {
      // Only the page knows what a click in it does, so the member clicks again.
      holder.step = () => {};
      if (!isTextKey(input) || !isMembers()) return;
      holder.holdsMembersText = true;
      // Space also presses a button, by which the member may be about to leave.
      if (input.key !== " ") hasAgreed = false;
    });
    // Preventing this event leaves the page.
    page.on("will-prevent-unload", (event) => {
      if (hasAgreed || !isMembers()) {
        // The next page in this place asks again.
        hasAgreed = false;
        return event.preventDefault();
      }
      const { step } = holder;
      // A page that leaves by itself again and again can't keep the member busy.
      if (!step) return;
      holder.step = undefined;
      void mayLeave([siteOf(page)]).then((agreed) => {
        hasAgreed = agreed;
        if (agreed && !page.isDestroyed()) step();
      });
    });
  }

  /** Watches what the app window's page opens, and what that opens in turn. */
  function watchProgramWindows(
    appWindow: BrowserWindow,
    isEnding: () => boolean,
    opener = appWindow.webContents,
  ) {
    opener.on("did-create-window", (window, request) => {
      // The app's own page draws a pane, and keeps what is typed there.
      if (isPopoutRequest(request)) return;
      const holder: PageHolder = { appWindow };
      window.on("close", () => {
        holder.step = () => window.close();
      });
      // Once the app is ending nothing asks any more, since its shutdown has already run.
      watch(holder, window.webContents, () => !isEnding());
      watchProgramWindows(appWindow, isEnding, window.webContents);
    });
  }

  /** For what ends all of these together. True at once where the member has typed nothing. */
  function mayEnd(holders: PageHolder[]): true | Promise<boolean> {
    const typedIn = holders.filter(({ holdsMembersText }) => holdsMembersText);
    return typedIn.length === 0 || mayLoseTextIn(typedIn);
  }

  return {
    watch,
    watchProgramWindows,
    mayEnd,
    /** For a quit or the close of the last app window, which end the browser's tabs, too. */
    mayQuit: () => mayEnd([...pages.keys()]),
    /** For the close of one of several app windows. */
    mayClose: (window: BrowserWindow) =>
      mayEnd([...pages.keys()].filter(({ appWindow }) => appWindow === window)),
  };
}

const siteOf = (page: WebContents) => shownName(URL.parse(page.getURL())?.host ?? "");

/**
 * The site of a page that holds unsaved text. A form or an editor often lies in a frame. Of the frames
 * only a clear yes counts: many run no scripts.
 */
async function unsavedSiteOf(page: WebContents | undefined): Promise<string | undefined> {
  // Nothing is left to lose in a page that has crashed, whose frames can't be read.
  if (!page || page.isCrashed()) return undefined;
  const site = siteOf(page);
  const answers = page.mainFrame.framesInSubtree.map((frame) => {
    const answer = frame.executeJavaScript(HOLDS_UNSAVED_TEXT).catch(() => undefined);
    return firstOf(answer, { ms: ANSWER_MS });
  });
  const [top, ...framed] = await Promise.all(answers);
  return top !== false || framed.includes(true) ? site : undefined;
}
