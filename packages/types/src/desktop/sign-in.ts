import type { NetworkFailureKind, TaggedResult } from "./tagged-result.ts";

export type SecureStorageFailureKind =
  "no-keyring" | "no-keychain" | "no-secure-storage" | "keyring-not-used" | "keychain-denied";

/** The failures that the sign-in page has words of its own for. */
export type SignInFailureKind =
  "port-busy" | "timed-out" | SecureStorageFailureKind | NetworkFailureKind;

export type SignedInUser = { sub: string; email: string | null; name: string | null };

/** All that the page learns of the sign-in: never a token, never the sign-in address. */
export type BrivaneAuthState = {
  enabled: boolean;
  status: "signed_in" | "signing_in" | "signed_out";
  user: SignedInUser | null;
  notice?: "saved-sign-in-unreadable" | "sign-in-expired";
  /** Present while an attempt runs. */
  browser?: "opening" | "not-opened" | "opened";
};

export type SignInResult = TaggedResult<BrivaneAuthState, "kind" | "host">;

export type SignInChannels = {
  "ombrelay:brivane-auth:getState"(): SignInResult;
  "ombrelay:brivane-auth:signIn"(language?: string, options?: { create?: boolean }): SignInResult;
  "ombrelay:brivane-auth:cancelSignIn"(): BrivaneAuthState;
  "ombrelay:brivane-auth:openBrowserAgain"(): BrivaneAuthState;
  "ombrelay:brivane-auth:copySignInLink"(): boolean;
  "ombrelay:brivane-auth:signOut"(): BrivaneAuthState;
};

export type SignInPushes = { "ombrelay:brivane-auth:state": BrivaneAuthState };

export type SecureStorageProbeCommands = {
  /** While set, the sign-in finds no secure storage. Returns the new value. */
  __evalSecureStorageUnavailable(unavailable: boolean): boolean;
};
