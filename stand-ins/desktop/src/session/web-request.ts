// `session.webRequest`: the app's look at a partition's requests and responses, which wait at the gate meanwhile.
import type {
  CallbackResponse,
  HeadersReceivedResponse,
  OnBeforeRequestListenerDetails,
  OnHeadersReceivedListenerDetails,
  WebRequest,
  WebRequestFilter,
} from "electron";
import { apiObject, lacking } from "../api/objects.ts";
import type { HeldRequest, Verdict } from "../chromium/gate.ts";
import type { Page } from "../contents/page.ts";
import type { Context } from "../context.ts";
import { createChangingCheck } from "./changing-check.ts";
import type { SessionFeature } from "./sessions.ts";

type Listener<Details, Answer> = (details: Details, answer: (response: Answer) => void) => void;
/**
 * Without `types`, the hook applies to every resource type.
 */
type Hook<Details, Answer> = { types: string[] | undefined; listener: Listener<Details, Answer> };
/**
 * Null in the listener's place removes the hook.
 */
type HookArguments<Call> = [Call | null] | [WebRequestFilter, Call | null];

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
  ({ schemes }: Context, pageOfFrame: (frameId: string) => Page | undefined): SessionFeature =>
  (partition) => {
    // One hook per event and partition: a new listener replaces the one before.
    let before: Hook<OnBeforeRequestListenerDetails, CallbackResponse> | undefined;
    let received: Hook<OnHeadersReceivedListenerDetails, HeadersReceivedResponse> | undefined;

    /** The hook's answer; nothing when the request is none of its business. */
    function ask<Details, Answer>(
      hook: Hook<Details, Answer> | undefined,
      held: HeldRequest,
      more = {},
    ) {
      // Partitions in memory share a Chromium, so a held request may belong to another partition.
      // The page of its frame decides, and a request without a page is passed over.
      const page = pageOfFrame(held.frameId);
      if (!hook || page?.partition !== partition) return undefined;
      const resourceType = resourceTypeOf(held, page);
      if (hook.types && !hook.types.includes(resourceType)) return undefined;
      const { url, method } = held.request;
      const sender = { webContents: page.contents, webContentsId: page.id };
      const details = { url: schemes.toApp(url), method, resourceType, ...sender, ...more };
      // The request stays held until the listener calls back, which it may do much later.
      return new Promise<Answer>((resolve) => hook.listener(details as Details, resolve));
    }

    async function judgeRequest(held: HeldRequest): Promise<Verdict | undefined> {
      const answer = await ask(before, held);
      if (answer?.redirectURL) throw lacking("redirects by webRequest");
      return answer?.cancel ? { fail: "BlockedByClient" } : undefined;
    }

    // Serves both stages. A failed response passes unchanged, a missing status code means that the
    // request hasn't been sent yet, and anything else is a response whose headers the app may
    // change.
    async function judge(held: HeldRequest): Promise<Verdict | undefined> {
      const { responseStatusCode: statusCode, responseHeaders = [] } = held;
      if (held.responseErrorReason) return undefined;
      if (statusCode === undefined) return judgeRequest(held);
      // Repeated headers are gathered under one name: two `set-cookie` entries become
      // `{"set-cookie": ["a=1", "b=2"]}`.
      const headers: Record<string, string[]> = {};
      for (const { name, value } of responseHeaders)
        headers[name] = [...(headers[name] ?? []), value];
      const answer = await ask(received, held, { statusCode, responseHeaders: headers });
      if (answer?.cancel) return { fail: "BlockedByClient" };
      if (!answer?.responseHeaders) return undefined;
      // Undoes the grouping, one entry per value; a bare string counts as a list of one. The list
      // is built from the answer alone, so a header that the app leaves out isn't in it.
      const changed = Object.entries(answer.responseHeaders).flatMap(([name, values]) =>
        [values].flat().map((value) => ({ name, value })),
      );
      return { changeResponse: { responseCode: statusCode, responseHeaders: changed } };
    }

    const setPatterns = createChangingCheck(partition, judge);
    // Reads both hooks afresh, so it must run after either of them changes.
    const hold = () =>
      setPatterns([...patternsOf(before, "Request"), ...patternsOf(received, "Response")]);

    const webRequest = apiObject<WebRequest>("session.webRequest", {
      onBeforeRequest(...args: HookArguments<NonNullable<typeof before>["listener"]>) {
        // An unsupported filter throws before the assignment, which leaves the earlier hook in
        // force.
        before = hookOf(args);
        hold();
      },
      onHeadersReceived(...args: HookArguments<NonNullable<typeof received>["listener"]>) {
        received = hookOf(args);
        hold();
      },
    });
    return { webRequest };
  };

function hookOf<Call>(args: HookArguments<Call>) {
  // The count of arguments decides: a single one is the listener, of two the first is the filter.
  const [filter, listener] = args.length === 2 ? args : [undefined, args[0]];
  if (filter?.urls.some((url) => url !== "<all_urls>")) throw lacking("webRequest's URL filters");
  return listener ? { types: filter?.types, listener } : undefined;
}

/** Holding costs time, so only documents wait when the app asks for no more. */
function patternsOf(hook: { types?: string[] } | undefined, requestStage: "Request" | "Response") {
  // `["mainFrame", "subFrame"]` holds documents alone; `["mainFrame", "xhr"]`, or no types, holds
  // everything, and `ask` then sorts out the types.
  const onlyDocuments = hook?.types?.every((type) => type.endsWith("Frame"));
  return hook
    ? [{ requestStage, resourceType: onlyDocuments ? ("Document" as const) : undefined }]
    : [];
}

function resourceTypeOf({ resourceType, frameId }: HeldRequest, page: Page): string {
  if (resourceType !== "Document") return RESOURCE_TYPES[resourceType] ?? "other";
  // A page target's id is also the id of its main frame, so a document in a frame with another id
  // is a subframe's.
  return frameId === page.target?.id ? "mainFrame" : "subFrame";
}
