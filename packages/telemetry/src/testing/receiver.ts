// A relay that takes everything, and what it took.
import { createRelayTransport, type Identity } from "../relay-transport.ts";

/**
 * `value` has one key that names the type, as in `{ stringValue: "linux" }`, which is why
 * `attributesOf` takes its first value.
 */
type OtlpAttribute = { key: string; value: Record<string, unknown> };
/**
 * Spans and log records share this shape, so what only one of them has is optional.
 */
type OtlpRecord = {
  name?: string;
  kind?: number;
  traceId: string;
  spanId: string;
  parentSpanId?: string;
  startTimeUnixNano?: string;
  endTimeUnixNano?: string;
  status?: { code?: number };
  severityText?: string;
  body?: { stringValue: string };
  events?: { name: string; attributes: OtlpAttribute[] }[];
  attributes: OtlpAttribute[];
};
type OtlpBody = {
  resourceSpans?: {
    resource: { attributes: OtlpAttribute[] };
    scopeSpans: { spans: OtlpRecord[] }[];
  }[];
  resourceLogs?: { scopeLogs: { logRecords: OtlpRecord[] }[] }[];
};

type Post = Pick<Request, "headers" | "credentials"> & { address: string; body: OtlpBody };

export const MEMBER: Identity = { token: "member-token", organisation: "org-1" };

/**
 * The default applies to `undefined` only; `null` stays and means no sign-in.
 */
export function createReceiver(identity: Identity | null = MEMBER) {
  const posts: Post[] = [];
  // Building a `Request` turns the init's headers into a `Headers` object, so tests can look names
  // up in any case. The body is parsed at once, so one that isn't JSON throws here.
  async function fetch(address: string, init: RequestInit) {
    const { headers, credentials } = new Request(address, init);
    posts.push({ address, headers, credentials, body: JSON.parse(String(init.body)) });
    return new Response(null, { status: 204 });
  }
  const transport = createRelayTransport({
    tesselApiUrl: "https://tessel.example/",
    getIdentity: () => identity,
    fetch,
  });
  return {
    fetch,
    transport,
    posts,
    // Worked out anew on each call, so it includes posts made since the last one. Posts of other
    // signals have no `resourceSpans` and add nothing.
    spans: () =>
      posts.flatMap(({ body }) =>
        (body.resourceSpans ?? []).flatMap(({ scopeSpans }) => scopeSpans.flatMap((s) => s.spans)),
      ),
    logs: () =>
      posts.flatMap(({ body }) =>
        (body.resourceLogs ?? []).flatMap(({ scopeLogs }) =>
          scopeLogs.flatMap((s) => s.logRecords),
        ),
      ),
  };
}

/** Attributes as a plain object. */
export const attributesOf = ({ attributes }: { attributes: OtlpAttribute[] }) =>
  Object.fromEntries(attributes.map(({ key, value }) => [key, Object.values(value)[0]]));
