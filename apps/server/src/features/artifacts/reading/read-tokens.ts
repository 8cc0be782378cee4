// The engine's fetch of an artifact's link can't carry a credential, so it is sent to an address with
// a token. A token opens one artifact once, as whoever is signed in when it is used.
import { randomBytes } from "node:crypto";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";

/** A fetch goes out the moment its token is made. */
export const READ_TOKEN_TTL_MS = 30_000;
export const MAX_LIVE_PER_SESSION = 8;
export const MAX_LIVE = 200;

type Grant = { id: string; sessionID: string };
type Taken = { ok: true; id: string } | { ok: false; reason: "unknown" | "expired" };

export function createReadTokens(now = steadyNow) {
  /** Oldest first. */
  const grants = new Map<string, Grant & { expiresAt: number }>();

  function evictOldest(tokens: string[], limit: number) {
    for (const token of tokens.slice(0, 1 - limit)) grants.delete(token);
  }

  return {
    mintReadToken({ id, sessionID }: Grant): string {
      for (const [token, { expiresAt }] of grants) if (expiresAt <= now()) grants.delete(token);
      const own = [...grants.keys()].filter((token) => grants.get(token)?.sessionID === sessionID);
      evictOldest(own, MAX_LIVE_PER_SESSION);
      evictOldest([...grants.keys()], MAX_LIVE);
      const token = randomBytes(32).toString("base64url");
      grants.set(token, { id, sessionID, expiresAt: now() + READ_TOKEN_TTL_MS });
      return token;
    },

    /** Uses the token up. */
    takeReadToken(token: string): Taken {
      const grant = grants.get(token);
      grants.delete(token);
      if (!grant) return { ok: false, reason: "unknown" };
      return grant.expiresAt > now()
        ? { ok: true, id: grant.id }
        : { ok: false, reason: "expired" };
    },

    clearReadTokens: () => grants.clear(),
  };
}
