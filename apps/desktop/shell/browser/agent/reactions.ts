// Tells the agent what a page did in response to an input: what it threw, and what it opened.
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import type { BrowserPanel } from "../panel/panel.ts";
import { askedSentence, type SessionId, type TabChannel } from "./channel.ts";
import type { UidRecord } from "./outline.ts";
import { exceptionLine } from "./reader.ts";

/** The site to which the page is being left may be slow, or never respond. */
export const REACTION = { ms: 50, limitMs: 5000 };
const EXCEPTIONS_TOLD = 3;
const CHOOSER_OPENED =
  "The page opened a file chooser, which is not shown: give the files with web_fill on the uid that opened it.";
/** Pages can also open and save files without a field, which takes none from the debugger. */
const PICKER_REFUSED =
  "The page asked which file to open or where to save one, which only the member can choose: show them the tab with web_act, and tell them what to click there.";

/**
 * Performs an input and returns the sentence that reports it. It passes that sentence to `acting`
 * just before the input too, in case a dialog interrupts the call.
 */
type Act = (acting: (sentence: string) => void) => Promise<string>;

/** An element's id holds only in the session of the frame that announced it. */
type FileField = { backendNodeId: number; sessionId: SessionId };

/** Waits inside the frame, so that its handlers have run. A navigation or a dialog ends it, too. */
export async function pauseInFrame(
  tab: TabChannel,
  sessionId: SessionId,
  { ms, limitMs }: { ms: number; limitMs: number },
) {
  const expression = `new Promise((resolve) => setTimeout(resolve, ${ms}))`;
  await tab
    .send("Runtime.evaluate", { expression, awaitPromise: true }, sessionId, limitMs)
    .catch(() => {});
}

export function createReactions(
  tab: TabChannel,
  panel: Pick<BrowserPanel, "dialogOf" | "asksMember">,
) {
  const inputs = createJobQueue();
  let chooser: (FileField & { by: UidRecord }) | undefined;

  async function perform(act: Act): Promise<string> {
    let begun: string | undefined;
    try {
      return await act((sentence) => (begun = sentence));
    } catch (error) {
      // The input has opened that dialog, so it did arrive.
      if (begun !== undefined && panel.dialogOf(tab.page)) return begun;
      throw error;
    }
  }

  async function observe(node: UidRecord | undefined, act: Act): Promise<string[]> {
    const sessionId = node?.sessionId;
    // Enabling repeats everything that the frame threw before, so listen only afterwards.
    await tab.send("Runtime.enable", {}, sessionId);
    const thrown = new Set<string>();
    let refused: string | undefined;
    const removers = [
      tab.on("Runtime.exceptionThrown", ({ exceptionDetails }, from) => {
        if (from !== sessionId || thrown.size >= EXCEPTIONS_TOLD) return;
        thrown.add(`The page threw: ${exceptionLine(exceptionDetails)}`);
      }),
      tab.on("Page.fileChooserOpened", ({ backendNodeId }, from) => {
        refused = backendNodeId === undefined ? PICKER_REFUSED : CHOOSER_OPENED;
        if (node && backendNodeId !== undefined)
          chooser = { by: node, backendNodeId, sessionId: from };
      }),
    ];
    try {
      const sentence = await perform(act);
      // A page that is being left responds only once the next one is there, so that a snapshot after
      // this isn't empty.
      const ended = pauseInFrame(tab, sessionId, REACTION).then(() => true);
      const isOver = () => firstOf(ended, { ms: REACTION.ms });
      while (!(await isOver()) && !panel.asksMember(tab.page));
      return [sentence, ...thrown, ...(refused ? [refused] : [])];
    } finally {
      for (const remove of removers) remove();
    }
  }

  return {
    /** The field of the file chooser that a verb on this very node opened last. */
    chooserOpenedBy: (node: UidRecord): FileField | undefined =>
      chooser?.by === node ? chooser : undefined,

    /**
     * `node` is undefined for a key, which goes to whatever has the focus. Parallel calls take turns,
     * or the text of one would go to the field of another.
     */
    withReaction: (node: UidRecord | undefined, act: Act): Promise<{ text: string }> =>
      inputs.run(async () => {
        try {
          const lines = await observe(node, act);
          const dialog = panel.dialogOf(tab.page);
          return { text: [...lines, ...(dialog ? [askedSentence(dialog)] : [])].join("\n") };
        } finally {
          // While it is on, it sends us the page's whole console.
          tab.post("Runtime.disable", {}, node?.sessionId);
        }
      }),
  };
}
