// Waits for a page to load, or for a text to come or go. Polling also covers a page
// that moves on to another one meanwhile.
import { setTimeout as pause } from "node:timers/promises";
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import { type Call, type DrivenTab, type DrivenTabs, stringArg } from "./driven-tabs.ts";

const WAIT_SECONDS = 10;
const MAX_WAIT_SECONDS = 30;
const WAIT_MS = 50;
/** However short the wait, the page gets this long to respond. */
const LEAST_LOOK_MS = 1000;

type Condition = { holds(): Promise<boolean>; successText: string; timeoutText: string };

export async function waitInPage(call: Call, tabs: DrivenTabs) {
  const tab = tabs.pageOf(call);
  const text = stringArg(call.args.text);
  const until = stringArg(call.args.until) || (text ? "text" : "load");
  const { holds, successText, timeoutText } = conditionOf(tab, until, text);
  const asked = call.args.seconds;
  const seconds =
    typeof asked === "number" && asked > 0 ? Math.min(asked, MAX_WAIT_SECONDS) : WAIT_SECONDS;
  const deadline = steadyNow() + seconds * 1000;

  for (;;) {
    call.ended.throwIfAborted();
    tab.assertPanelTab();
    tabs.refuseWithoutPage(tab);
    tab.refuseWhileAsked();
    // A page that waits for the next one's site doesn't respond.
    const ms = Math.max(deadline - steadyNow(), LEAST_LOOK_MS);
    if (await firstOf(holds(), { ms })) return { text: successText };
    if (steadyNow() >= deadline) {
      throw new Error(
        `${timeoutText} after ${seconds} s. Take a web_snapshot to see the page, or wait longer with seconds, at most ${MAX_WAIT_SECONDS}.`,
      );
    }
    await pause(WAIT_MS);
  }
}

function conditionOf(tab: DrivenTab, until: string, text: string): Condition {
  if (until === "load") {
    const holds = async () => !tab.page.isLoading();
    return {
      holds,
      successText: "The page has loaded.",
      timeoutText: "The page was still loading",
    };
  }
  if (until !== "text" && until !== "textGone") {
    throw new Error(`web_act cannot wait until ${until}. Wait until load, text or textGone.`);
  }
  if (!text) throw new Error("Name the text to wait for in text.");

  // Between two pages the check fails or finds no body, which counts as not yet.
  const holds = () =>
    tab.showsText(text).then(
      (isShown) => isShown === (until === "text"),
      () => false,
    );
  const it = `The text "${text}"`;
  return until === "text"
    ? { holds, successText: `${it} is on the page.`, timeoutText: `${it} did not appear` }
    : { holds, successText: `${it} is gone.`, timeoutText: `${it} was still on the page` };
}
