// Sends to the maker's telemetry relay, as the signed-in member or anonymously.
import { withoutTrailingSlashes } from "@ombrelay/foundation/values/addresses";
import { DEFAULT_LIMITS } from "./queue.ts";

export const SIGNALS = ["traces", "logs", "metrics"] as const;

export type Signal = (typeof SIGNALS)[number];

export type Identity = { token: string; organisation: string };

type SendingFetch = (address: string, init: RequestInit) => Promise<Response>;

type TransportNeeds = {
  tesselApiUrl: string;
  fetch: SendingFetch;
  getIdentity(): Identity | null | Promise<Identity | null>;
  /** Asked at the last moment: the level may have fallen while a batch waited for the identity. */
  maySend?(): boolean | Promise<boolean>;
  timeoutMs?: number | undefined;
};

export type RelayTransport = ReturnType<typeof createRelayTransport>;

export function createRelayTransport(needs: TransportNeeds) {
  const { tesselApiUrl, fetch, getIdentity, maySend = () => true } = needs;
  const { timeoutMs = DEFAULT_LIMITS.timeoutMs } = needs;
  const base = withoutTrailingSlashes(tesselApiUrl);

  async function identity(): Promise<Identity | null> {
    try {
      return await getIdentity();
    } catch {
      return null;
    }
  }

  const post = async (path: string, headers: Record<string, string>, body: string) =>
    (await maySend()) && postJson(fetch, `${base}/v1/${path}`, { headers, body, timeoutMs });

  return {
    signedIn: async (): Promise<boolean> => (await identity()) !== null,

    /** Whether the relay took the body; false also when the member signed out meanwhile. */
    async send(signal: Signal, body: string): Promise<boolean> {
      const member = await identity();
      if (!member) return false;
      const { token, organisation } = member;
      const headers = { authorization: `Bearer ${token}`, "x-brivane-org": organisation };
      return post(`telemetry/${signal}`, headers, body);
    },

    sendAnonymous: (signal: Signal, body: string): Promise<boolean> =>
      post(`telemetry-anon/${signal}`, {}, body),
  };
}

/** Whether the receiver accepted it. Never throws. */
export async function postJson(
  fetch: SendingFetch,
  address: string,
  {
    headers,
    body,
    timeoutMs,
  }: { headers: Record<string, string>; body: string; timeoutMs: number },
): Promise<boolean> {
  try {
    const answer = await fetch(address, {
      method: "POST",
      headers: { ...headers, "content-type": "application/json" },
      body,
      credentials: "omit", // a cookie would name the member of an anonymous post
      signal: AbortSignal.timeout(timeoutMs),
    });
    answer.body?.cancel().catch(() => {});
    return answer.ok;
  } catch {
    return false;
  }
}
