// The one holder of the member's sign-in. The page sees only its public state, other code in the
// main process only access tokens; the refresh token never leaves it.
import type { BrivaneAuthState } from "@ombrelay/types/desktop/sign-in";
import { createAccessTokens } from "./access-tokens.ts";
import { type AttemptOptions, createAttempts, type SignInOptions } from "./browser/attempts.ts";
import type { Log } from "./errors.ts";
import { createIdentityProvider } from "./identity-provider.ts";
import { createKeepFresh } from "./keep-fresh.ts";
import type { Fetch } from "./network-failure.ts";
import { createRecordStore } from "./storage/record-store.ts";
import type { SignInRecord } from "./storage/sealed-record.ts";
import { type SetTimer, setBackgroundTimer } from "./timers.ts";

const REQUEST_TIMEOUT_MS = 20_000;
const SIGN_OUT_HOOK_TIMEOUT_MS = 3000;
const QUIT_WAIT_MS = 3000;

export type SessionOptions = AttemptOptions & {
  /** The sealed sign-in file. */
  filePath: string;
  fetchImpl: Fetch;
  /** Called with the reason when a saved sign-in can't be used. */
  onSignedOut?(error: unknown): void;
  /** Gets each new access token. Not waited for; its failure is ignored. */
  onAccessTokenRotated?(accessToken: string): unknown;
  /** Gets the last access token while it still works. Its failure is ignored. */
  beforeSignOut?(accessToken: string): Promise<unknown>;
  signOutHookTimeoutMs?: number;
  requestTimeoutMs?: number;
  platform?: NodeJS.Platform;
  now?(): number;
  setTimer?: SetTimer;
  log?: Log;
};

type Listener = (state: BrivaneAuthState) => void;

export type BrivaneAuthSession = ReturnType<typeof createBrivaneAuthSession>;

export function createBrivaneAuthSession(options: SessionOptions) {
  const { config, now = Date.now, setTimer = setBackgroundTimer, log = console } = options;
  const { requestTimeoutMs = REQUEST_TIMEOUT_MS, platform = process.platform } = options;
  const listeners = new Set<Listener>();
  let lastPushed: string | undefined;

  const provider = createIdentityProvider({ ...options, requestTimeoutMs, now, log });
  const store = createRecordStore({
    ...options,
    platform,
    onUnusable: (error) => options.onSignedOut?.(error),
    onChanged() {
      emit();
      keepFresh.schedule();
    },
  });
  const tokens = createAccessTokens({ store, provider, onRefreshed: useToken, now, setTimer, log });
  const expiresAt = () => store.held()?.tokens.expiresAt;
  const keepFresh = createKeepFresh({ ...tokens, expiresAt, now, setTimer });
  const attempts = createAttempts({
    ...options,
    store,
    provider,
    onChanged: emit,
    onSignedIn: (record) => useToken(unexpiredTokenOf(record)),
    now,
    log,
  });

  function state(): BrivaneAuthState {
    if (!config.enabled) return { enabled: false, status: "signed_out", user: null };
    const [record, notice, browser] = [store.held(), store.notice(), attempts.browser()];
    return {
      enabled: true,
      status: record ? "signed_in" : browser ? "signing_in" : "signed_out",
      user: record && { ...record.user },
      ...(notice && { notice }),
      ...(browser && { browser }),
    };
  }

  /** Pushes changes only: the page fetches anew on every push, and a 401 there forces a refresh. */
  function emit() {
    const next = state();
    const text = JSON.stringify(next);
    if (text === lastPushed) return;
    lastPushed = text;
    for (const listener of listeners) listener(next);
  }

  function unexpiredTokenOf(record: SignInRecord | null) {
    return record && record.tokens.expiresAt > now() ? record.tokens.accessToken : undefined;
  }

  /** New tokens have come into use. */
  function useToken(accessToken: string | undefined) {
    keepFresh.schedule();
    if (accessToken) Promise.try(() => options.onAccessTokenRotated?.(accessToken)).catch(() => {});
  }

  async function waitAtMost(limitMs: number, work: Promise<unknown>) {
    const limit = Promise.withResolvers<void>();
    const clearTimer = setTimer(limit.resolve, limitMs);
    await Promise.race([work, limit.promise]);
    clearTimer();
  }

  /** A cloud that is down or slow never holds up a sign-out. */
  async function runBeforeSignOut(accessToken: string | undefined) {
    const { beforeSignOut, signOutHookTimeoutMs = SIGN_OUT_HOOK_TIMEOUT_MS } = options;
    if (!beforeSignOut || !accessToken) return;
    const hook = Promise.try(beforeSignOut, accessToken).catch(() => {});
    await waitAtMost(signOutHookTimeoutMs, hook);
  }

  return {
    getAccessToken: tokens.getAccessToken,
    copySignInLink: attempts.copySignInLink,

    /** False when nobody can be signed in. Touches no secure storage. */
    mayHaveMember: async () => !config.enabled || (await store.isSaved()),

    async getState() {
      if (config.enabled) await store.load();
      return state();
    },

    async signIn(signInOptions: SignInOptions = {}) {
      if (!config.enabled) throw new Error("Brivane sign-in is not configured.");
      await attempts.signIn(signInOptions);
      return state();
    },

    cancelSignIn() {
      attempts.cancel();
      return state();
    },

    async openBrowserAgain() {
      await attempts.openBrowserAgain();
      return state();
    },

    /** Ends this app's sign-in only: the provider's session in the browser is left alone. */
    async signOut() {
      store.beginSignOut();
      // When secure storage fails, the file is deleted unread.
      await store.load().catch(() => {});
      const record = store.held();
      const hook = runBeforeSignOut(unexpiredTokenOf(record));
      await store.persist(null);
      await hook;
      await provider.revokeRefreshToken(record?.tokens.refreshToken);
      return state();
    },

    async startKeepFresh() {
      keepFresh.switchTo(true);
      // Whoever reads the state is told of a failure to load.
      await store.load().catch(() => {});
      keepFresh.schedule();
    },

    stopKeepFresh: () => keepFresh.switchTo(false),

    /**
     * Lets a refresh under way reach the disk. The saved refresh token is spent once it was sent, so
     * a quit before the new one is saved would sign the member out at the next start.
     */
    async finishBeforeQuit() {
      keepFresh.switchTo(false);
      await waitAtMost(QUIT_WAIT_MS, tokens.settle());
    },

    /** Listeners are called in order and must not throw. Returns a function that unsubscribes. */
    subscribe(listener: Listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}
