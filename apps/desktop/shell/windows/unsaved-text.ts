// Asks the member before a page goes that holds unsaved text. The web view itself shows no such
// question: it stays on the page without a word, as if the member's click had been lost.
import { firstOf } from "@ombrelay/foundation/async/first-of";
import type { Language } from "@ombrelay/types/languages";
import { shownName } from "@ombrelay/types/shown-text";
import type { BrowserWindow, MessageBoxOptions, WebContents } from "electron";
import { isTextKey, onClickOrKey } from "../browser/popup-gate.ts";
import { reveal } from "./bring-forward.ts";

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

type Words = { message: string; detail(sites: string): string; buttons: [string, string] };

const WORDS: Record<Language, Words> = {
  en: {
    message: "Leave without saving?",
    detail: (sites) => `What you have entered on ${sites} may not be saved.`,
    buttons: ["Leave", "Stay"],
  },
  sv: {
    message: "Lämna utan att spara?",
    detail: (sites) => `Det du har skrivit in på ${sites} kanske inte har sparats.`,
    buttons: ["Lämna", "Stanna kvar"],
  },
  da: {
    message: "Forlad uden at gemme?",
    detail: (sites) => `Det, du har indtastet på ${sites}, er måske ikke gemt.`,
    buttons: ["Forlad", "Bliv"],
  },
  nb: {
    message: "Forlate uten å lagre?",
    detail: (sites) => `Det du har skrevet inn på ${sites}, er kanskje ikke lagret.`,
    buttons: ["Forlat", "Bli"],
  },
  fi: {
    message: "Poistutaanko tallentamatta?",
    detail: (sites) => `Sivustolle ${sites} kirjoittamiasi tietoja ei ehkä ole tallennettu.`,
    buttons: ["Poistu", "Pysy sivulla"],
  },
};

/** A browser tab, or the window of a local program's page. */
export type PageHolder = {
  /** Kept here because a view or a window forgets its page once that is destroyed. */
  contents?: WebContents;
  /** The member has typed in its present page, and would lose that with the page. */
  holdsMembersText?: boolean;
  /** What the member did last, if that may leave the page: it is taken again once they agree. */
  step?: () => unknown;
};

type Watched = {
  window(): BrowserWindow | undefined;
  /** Whether the member is there to be asked. Otherwise the page is left without a question. */
  isMembers(): boolean;
};

type Needs = {
  /** The app window used last. */
  getWindow(): BrowserWindow | undefined;
  showMessageBox(
    window: BrowserWindow | undefined,
    options: MessageBoxOptions,
  ): Promise<{ response: number }>;
  language(): Language;
};

export type UnsavedText = ReturnType<typeof createUnsavedText>;

export function createUnsavedText({ getWindow, showMessageBox, language }: Needs) {
  let isAsking = false;

  async function mayLeave(pages: WebContents[], window: BrowserWindow | undefined) {
    // Another click on the same cross must not add a second question.
    if (isAsking) return false;
    isAsking = true;
    const { message, detail, buttons } = WORDS[language()];
    const sites = new Set(pages.map((page) => shownName(URL.parse(page.getURL())?.host ?? "")));
    try {
      const { response } = await showMessageBox(window, {
        type: "question",
        message,
        detail: detail([...sites].join(", ")),
        buttons,
        defaultId: STAY,
        cancelId: STAY,
        noLink: true,
      });
      return response === LEAVE;
    } finally {
      isAsking = false;
    }
  }

  async function mayLoseTextIn(holders: PageHolder[]): Promise<boolean> {
    const pages = holders.flatMap(({ contents }) => contents ?? []);
    const answers = await Promise.all(pages.map(holdsUnsavedText));
    const holding = pages.filter((page, at) => answers[at] && !page.isDestroyed());
    if (holding.length > 0) {
      const window = getWindow();
      // A minimized window would hide the question.
      if (window) reveal(window);
      if (!(await mayLeave(holding, window))) return false;
    }
    for (const holder of holders) holder.holdsMembersText = false;
    return true;
  }

  return {
    /**
     * For what ends all of these together, such as a quit. The member is asked once. True at once where
     * they have typed nothing.
     */
    mayEnd(holders: readonly PageHolder[]): true | Promise<boolean> {
      const typedIn = holders.filter(({ holdsMembersText }) => holdsMembersText);
      return typedIn.length === 0 || mayLoseTextIn(typedIn);
    },

    /** Asks when the page would not be left. */
    watch(holder: PageHolder, page: WebContents, { window, isMembers }: Watched) {
      let hasAgreed = false;
      onClickOrKey(page, (input) => {
        // Only the page knows what a click in it does, so the member clicks again.
        holder.step = () => {};
        if (!isTextKey(input) || !isMembers()) return;
        holder.holdsMembersText = true;
        hasAgreed = false;
      });
      page.on("did-navigate", () => {
        hasAgreed = false;
      });
      // Preventing this event leaves the page.
      page.on("will-prevent-unload", (event) => {
        if (hasAgreed || !isMembers()) return event.preventDefault();
        const { step } = holder;
        // A page that leaves by itself again and again can't keep the member busy.
        if (!step) return;
        holder.step = undefined;
        void mayLeave([page], window()).then((agreed) => {
          hasAgreed = agreed;
          if (agreed && !page.isDestroyed()) step();
        });
      });
    },
  };
}

/** A form or an editor often lies in a frame. Of the frames only a clear yes counts: many run no scripts. */
async function holdsUnsavedText(page: WebContents): Promise<boolean> {
  // Nothing is left to lose in a page that has crashed, whose frames can't be read.
  if (page.isCrashed()) return false;
  const answers = page.mainFrame.framesInSubtree.map((frame) => {
    const answer = frame.executeJavaScript(HOLDS_UNSAVED_TEXT).catch(() => undefined);
    return firstOf(answer, { ms: ANSWER_MS });
  });
  const [top, ...framed] = await Promise.all(answers);
  return top !== false || framed.includes(true);
}
