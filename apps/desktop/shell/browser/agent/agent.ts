// The port through which the local server hands the agent's browser calls to the shell: the checks
// and the limit that every call passes, and what the end of a turn does.
import { relative, resolve } from "node:path";
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { SCRATCH_DIR_NAME } from "@ombrelay/foundation/workspaces/ids";
import { BROWSER_ACTIONS, BROWSER_VERBS } from "@ombrelay/types/browser-verbs";
import type { EmbeddedServerOptions } from "ombrelay-server";
import { DOWNLOAD_SAVED } from "../panel/downloads/saving.ts";
import type { Chat } from "../panel/tab-life.ts";
import type { ChannelNeeds } from "./channel.ts";
import { createDrivenTabs } from "./driven-tabs.ts";
import { createVerbs } from "./verbs.ts";

const CALL_LIMIT_MS = 60_000;
const CALL_CUT =
  "The browser did not finish this in 60 seconds, so it was stopped. The tab keeps what it had loaded: read it with web_snapshot, or try again.";

/** An agent that only reads "saved" tells the member that they have the file. */
const HAND_OVER =
  "Downloads go to your scratch folder, where the member doesn't look: hand them what they asked for with `present`.";

type BrowserPort = NonNullable<EmbeddedServerOptions["browser"]>;
type Answer = Record<string, unknown>;

type Needs = ChannelNeeds & {
  scratchRoot: string;
  /** The refusal while the member or the organisation has the browser off. */
  switchedOff(): Promise<string | null>;
};

export function createBrowserAgent(needs: Needs): BrowserPort {
  const { panel, scratchRoot, switchedOff } = needs;
  const tabs = createDrivenTabs(needs);
  const verbs = createVerbs(panel, tabs);
  // From its first placing on, the member's input in the tab is noticed too.
  panel.onPlaced((page) => tabs.of(page).layOutAgain());

  /** Whoever holds the engine's token can name the folder, and downloads are written into it. */
  function checkedChat({ directory, ...chat }: Chat): Chat {
    if (!chat.id || !directory) {
      throw new Error(
        "The built-in browser is only for a chat's agent, and this call names no chat.",
      );
    }
    if (!SCRATCH_DIR_NAME.test(relative(scratchRoot, resolve(directory)))) {
      throw new Error(
        "The built-in browser was given a folder that is not this app's scratch directory for the chat, so it did nothing.",
      );
    }
    return { ...chat, directory: resolve(directory) };
  }

  function turnEnded(chatId: string) {
    panel.turnEnded(chatId);
    for (const page of panel.agentTabsOf(chatId)) tabs.of(page).layOutAgain();
  }

  return {
    verbNames: BROWSER_VERBS,
    actionNames: BROWSER_ACTIONS,

    async call(asked, args, givenChat, signal) {
      const verb = BROWSER_VERBS.find((name) => name === asked);
      if (!verb) throw new Error(`The built-in browser has no verb ${asked}.`);
      const chat = checkedChat(givenChat);

      // A signal of the call's own, so that a load which outlives the call is never stopped.
      const call = new AbortController();
      const work = async () => {
        const refusal = await switchedOff();
        if (refusal) throw new Error(refusal);
        signal.throwIfAborted();
        return verbs[verb]({ args, chat, ended: call.signal });
      };
      const onTimeout = (): never => {
        call.abort(new Error(CALL_CUT));
        throw call.signal.reason;
      };
      try {
        const answer = await firstOf(work(), { signal, ms: CALL_LIMIT_MS, onTimeout });
        return "png" in answer ? answer : withNotices(answer, panel.takeNotices(chat));
      } catch (error) {
        if (signal.aborted) call.abort(signal.reason);
        throw error;
      }
    },

    turnEnded,
    engineEnded: () => panel.chatsWithAgentTabs().forEach(turnEnded),
    workEnded: panel.closeAgentTabs,
  };
}

function withNotices(answer: Answer, notices: string[]): Answer {
  if (notices.length === 0) return answer;
  const hasDownload = notices.some((line) => line.startsWith(DOWNLOAD_SAVED));
  const lines = [...notices, ...(hasDownload ? [HAND_OVER] : [])].join("\n");
  if (typeof answer.text !== "string") return { ...answer, notice: lines };
  return { ...answer, text: `${answer.text}\n${lines}` };
}
