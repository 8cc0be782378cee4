// `--signed-in`: takes a started app through the real sign-in, in place of the member and the browser.
import { BRIDGE_GLOBAL } from "@ombrelay/types/desktop/bridge";
import type { OmbrelayServerInfo } from "@ombrelay/types/desktop/runtime";
import type { SignInResult } from "@ombrelay/types/desktop/sign-in";
import type { Cloud } from "cloud-stand-in";
import { connectControl, type Report, waitFor } from "desktop-stand-in";
import { createCaller } from "../drill/caller.ts";
import { Problem } from "./options.ts";

/** Resolves when the window shows the app, with an organisation bound and its models offered. */
export async function signInMember(report: Report, cloud: Cloud) {
  const control = connectControl(report.control);
  const window = await control.waitForWindow(({ foreign }) => !foreign);
  const evaluate = <Result>(code: string) =>
    control.evaluate(window.layers[0]!.pageId, code) as Promise<Result>;
  const callBridge = <Result>(call: string) => evaluate<Result>(`${BRIDGE_GLOBAL}.${call}`);

  if (!stateOf(await callBridge("brivaneAuth.getState()")).user) {
    // The page finds the choice of organisation made, and goes straight on to the models.
    await rememberOrganisation(callBridge, cloud);
    await control.holdAddresses();
    const attempt = callBridge<SignInResult>('brivaneAuth.signIn("en")').then(stateOf);
    const opened = waitFor("the sign-in address", async () => (await control.heldAddresses())[0]);
    await Promise.race([attempt, opened.then(fetch).then(() => attempt)]);
    await control.releaseAddresses();
  }
  const shown = await waitFor("the page to set the app up", () => evaluate<string>(WHAT_IS_SHOWN));
  if (shown !== "app") throw new Problem(`The member is signed in, but the page says: ${shown}`);
}

const WHAT_IS_SHOWN = `document.querySelector(".splash [role=alert]")?.textContent ??
  (document.querySelector("[data-account=ready]") ? "app" : "")`;

function stateOf(result: SignInResult) {
  if (result.ok) return result.value;
  throw new Problem(`The member couldn't be signed in: ${result.error.message}`);
}

async function rememberOrganisation(
  callBridge: <Result>(call: string) => Promise<Result>,
  { organizationId }: Cloud,
) {
  await callBridge('invokeDesktop("runtimeBootstrap")');
  const server = await callBridge<OmbrelayServerInfo>('invokeDesktop("ombrelayServerInfo")');
  const ask = createCaller(() => server.baseUrl ?? "", {
    authorization: `Bearer ${server.clientToken}`,
    "x-ombrelay-host-token": server.hostToken ?? "",
    "x-brivane-member": await callBridge<string>("publishedArtifacts.memberKey()"),
  });
  await ask("PATCH /app/config", {
    ombrelay: { brivaneOrgIdByAccount: { "member-1": organizationId } },
  });
}
