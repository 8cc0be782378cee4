// The page's calls to the cloud. It names what it wants; token and organisation are added here.

import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textOf } from "@ombrelay/foundation/values/texts";
import type { CloudChannels } from "@ombrelay/types/desktop/cloud";
import type { Handlers } from "../bridge/handlers.ts";
import { toTaggedResult } from "../sign-in/tagged-result.ts";
import type { Account } from "./account.ts";
import { consoleRequestFromRenderer } from "./platform/console-request.ts";
import { refuseConsoleHandoff } from "./platform/path-guard.ts";

/**
 * Turns a failure into a result that the page can read instead of a rejection; the list names the
 * error's fields that go with it. The call is passed as a function so that what it throws before
 * its first await is caught as well.
 */
export const invokeBrivaneApi = <Value>(call: () => Promise<Value>) =>
  toTaggedResult(["code", "status", "kind", "network"], call);

const invokeVantor = <Value>(call: () => Promise<Value>) =>
  toTaggedResult(["code", "status", "reference"], call);

type Needs = Pick<Account, "api" | "vantor" | "noteOrganisationChanged">;

export const createCloudChannels = ({
  api,
  vantor,
  noteOrganisationChanged,
}: Needs): Handlers<CloudChannels, unknown> => ({
  "ombrelay:brivane-auth:memberships": (_event, options) =>
    invokeBrivaneApi(() => api.memberships({ force: fieldsOf(options)["force"] === true })),

  "ombrelay:brivane-org:changed"() {
    // Forgets the remembered organisation before the channel answers, so a call that the page
    // makes next reads the settings afresh. The read for the log goes on in the background.
    noteOrganisationChanged();
    return { ok: true };
  },

  "ombrelay:vantor:request"(_event, input) {
    // Only these four fields are taken, so an `orgId` or `headers` in the input does not reach the
    // client.
    const { method, path, body, timeoutMs } = fieldsOf(input);
    return invokeVantor(() => {
      // Must stay inside the callback and ahead of the request: the refusal then reaches the page
      // as a result with a code, and nothing is sent.
      refuseConsoleHandoff(path);
      return vantor.request({
        method: textOf(method),
        path,
        body,
        timeoutMs: typeof timeoutMs === "number" ? timeoutMs : undefined,
      });
    });
  },

  "ombrelay:vantor:approveMcpCapability"(_event, input) {
    // The input's shape is not known here: a capability that is not text becomes an empty string.
    const { capability, body } = fieldsOf(input);
    return invokeVantor(() =>
      vantor.approveMcpCapability({
        capability: textOf(capability) ?? "",
        body: fieldsOf(body),
      }),
    );
  },

  "ombrelay:vantor:getDesktopConfig": () => invokeVantor(vantor.getDesktopConfig),
  "ombrelay:vantor:mintMcpToken": () => invokeVantor(vantor.mintMcpToken),
  "ombrelay:vantor:getAppVersion": () => invokeVantor(vantor.getAppVersion),
  "ombrelay:vantor:getResources": () => invokeVantor(vantor.getResources),
  "ombrelay:vantor:getMarketplaces": () => invokeVantor(vantor.getMarketplaces),
  "ombrelay:vantor:getMarketplaceResolved": (_event, id) =>
    invokeVantor(() => vantor.getMarketplaceResolved(id)),
  "ombrelay:vantor:getPluginResolved": (_event, id) =>
    invokeVantor(() => vantor.getPluginResolved(id)),
  "ombrelay:vantor:startMcpConnect": (_event, id, language) =>
    invokeVantor(() => vantor.startMcpConnect(id, { language })),
  "ombrelay:vantor:openConsole": (_event, input) =>
    invokeVantor(() => vantor.openConsole(consoleRequestFromRenderer(input))),
});
