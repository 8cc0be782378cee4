// Asks the member before a page is left that may hold unsaved text. The web view itself shows no such
// question: it stays on the page without a word, as if the member's click had been lost.
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import type { Language } from "@ombrelay/types/languages";
import { shownName } from "@ombrelay/types/shown-text";
import type { BrowserWindow, MessageBoxOptions, WebContents } from "electron";
import { reveal } from "../../windows/bring-forward.ts";
import { isWebAddress } from "../addresses.ts";
import { onClickOrKey } from "../popup-gate.ts";
import type { Selection } from "./selection.ts";
import type { TabStore } from "./store.ts";
import { type BrowserTab, livePageOf, startLoad } from "./tab.ts";

/** In which the member clicks once more in a page whose own step can't be repeated for them. */
const AGREED_MS = 30_000;
/** After which a page that hangs is closed unasked. In an agent's tab the web view waits without end. */
const CLOSING_MS = 3000;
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

type Words = { message: string; detail(site: string): string; buttons: [string, string] };

const WORDS: Record<Language, Words> = {
  en: {
    message: "Leave this page?",
    detail: (site) => `What you have entered on ${site} may not be saved.`,
    buttons: ["Leave", "Stay"],
  },
  sv: {
    message: "Vill du lämna sidan?",
    detail: (site) => `Det du har skrivit in på ${site} kanske inte har sparats.`,
    buttons: ["Lämna", "Stanna kvar"],
  },
  da: {
    message: "Vil du forlade siden?",
    detail: (site) => `Det, du har indtastet på ${site}, er måske ikke gemt.`,
    buttons: ["Forlad", "Bliv"],
  },
  nb: {
    message: "Vil du forlate siden?",
    detail: (site) => `Det du har skrevet inn på ${site}, er kanskje ikke lagret.`,
    buttons: ["Forlat", "Bli"],
  },
  fi: {
    message: "Poistutaanko sivulta?",
    detail: (site) => `Sivustolle ${site} kirjoittamiasi tietoja ei ehkä ole tallennettu.`,
    buttons: ["Poistu", "Pysy sivulla"],
  },
};

export type LeavingNeeds = {
  showMessageBox(
    window: BrowserWindow | undefined,
    options: MessageBoxOptions,
  ): Promise<{ response: number }>;
  language(): Language;
};

type Needs = LeavingNeeds & {
  store: Pick<TabStore, "listedFor">;
  views: { windowOf(tab: BrowserTab): BrowserWindow | undefined };
  selection: Pick<Selection, "closeBrowserTab" | "closeAllBrowserTabs">;
};

/** True at once where nothing would be lost. */
export type MayEnd = () => true | Promise<boolean>;

export type Leaving = ReturnType<typeof createLeaving>;

