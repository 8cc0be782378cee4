// The real runtime lets a file: page call any server without CORS; a packaged app's page relies on
// that. Chromium has no switch for it, so the gate supplies the headers that the server leaves out.
import { ignoreGone } from "../chromium/connection.ts";
import type { HeldRequest, Verdict } from "../chromium/gate.ts";
import type { ContentsFeature } from "./page.ts";

const ALLOW_ALL = ["Allow-Origin", "Allow-Methods", "Allow-Headers", "Expose-Headers"].map(
  (name) => ({
    name: `Access-Control-${name}`,
    // The wildcard doesn't cover this one header.
    value: name === "Allow-Headers" ? "*, authorization" : "*",
  }),
);

/** The real runtime sends no preflight for such a page, so Chromium is to send as few as it can. */
const KEEP_PREFLIGHT = { name: "Access-Control-Max-Age", value: "7200" };

export const fileOriginAccess: ContentsFeature = (page) => {
  function judge({ frameId, request, ...response }: HeldRequest): Verdict | undefined {
    const isFromFilePage = frameId === page.target?.id && page.url.startsWith("file:");
    if (!isFromFilePage || !response.responseStatusCode) return undefined;
    if (request.method === "OPTIONS") {
      return { fulfill: { responseCode: 204, responseHeaders: [...ALLOW_ALL, KEEP_PREFLIGHT] } };
    }
    const own = response.responseHeaders?.filter(({ name }) => !/^access-control-/i.test(name));
    const responseHeaders = [...(own ?? []), ...ALLOW_ALL];
    return { changeResponse: { responseCode: response.responseStatusCode, responseHeaders } };
  }

  // At the commit it would be too late for the page's first requests.
  page.events.on("Page.frameStartedNavigating", function watchIfFile({ url }) {
    if (!url.startsWith("file:")) return;
    page.events.off("Page.frameStartedNavigating", watchIfFile);
    const patterns = [{ urlPattern: "http*", requestStage: "Response" as const }];
    const added = page.target?.browser.gate.add({ patterns, judge }).catch(ignoreGone);
    page.signals.once("closed", () => added?.then((remove) => remove?.()).catch(ignoreGone));
  });
  return {};
};
