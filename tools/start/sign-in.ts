// `--signed-in`: takes a started app through the real sign-in, in place of the member and the browser.
import { BRIDGE_GLOBAL } from "@ombrelay/types/desktop/bridge";
import type { SignInResult } from "@ombrelay/types/desktop/sign-in";
import { connectControl, type Report, waitFor } from "desktop-stand-in";
import { Problem } from "./options.ts";

const READY = "ready";

/** Runs in the page. Gives READY, the error that the page shows, or nothing while it is at work. */
const CHOOSE_ORGANISATION = `document.documentElement.dataset.account === "ready"
  ? "${READY}"
  : document.querySelector("[role=alert]")?.textContent ??
    document.querySelector('[aria-label="Use Example Works"]')?.click()`;

/** Resolves when the window shows the app, with an organisation bound and its models offered. */
export async function signInMember(report: Report) {
  const control = connectControl(report.control);
  const window = await control.waitForWindow(({ foreign }) => !foreign);
  const evaluate = (code: string) => control.evaluate(window.layers[0]!.pageId, code);

  async function stateAfter(call: string) {
    const result = (await evaluate(`${BRIDGE_GLOBAL}.brivaneAuth.${call}`)) as SignInResult;
    if (result.ok) return result.value;
    throw new Problem(`The member couldn't be signed in: ${result.error.message}`);
  }

  if (!(await stateAfter("getState()")).user) {
    await control.holdAddresses();
    const attempt = stateAfter('signIn("en")');
    const opened = waitFor("the sign-in address", async () => (await control.heldAddresses())[0]);
    await Promise.all([attempt, opened.then((address) => fetch(address))]);
    await control.releaseAddresses();
  }
  const shown = await waitFor("the page to set the app up", () => evaluate(CHOOSE_ORGANISATION));
  if (shown !== READY) throw new Problem(`The member is signed in, but the page says: ${shown}`);
}
