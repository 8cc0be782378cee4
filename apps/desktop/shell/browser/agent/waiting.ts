// Waits for a page to load, or for a text to come or go. Looking again and again also covers a page
// that moves on to another one meanwhile.
import { setTimeout as pause } from "node:timers/promises";
import { type Call, type DrivenTab, type DrivenTabs, stringArg } from "./driven-tabs.ts";

const WAIT_SECONDS = 10;
const MAX_WAIT_SECONDS = 30;
const WAIT_MS = 50;

type Condition = { holds(): boolean | Promise<boolean>; told: string; missed: string };

export async function waitInPage(call: Call, tabs: DrivenTabs) {
  const tab = tabs.pageOf(call);
  const text = stringArg(call.args.text);
  const until = stringArg(call.args.until) || (text ? "text" : "load");
  const { holds, told, missed } = conditionOf(tab, until, text);
  const asked = call.args.seconds;
  const seconds =
    typeof asked === "number" && asked > 0 ? Math.min(asked, MAX_WAIT_SECONDS) : WAIT_SECONDS;
  const deadline = Date.now() + seconds * 1000;

  for (;;) {
    call.ended.throwIfAborted();
    tab.assertPanelTab();
    tabs.refuseWithoutPage(tab);
    tab.refuseWhileAsked();
    if (await holds()) return { text: told };
    if (Date.now() >= deadline) {
      throw new Error(
        `${missed} after ${seconds} s. Take a web_snapshot to see the page, or wait longer with seconds, at most ${MAX_WAIT_SECONDS}.`,
      );
    }
    await pause(WAIT_MS);
  }
}

function conditionOf(tab: DrivenTab, until: string, text: string): Condition {
  if (until === "load") {
    const holds = () => !tab.page.isLoading();
    return { holds, told: "The page has loaded.", missed: "The page was still loading" };
  }
  if (until !== "text" && until !== "textGone") {
    throw new Error(`web_act cannot wait until ${until}. Wait until load, text or textGone.`);
  }
  if (!text) throw new Error("Name the text to wait for in text.");

  // Between two pages the look fails or finds no body, which says nothing either way.
  const holds = () =>
    tab.evaluate(`document.body?.innerText.includes(${JSON.stringify(text)})`).then(
      ({ value }) => value === (until === "text"),
      () => false,
    );
  const it = `The text "${text}"`;
  return until === "text"
    ? { holds, told: `${it} is on the page.`, missed: `${it} did not appear` }
    : { holds, told: `${it} is gone.`, missed: `${it} was still on the page` };
}
