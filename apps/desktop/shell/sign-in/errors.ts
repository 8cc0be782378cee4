import type { SignInFailureKind } from "@ombrelay/types/desktop/sign-in";

/** A failure that the sign-in page words by its kind. It is logged where it arises. */
export class BrivaneSignInError extends Error {
  override readonly name = "BrivaneSignInError";
  readonly kind: SignInFailureKind;
  /** Set for the network kinds only. */
  readonly host: string | undefined;

  constructor(kind: SignInFailureKind, message: string, host?: string) {
    super(message);
    this.kind = kind;
    this.host = host;
  }
}

/** The token endpoint itself refused the request. */
export class OAuthTokenError extends Error {
  override readonly name = "OAuthTokenError";
  readonly oauthError: string | undefined;

  constructor(oauthError: string | undefined, status: number) {
    super(`Brivane token request failed: ${oauthError ?? status}`);
    this.oauthError = oauthError;
  }
}

/** The console in the app, where every line also goes to the main log. */
export type Log = Pick<Console, "info" | "warn">;
