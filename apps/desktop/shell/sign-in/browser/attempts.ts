// One sign-in in the system browser at a time, from the press of Sign in to the saved record.
import { nonBlank } from "@ombrelay/foundation/values/texts";
import type { BrivaneAuthState } from "@ombrelay/types/desktop/sign-in";
import type { OpenExternalResult } from "@ombrelay/types/desktop/system";
import type { BrivaneAuthConfig } from "../config.ts";
import type { Log } from "../errors.ts";
import type { IdentityProvider } from "../identity-provider.ts";
import type { RecordStore } from "../storage/record-store.ts";
import type { SignInRecord } from "../storage/sealed-record.ts";
import type { GetVaultKey } from "../storage/vault-key.ts";
import { tokenSetFromResponse } from "../token-set.ts";
import { buildAuthorizationUrl, createPkce, randomText } from "./authorization-url.ts";
import { type LoopbackCallback, startLoopbackCallback } from "./loopback-callback.ts";

export type AttemptOptions = {
  config: BrivaneAuthConfig;
  getVaultKey: GetVaultKey;
  openExternal(url: string): Promise<OpenExternalResult>;
  writeClipboard?(text: string): unknown;
  getAppName?(): string;
  /** The app's own link, for the button of the page that the browser is left on. */
  returnUrl?: string;
  /** That button asks the listener to bring the app forward, instead of opening the link. */
  openHere?: boolean;
  bringToFront?(): unknown;
  /** How long to wait for the browser. */
  timeoutMs?: number;
};

type Needs = AttemptOptions & {
  store: RecordStore;
  provider: IdentityProvider;
  /** The attempt's share of the public state may have changed. */
  onChanged(): void;
  onSignedIn(record: SignInRecord): void;
  now(): number;
  log: Log;
};

export type SignInOptions = { language?: unknown; create?: boolean };

type SignInAttempt = {
  cancel: AbortController;
  /** Carries the one-time state, so it is never logged or given to the page. */
  url?: string;
  notOpened: boolean;
  openings: number;
  finished?: Promise<void>;
};

export function createAttempts(needs: Needs) {
  const { config, store, provider, onChanged, log } = needs;
  let current: SignInAttempt | undefined;
  let lastListener: LoopbackCallback | undefined;

  async function run(attempt: SignInAttempt, options: SignInOptions) {
    const hasSignedOut = store.watchForSignOut();
    if (!store.isLoaded()) {
      // Secure storage may have failed until now: a saved sign-in then needs no browser.
      await store.load();
      const saved = store.held();
      if (saved) return needs.onSignedIn(saved);
    }
    const record = await signInWithBrowser(attempt, options);
    const isSaved = await store.persist(
      record,
      () => hasSignedOut() || attempt.cancel.signal.aborted,
    );
    if (isSaved) return needs.onSignedIn(record);
    await provider.revokeRefreshToken(record.tokens.refreshToken);
    throw new Error("Signed out while Brivane sign-in was finishing.");
  }

  async function signInWithBrowser(attempt: SignInAttempt, { language, create }: SignInOptions) {
    const { signal } = attempt.cancel;
    signal.throwIfAborted();
    // Asked first, so that nobody signs in at the provider only to be refused at the end.
    await needs.getVaultKey();
    signal.throwIfAborted();
    const discovery = await provider.getDiscovery();
    signal.throwIfAborted();

    const { verifier, challenge } = createPkce();
    const [state, nonce] = [randomText(24), randomText(24)];
    const { redirectUri, code, cancel } = await listen(state, language);
    signal.addEventListener("abort", cancel);
    try {
      signal.throwIfAborted();
      const request = { discovery, redirectUri, state, nonce, challenge, create: create === true };
      attempt.url = buildAuthorizationUrl({ ...config, ...request });
      onChanged();
      await openBrowser(attempt, attempt.url);
    } catch (error) {
      cancel();
      throw error;
    }

    const response = await provider.redeemCode(await code, redirectUri, verifier);
    const tokens = tokenSetFromResponse(response, null, needs.now());
    const { sub, email, name } = await provider.checkIdToken(tokens.idToken, nonce);
    const user = { sub, email: nonBlank(email) ?? null, name: nonBlank(name) ?? null };
    return { version: 1, user, tokens } satisfies SignInRecord;
  }

  async function listen(state: string, language: unknown) {
    lastListener?.close(); // It may still linger on the port.
    lastListener = await startLoopbackCallback({
      port: config.callbackPort || config.redirectPort,
      redirectPort: config.redirectPort,
      state,
      timeoutMs: needs.timeoutMs,
      language,
      appName: needs.getAppName?.(),
      returnUrl: needs.returnUrl,
      openHere: needs.openHere,
      onSignedIn: needs.bringToFront,
      log,
    });
    return lastListener;
  }

  /** Only decides what the sign-in page says: the attempt goes on waiting either way. */
  async function openBrowser(attempt: SignInAttempt, url: string) {
    const number = ++attempt.openings;
    const opening = await needs.openExternal(url);
    logOpening(log, opening, number > 1 ? "the browser again" : "the browser");
    // An older opening that fails late says nothing about the latest one.
    if (opening.ok || number === attempt.openings) attempt.notOpened = !opening.ok;
    onChanged();
  }

  async function runToEnd(attempt: SignInAttempt, options: SignInOptions) {
    try {
      await run(attempt, options);
    } catch (error) {
      if (!attempt.cancel.signal.aborted) throw error;
    } finally {
      if (current === attempt) current = undefined;
      onChanged();
    }
  }

  return {
    /** Undefined while no attempt runs. */
    browser(): BrivaneAuthState["browser"] {
      if (!current) return undefined;
      if (!current.url) return "opening";
      return current.notOpened ? "not-opened" : "opened";
    },

    /** Resolves when the attempt is over. A second call joins the one in progress. */
    async signIn(options: SignInOptions) {
      if (current) return await current.finished;
      const attempt: SignInAttempt = {
        cancel: new AbortController(),
        notOpened: false,
        openings: 0,
      };
      current = attempt;
      attempt.finished = runToEnd(attempt, options);
      store.clearNotice();
      await attempt.finished;
    },

    cancel() {
      if (!current) return;
      current.cancel.abort();
      current = undefined;
      log.info("[brivane-auth] sign-in cancelled");
      onChanged();
    },

    async openBrowserAgain() {
      if (current?.url) await openBrowser(current, current.url);
    },

    async copySignInLink() {
      if (!current?.url || !needs.writeClipboard) return false;
      await needs.writeClipboard(current.url);
      log.info("[brivane-auth] sign-in link copied");
      return true;
    },
  };
}

function logOpening(log: Log, opening: OpenExternalResult, what: string) {
  if (opening.ok) {
    const main = opening.timedOut ? "main path timed out; counted as started" : "main path";
    log.info(`[brivane-auth] opened ${what}: ${opening.via === "main" ? main : "fallback used"}`);
  } else {
    const tried = opening.tried.map((way) => (way === "main" ? "main path" : way)).join(", ");
    log.warn(`[brivane-auth] could not open ${what}; tried: ${tried || "nothing"}`);
  }
}
