// The seven verbs and the actions of "act". Each returns its result, or throws a sentence for the
// agent.

import { nonBlank } from "@ombrelay/foundation/values/texts";
import {
  BROWSER_ACTIONS,
  type BrowserAction,
  type BrowserVerb,
} from "@ombrelay/types/browser-verbs";
import { withoutSignIn } from "../addresses.ts";
import { ARTIFACT_LINK_NOTICE } from "../artifact-link.ts";
import type { BrowserPanel } from "../panel/panel.ts";
import { loadFailure } from "../tab-failure.ts";
import { askedSentence } from "./channel.ts";
import { type Call, type DrivenTabs, stringArg, type Verb } from "./driven-tabs.ts";
import { createInputVerbs } from "./input.ts";
import type { scrollPage } from "./page-functions.ts";
import { pageWords } from "./page-words.ts";
import { screenshotOf } from "./pictures.ts";
import { pauseInFrame, REACTION } from "./reactions.ts";
import { waitInPage } from "./waiting.ts";

const STILL_LOADING =
  "The page was still loading. If something is missing, wait for its text with web_act and take a new web_snapshot.";

/**
 * Long tables often hold only the rows in sight, so a snapshot lacks the others. The part may also be a
 * menu beside the text, of which the snapshot lacks nothing and a click would leave the page.
 */
const PART_GOES_ON =
  " A part of it goes on. If the snapshot lacks rows of a table or list, click in that, then press PageDown.";

const HOLDS_TEXT =
  "The member has typed in this page, and their text would be lost. If they only signed in, name the tab in tab_id to load the address here all the same. Otherwise load it with web_open, which takes another tab.";

/**
 * Builds the table of verbs over one panel and its driven tabs. The functions declared here keep
 * no state between calls; what must last lies in `panel` and `tabs`. Scrolling, closing and the
 * other entries of `actions` are reached through `act` alone.
 */
