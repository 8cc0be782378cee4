// Reads the organisation that the member chose, which the page keeps in the local server's settings.

import { setTimeout as wait } from "node:timers/promises";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import { nonBlank } from "@ombrelay/foundation/values/texts";
import type { OmbrelayServerInfo } from "@ombrelay/types/desktop/runtime";
import type { Fetch } from "../sign-in/network-failure.ts";

const DEFAULT_CACHE_MS = 5000;
const DEFAULT_WAIT_FOR_SERVER_MS = 15_000;
const DEFAULT_POLL_MS = 100;
/** The limit of the single request of a reader that does not wait for the server. */
const SINGLE_REQUEST_MS = 5000;

export type ServerInfo = Pick<
  OmbrelayServerInfo,
  "running" | "baseUrl" | "ownerToken" | "clientToken"
>;

type Options = {
  serverInfo(): Promise<ServerInfo | undefined>;
  fetchImpl?: Fetch;
  now?(): number;
  sleep?(ms: number): Promise<unknown>;
  cacheMs?: number;
  waitForServerMs?: number;
  pollMs?: number;
};

export function createBoundOrgReader(options: Options) {
  const { serverInfo, fetchImpl = fetch, now = steadyNow, sleep = wait } = options;
  const { cacheMs = DEFAULT_CACHE_MS, pollMs = DEFAULT_POLL_MS } = options;
  const { waitForServerMs = DEFAULT_WAIT_FOR_SERVER_MS } = options;
  let remembered: { at: number; value: string } | undefined;
  let underWay: Promise<string | null> | undefined;

  /** Undefined when the server is not there to ask. */
  async function requestOrgId(limitMs: number): Promise<string | null | undefined> {
    try {
      const server = await serverInfo();
      const token = server?.ownerToken || server?.clientToken;
      if (!server?.running || !server.baseUrl || !token) return undefined;
      const response = await fetchImpl(`${server.baseUrl}/app/config`, {
        headers: { authorization: `Bearer ${token}`, accept: "application/json" },
        signal: AbortSignal.timeout(limitMs),
      });
      const body: unknown = await response.json().catch(() => undefined);
      const id = fieldsOf(fieldsOf(body)["ombrelay"])["brivaneOrgId"];
      return (response.ok && nonBlank(id)) || null;
    } catch {
      return undefined;
    }
  }

  /**
   * Asks afresh. A server that is still starting is waited for: to report no organisation then
   * would send the page's first calls without one. Null when there is none or the wait ran out.
   */
  async function read(): Promise<string | null> {
    const deadline = now() + waitForServerMs;
    for (;;) {
      const limitMs = waitForServerMs > 0 ? Math.max(deadline - now(), pollMs) : SINGLE_REQUEST_MS;
      const id = await requestOrgId(Math.ceil(limitMs));
      if (id !== undefined) return id;
      if (now() >= deadline) return null;
      await sleep(pollMs);
    }
  }

  function startSharedRead() {
    const reading = read().then((id) => {
      // A read begun before `invalidate` may have found the organisation that was just left.
      if (underWay !== reading) return id;
      underWay = undefined;
      if (id) remembered = { at: now(), value: id };
      return id;
    });
    return reading;
  }

  return {
    read,

    /** `read` behind a short memory, with one request for all who ask at once. */
    async cached(): Promise<string | null> {
      if (remembered && now() - remembered.at < cacheMs) return remembered.value;
      underWay ??= startSharedRead();
      return await underWay;
    },

    invalidate() {
      remembered = undefined;
      underWay = undefined;
    },
  };
}
