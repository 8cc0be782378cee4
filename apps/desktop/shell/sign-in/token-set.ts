import { textOf } from "@ombrelay/foundation/values/texts";

const USUAL_LIFETIME_SECONDS = 3600;

export type TokenSet = {
  accessToken: string;
  refreshToken: string | null;
  idToken: string | null;
  /** Milliseconds since the epoch. */
  expiresAt: number;
};

export type TokenResponse = Record<string, unknown> & { access_token: string };

/** A refresh may leave out the refresh token and the ID token; the previous ones then stay. */
export function tokenSetFromResponse(
  { access_token, refresh_token, id_token, expires_in }: TokenResponse,
  previous: TokenSet | null,
  now: number,
): TokenSet {
  const seconds = Number(expires_in ?? USUAL_LIFETIME_SECONDS);
  return {
    accessToken: access_token,
    refreshToken: textOf(refresh_token) ?? previous?.refreshToken ?? null,
    idToken: textOf(id_token) ?? previous?.idToken ?? null,
    expiresAt: now + (Number.isFinite(seconds) ? seconds : USUAL_LIFETIME_SECONDS) * 1000,
  };
}