export function createVerbs(panel: BrowserPanel, tabs: DrivenTabs): Record<BrowserVerb, Verb> {
  const { click, fill, press, select } = createInputVerbs(panel, tabs);

  /** A site's question refuses neither this nor `navigate`: leaving the page takes it away. */
  async function open(call: Call) {
    const { args, chat, ended } = call;
    const page = panel.tabToOpenIn(chat);
    if (page) {
      // Comes first, so that a refusal leaves the tab as it was, before it is put to the agent's
      // use or laid out.
      tabs.of(page).refuseWhileDialog();
      panel.useForAgent(page, chat);
      tabs.of(page).layOutAgain();
      tabs.noteRead(call, page);
    }
    const { failed, ...opened } = await panel.openForAgent(stringArg(args.url), chat, ended);
    // A failed load arrives as a value, not as a rejection, because a tab exists even then. The
    // error names it, so that the agent can go on with that tab.
    if (failed) throw new Error(`${loadFailure(failed).message} The tab is ${opened.tab_id}.`);
    return opened;
  }

  async function navigate(call: Call) {
    const tab = tabs.tabOf(call);
    tab.refuseWhileDialog();
    // Naming the tab in `tab_id` counts as consent to lose the text. Without it, the verb stops
    // before anything is noted or loaded.
    if (panel.holdsMembersText(tab.page) && !nonBlank(call.args.tab_id))
      throw new Error(HOLDS_TEXT);
    tabs.noteRead(call, tab.page);
    tab.layOut();
    const { message, url, title } = await panel
      .navigateForAgent(tab.page, stringArg(call.args.url), call.ended)
      .catch((error) => Promise.reject(loadFailure(error)));
    return { text: message ?? `Navigated to: ${url}\nTitle: ${pageWords(title)}` };
  }

  async function snapshot(call: Call) {
    const tab = tabs.pageOf(call);
    if (panel.showsArtifactNotice(tab.page)) return { text: ARTIFACT_LINK_NOTICE };
    tabs.noteRead(call, tab.page);
    // Taken before the reading, which lasts a while: a page that finishes loading meanwhile may
    // have been read half built, though `isLoading` is false afterwards.
    const wasLoading = tab.page.isLoading();
    const content = await tab.renderSnapshot();
    // After a click the agent would otherwise invent the address that it gives as a source.
    const text = `${content}\nThe page's address: ${pageWords(withoutSignIn(tab.page.getURL()))}`;
    return { text: wasLoading || tab.page.isLoading() ? `${text}\n${STILL_LOADING}` : text };
  }

  async function scroll(call: Call) {
    const asked = call.args.dy ?? undefined;
    // A missing or null dy stays undefined, which leaves the distance to `scrollPage`. Otherwise
    // "300" gives 300, while "abc" gives NaN and so 0.
    const dy = asked === undefined ? undefined : Number(asked) || 0;
    const tab = tabs.pageOf(call);
    // Returns before `tab.scroll`, since the reader's `scroll` drops its `nextPart` at each call,
    // and with it the place where the next snapshot would read on.
    if (dy === 0) return { text: "Did not scroll: dy is 0." };
    const { value, thrown, readsOn } = await tab.scroll(dy);
    if (thrown !== undefined) throw new Error(`The page could not be scrolled: ${thrown}`);
    const { moved, top, end, partGoesOn } = value as ReturnType<typeof scrollPage>;
    if (!moved) {
      // Only a negative dy aims at the top; an undefined one counts as downward, so it reports the
      // end.
      const at = dy && dy < 0 ? "top" : "end";
      // Reading on takes precedence over the hint about a part. When neither applies this may be
      // false, which the `||` below turns into no text.
      const advice = readsOn ? " Take a new web_snapshot to read on." : partGoesOn && PART_GOES_ON;
      return { text: `Did not scroll: the page is at its ${at}.${advice || ""}` };
    }
    // The sign of `moved` gives the direction and its size the distance: -240 reads "Scrolled 240
    // px up".
    const direction = moved > 0 ? "down" : "up";
    return { text: `Scrolled ${Math.abs(moved)} px ${direction}, to ${top} of ${end} px.` };
  }

  async function close(call: Call) {
    const tab = tabs.tabOf(call);
    tab.refuseWhileAsked();
    tabs.noteRead(call);
    return { text: `Closed browser tab ${panel.closeForAgent(tab.page)}.` };
  }

  async function dialog(call: Call) {
    const tab = tabs.tabOf(call);
    const { page } = tab;
    // Kept for the report below, because once it is answered `dialogOf` may return another dialog
    // or none.
    const waiting = panel.dialogOf(page);
    if (!waiting) throw new Error("This tab has no dialog open, so there is nothing to answer.");
    // Only the boolean true accepts. A missing value or the string "true" dismisses the dialog.
    const accept = call.args.accept === true;
    if (accept && waiting.isOkClick) panel.inputForAgent(page);
    waiting.answer(accept, stringArg(call.args.text));
    // The page may have asked whether to download something, and then say how that went.
    await pauseInFrame(tab, undefined, REACTION);
    await panel.downloadsSettled(page);
    const answered = `${accept ? "Accepted" : "Dismissed"} the ${waiting.type} "${pageWords(waiting.message)}".`;
    // Asked for only after both waits, so that a dialog opened in response to the answer is told
    // in the same result.
    const next = panel.dialogOf(page);
    return { text: next ? `${answered}\n${askedSentence(next)}` : answered };
  }

  async function show(call: Call) {
    const tab = tabs.tabOf(call);
    tab.refuseWhileAsked();
    return {
      text: `Browser tab ${panel.showForAgent(tab.page)} is in front in this chat's panel. Tell the member what to do there, and wait for their answer.`,
    };
  }

  const wait: Verb = (call) => waitInPage(call, tabs);
  // The `Record` type makes the compiler demand an entry for each action that `BROWSER_ACTIONS`
  // gains.
  const actions: Record<BrowserAction, Verb> = { scroll, press, select, wait, close, dialog, show };

  async function act(call: Call) {
    const asked = stringArg(call.args.action);
    // Searching the list, instead of indexing `actions` with the agent's string, keeps inherited
    // names such as "toString" from being taken for an action, and narrows the type.
    const action = BROWSER_ACTIONS.find((name) => name === asked);
    if (action) return actions[action](call);
    const offered = `${BROWSER_ACTIONS.slice(0, -1).join(", ")} or ${BROWSER_ACTIONS.at(-1)}`;
    throw new Error(`web_act has no action ${asked}. Use ${offered}.`);
  }

  // Being async, it turns a throw from `pageOf` into a rejection, as in the other verbs. The
  // result holds base64 under `png` where most others give `text`.
  const screenshot: Verb = async (call) => ({ png: await screenshotOf(tabs.pageOf(call)) });
  return { open, navigate, snapshot, click, fill, screenshot, act };
}
