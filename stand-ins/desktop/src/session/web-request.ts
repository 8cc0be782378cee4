// `session.webRequest`: the app's look at a partition's responses, which wait at the gate meanwhile.
import type {
  HeadersReceivedResponse,
  OnHeadersReceivedListenerDetails,
  WebRequest,
  WebRequestFilter,
} from "electron";
import { apiObject, lacking } from "../api/objects.ts";
import { ignoreGone } from "../chromium/connection.ts";
import type { HeldRequest, Verdict } from "../chromium/gate.ts";
import type { Page } from "../contents/page.ts";
import type { Place, SessionFeature } from "./sessions.ts";

type Listener = (
  details: OnHeadersReceivedListenerDetails,
  answer: (response: HeadersReceivedResponse) => void,
) => void;

const RESOURCE_TYPES: Record<string, string> = {
  XHR: "xhr",
  Fetch: "xhr",
  Stylesheet: "stylesheet",
  Script: "script",
  Image: "image",
  Font: "font",
  Media: "media",
};

export const createWebRequest =
  (pageOfFrame: (frameId: string) => Page | undefined): SessionFeature =>
  (partition) => {
    let hook: { types: string[] | undefined; listener: Listener } | undefined;
    let place: Place | undefined;
    let held: Promise<(() => Promise<void>) | undefined> | undefined;

    async function judge(response: HeldRequest): Promise<Verdict | undefined> {
      const { responseStatusCode: statusCode, responseHeaders = [], request } = response;
      const page = pageOfFrame(response.frameId);
      if (!hook || statusCode === undefined || page?.partition !== partition) return undefined;
      const resourceType = resourceTypeOf(response, page);
      if (hook.types && !hook.types.includes(resourceType)) return undefined;

      const headers: Record<string, string[]> = {};
      for (const { name, value } of responseHeaders)
        headers[name] = [...(headers[name] ?? []), value];
      const details = {
        url: request.url,
        method: request.method,
        statusCode,
        resourceType,
        responseHeaders: headers,
        webContents: page.contents,
        webContentsId: page.id,
      } as unknown as OnHeadersReceivedListenerDetails;
      const { listener } = hook;
      const answer = await new Promise<HeadersReceivedResponse>((resolve) =>
        listener(details, resolve),
      );
      if (answer.cancel) return { fail: "BlockedByClient" };
      if (!answer.responseHeaders) return undefined;
      const changed = Object.entries(answer.responseHeaders).flatMap(([name, values]) =>
        [values].flat().map((value) => ({ name, value })),
      );
      return { changeResponse: { responseCode: statusCode, responseHeaders: changed } };
    }

    /** Holding costs time, so only documents wait when the app asks for no more. */
    function hold() {
      held?.then((release) => release?.()).catch(ignoreGone);
      const onlyDocuments = hook?.types?.every((type) => type.endsWith("Frame"));
      const pattern = {
        requestStage: "Response",
        resourceType: onlyDocuments ? "Document" : undefined,
      } as const;
      held = hook && place?.browser.gate.add({ patterns: [pattern], judge }).catch(ignoreGone);
    }
    partition.whenOpened(async (opened) => {
      place = opened;
      hold();
      await held;
    });

    function onHeadersReceived(...args: [Listener | null] | [WebRequestFilter, Listener | null]) {
      const [filter, listener] = args.length === 2 ? args : [undefined, args[0]];
      if (filter?.urls.some((url) => url !== "<all_urls>"))
        throw lacking("webRequest's URL filters");
      hook = listener ? { types: filter?.types, listener } : undefined;
      hold();
    }
    return { webRequest: apiObject<WebRequest>("session.webRequest", { onHeadersReceived }) };
  };

function resourceTypeOf({ resourceType, frameId }: HeldRequest, page: Page): string {
  if (resourceType !== "Document") return RESOURCE_TYPES[resourceType] ?? "other";
  return frameId === page.target?.id ? "mainFrame" : "subFrame";
}