export function createLeaving(needs: Needs) {
  const { store, views, selection, showMessageBox, language } = needs;
  /** What the member last did to a tab from outside its page, such as Back or a typed address. */
  const steps = new WeakMap<BrowserTab, () => unknown>();
  const agreedUntil = new WeakMap<BrowserTab, number>();
  const asking = new WeakSet<BrowserTab>();
  let isAskingAboutAll = false;

  async function mayLeavePage(
    window: BrowserWindow | undefined,
    page: WebContents,
  ): Promise<boolean> {
    const { message, detail, buttons } = WORDS[language()];
    const site = shownName(URL.parse(page.getURL())?.host ?? "");
    const { response } = await showMessageBox(window, {
      type: "question",
      message,
      detail: detail(site),
      buttons,
      defaultId: STAY,
      cancelId: STAY,
      noLink: true,
    });
    return response === LEAVE;
  }

  function mayLeave(tab: BrowserTab, page: WebContents): Promise<boolean> {
    asking.add(tab);
    return mayLeavePage(views.windowOf(tab), page).finally(() => asking.delete(tab));
  }

  async function mayLeaveAll(tabs: BrowserTab[], mayGoOn: MayEnd): Promise<boolean> {
    // Another click on the window's cross must not ask the same once more.
    if (isAskingAboutAll) return false;
    isAskingAboutAll = true;
    try {
      for (const tab of tabs) {
        const page = livePageOf(tab);
        if (!page || !(await holdsUnsavedText(page)) || livePageOf(tab) !== page) continue;
        const window = views.windowOf(tab);
        // A minimized window would hide the question.
        if (window) reveal(window);
        if (!(await mayLeave(tab, page))) return false;
      }
      // Before the tabs' text is given up, since a member who stays for something else keeps it, too.
      if (!(await mayGoOn())) return false;
    } catch (error) {
      console.warn("[browser] the question about unsaved text failed", error);
    } finally {
      isAskingAboutAll = false;
    }
    for (const tab of tabs) tab.holdsMembersText = false;
    return true;
  }

  /**
   * For what ends every tab that the chat's panel lists or, without a chat, every tab, as a quit does.
   * The member is asked about each page that holds their unsaved text, and then by `mayGoOn`. True at once
   * when they have typed nothing.
   */
  function mayEndAll(chatId?: string, mayGoOn: MayEnd = () => true): ReturnType<MayEnd> {
    const holdsText = ({ holdsMembersText, holder, unresponsive }: BrowserTab) =>
      holdsMembersText && holder === "member" && !unresponsive;
    const tabs = store.listedFor(chatId).filter(holdsText);
    return tabs.length === 0 ? mayGoOn() : mayLeaveAll(tabs, mayGoOn);
  }

  /** Takes the step, and once more if the page asks first and the member agrees to leave it. */
  function takeStep(tab: BrowserTab, step: () => unknown) {
    steps.set(tab, step);
    step();
  }

  return {
    takeStep,
    mayEndAll,
    mayLeavePage,

    /** For the member's own closing of all tabs in a chat's panel. Returns the ids of those closed. */
    async closeAllTabs(chatId: string): Promise<string[]> {
      return (await mayEndAll(chatId)) ? selection.closeAllBrowserTabs(chatId) : [];
    },

    /** For the member's own closing of a tab. Returns its id, or null while its page may yet ask. */
    closeTab(tab: BrowserTab | undefined): string | null {
      const page = livePageOf(tab);
      if (!page || !tab?.holdsMembersText || tab.unresponsive) {
        return selection.closeBrowserTab(tab);
      }
      page.prependOnceListener("destroyed", () => selection.closeBrowserTab(tab));
      const timer = setTimeout(() => selection.closeBrowserTab(tab), CLOSING_MS).unref();
      page.prependOnceListener("will-prevent-unload", () => clearTimeout(timer));
      takeStep(tab, () => page.close({ waitForBeforeUnload: true }));
      return null;
    },

    watch(tab: BrowserTab, page: WebContents) {
      /** The address of the link under the pointer or with the focus. */
      let link = "";
      page.on("update-target-url", (_event, url) => {
        link = url;
      });
      onClickOrKey(page, () => steps.delete(tab));
      page.on("did-navigate", () => {
        steps.delete(tab);
        agreedUntil.delete(tab);
      });
      page.on("did-navigate-in-page", () => steps.delete(tab));

      // Preventing this event leaves the page.
      page.on("will-prevent-unload", (event) => {
        const hasAgreed = steadyNow() <= (agreedUntil.get(tab) ?? Number.NEGATIVE_INFINITY);
        if (tab.holder !== "member" || hasAgreed) return event.preventDefault();
        const clicked = isWebAddress(link) ? () => startLoad(page, link) : undefined;
        const step = steps.get(tab) ?? clicked;
        // A page that leaves by itself again and again can't keep the member busy.
        if (asking.has(tab) || !(steps.delete(tab) || tab.popups.isOpen())) return;
        mayLeave(tab, page).then(
          (agreed) => {
            if (!agreed || livePageOf(tab) !== page) return;
            agreedUntil.set(tab, steadyNow() + AGREED_MS);
            step?.();
          },
          (error) => console.warn("[browser] the question about leaving a page failed", error),
        );
      });
    },
  };
}

/** A form or an editor often lies in a frame. Of the frames only a clear yes counts: many run no scripts. */
export async function holdsUnsavedText(page: WebContents): Promise<boolean> {
  const answers = page.mainFrame.framesInSubtree.map((frame) => {
    const answer = frame.executeJavaScript(HOLDS_UNSAVED_TEXT).catch(() => undefined);
    return firstOf(answer, { ms: ANSWER_MS });
  });
  const [top, ...framed] = await Promise.all(answers);
  return top !== false || framed.includes(true);
}
