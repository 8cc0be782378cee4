// Hands out the access token, refreshing it when needed. Refresh tokens rotate: the one sent is
// spent, so nothing here may lose the tokens that replace it, or send one twice.

import { messageOf } from "@ombrelay/foundation/values/errors";
import { textOf } from "@ombrelay/foundation/values/texts";
import { type Log, OAuthTokenError } from "./errors.ts";
import { decodeIdToken } from "./id-token.ts";
import type { IdentityProvider } from "./identity-provider.ts";
import type { RecordStore } from "./storage/record-store.ts";
import type { SignInRecord } from "./storage/sealed-record.ts";
import type { SetTimer } from "./timers.ts";
import { tokenSetFromResponse } from "./token-set.ts";

export const REFRESH_BEFORE_EXPIRY_MS = 5 * 60_000;
/** Limits a service that is stuck on 401 to two refreshes a minute. */
export const FORCED_REFRESH_MIN_GAP_MS = 30_000;
export const KEEP_FRESH_RETRY_MS = 60_000;
/** "token_inactive" is the provider's word for a refresh token that it has already replaced. */
const ENDED_SIGN_IN_ERRORS = ["invalid_grant", "token_inactive"];

export type TokenOptions = {
  /** Refresh now: for the one retry after a service refused the token. */
  forceRefresh?: boolean | undefined;
  /** The token must stay valid at least this long. */
  minValidityMs?: number | undefined;
};

/** Null when nobody is signed in. */
export type GetAccessToken = (options?: TokenOptions) => Promise<string | null>;

type Needs = {
  store: RecordStore;
  provider: IdentityProvider;
  onRefreshed(accessToken: string): void;
  now(): number;
  setTimer: SetTimer;
  log: Log;
};

export function createAccessTokens({ store, provider, onRefreshed, now, setTimer, log }: Needs) {
  let refreshing: Promise<string | null> | undefined;
  let lastRefreshedAt = Number.NEGATIVE_INFINITY;
  /** Tokens in use that could not be saved yet. */
  let unsaved: SignInRecord | undefined;

  const getAccessToken: GetAccessToken = async ({ forceRefresh, minValidityMs = 0 } = {}) => {
    await store.load();
    const record = store.held();
    if (!record) return null;
    // After a corrected clock the last refresh can lie hours ahead, which must not hold up the next.
    const sinceLastMs = Math.abs(now() - lastRefreshedAt);
    const isForced = forceRefresh === true && sinceLastMs >= FORCED_REFRESH_MIN_GAP_MS;
    const leftMs = record.tokens.expiresAt - now();
    if (!isForced && leftMs > Math.max(REFRESH_BEFORE_EXPIRY_MS, minValidityMs)) {
      return record.tokens.accessToken;
    }
    refreshing ??= refresh(record).finally(() => {
      refreshing = undefined;
    });
    return await refreshing.catch((error: unknown) => {
      const tokens = store.held()?.tokens;
      const isUsable = tokens && tokens.expiresAt - now() > minValidityMs;
      // Refreshing some minutes early is what lets a short outage of the provider pass unnoticed.
      if (isUsable && !forceRefresh) return tokens.accessToken;
      throw error;
    });
  };

  async function refresh(from: SignInRecord): Promise<string | null> {
    const hasSignedOut = store.watchForSignOut();
    /** Whether a sign-out or a new sign-in has taken the record's place. */
    const isReplaced = (record: SignInRecord) => hasSignedOut() || store.held() !== record;
    const tokenOfSuccessor = () =>
      hasSignedOut() ? null : (store.held()?.tokens.accessToken ?? null);

    const { refreshToken } = from.tokens;
    const response = refreshToken
      ? await provider.refresh(refreshToken).catch(unlessSignInEnded)
      : undefined;
    if (!response) {
      // Pushed together, since whoever ends the member's work wants to tell them why.
      const notice = refreshToken ? "sign-in-expired" : undefined;
      await store.persist(null, () => isReplaced(from), notice);
      return tokenOfSuccessor();
    }

    const next = { ...from, tokens: tokenSetFromResponse(response, from.tokens, now()) };
    const rotatedToken =
      next.tokens.refreshToken === refreshToken ? null : next.tokens.refreshToken;
    const { id_token: idToken } = response;
    if (typeof idToken === "string") void checkInBackground(idToken);
    const subject = subjectOf(idToken);
    if (subject !== undefined && subject !== from.user.sub) {
      await provider.revokeRefreshToken(rotatedToken);
      throw new Error("Brivane returned a token for a different user.");
    }
    if (!isReplaced(from)) store.hold(next);
    if (!(await save(next, () => isReplaced(next)))) {
      await provider.revokeRefreshToken(rotatedToken);
      return tokenOfSuccessor();
    }
    lastRefreshedAt = now();
    onRefreshed(next.tokens.accessToken);
    return next.tokens.accessToken;
  }

  /**
   * The check may fetch the provider's keys, and a crash meanwhile would cost the rotated tokens if
   * their save waited for it. Its failure, such as a wrong clock, must not cost them either: the ID
   * token came straight from the token endpoint over TLS, which OpenID Connect Core 3.1.3.7 accepts
   * in place of its signature. So it only tells the log.
   */
  async function checkInBackground(idToken: string) {
    try {
      await provider.checkIdToken(idToken);
    } catch (error) {
      log.warn(
        `[brivane-auth] could not check a refresh's id_token; read it unchecked: ${messageOf(error)}`,
      );
    }
  }

  /** False only when called off: after a failed write the tokens stay in use and are saved later. */
  async function save(record: SignInRecord, unless: () => boolean) {
    try {
      return await store.persist(record, unless);
    } catch (error) {
      log.warn(
        `[brivane-auth] could not save the refreshed sign-in; kept it for now: ${messageOf(error)}`,
      );
      saveLater(record);
      return true;
    }
  }

  const saveAgain = async (record: SignInRecord) => {
    await store.persist(record, () => store.held() !== record);
    if (unsaved === record) unsaved = undefined;
  };

  function saveLater(record: SignInRecord) {
    unsaved = record;
    setTimer(() => void saveAgain(record).catch(() => saveLater(record)), KEEP_FRESH_RETRY_MS);
  }

  return {
    getAccessToken,
    lastRefreshedAt: () => lastRefreshedAt,
    /**
     * Resolves when no refresh is under way, and its tokens are saved as far as that is possible. A
     * refresh's failure goes to those who asked for the token.
     */
    async settle() {
      await refreshing?.catch(() => {});
      if (unsaved) await saveAgain(unsaved).catch(() => {});
    },
  };
}

/** Swallows the provider's error that the sign-in is over, and rethrows every other. */
function unlessSignInEnded(error: unknown): undefined {
  const oauthError = error instanceof OAuthTokenError ? error.oauthError : undefined;
  if (!oauthError || !ENDED_SIGN_IN_ERRORS.includes(oauthError)) throw error;
}

/** The member that an ID token names, read without a check. */
function subjectOf(idToken: unknown) {
  try {
    return textOf(decodeIdToken(idToken).claims["sub"]);
  } catch {
    return undefined;
  }
}
