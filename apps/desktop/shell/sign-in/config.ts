import {
  BRIVANE_API_BASE,
  BRIVANE_OIDC_CLIENT_ID,
  BRIVANE_OIDC_DEV_CLIENT_ID,
  BRIVANE_OIDC_ISSUER,
  BUILD_OIDC_CALLBACK_PORT,
} from "@ombrelay/foundation/build/build-settings";
import { trustSwitch } from "@ombrelay/foundation/build/trust-switches";
import type { Environment } from "@ombrelay/foundation/process/environment-values";

/** The provider matches the redirect address exactly, so its port and path are fixed. */
export const BRIVANE_OIDC_REDIRECT_PORT = 47813;
export const BRIVANE_OIDC_REDIRECT_PATH = "/callback";
export const BRIVANE_OIDC_SCOPES = ["openid", "offline_access", "email", "profile"] as const;
export const BRIVANE_OIDC_AUDIENCE = BRIVANE_API_BASE;

export type BrivaneAuthConfig = {
  enabled: boolean;
  issuer: string;
  clientId: string;
  redirectPort: number;
  /** Where to listen when something else owns the redirect port and forwards; 0 for that port. */
  callbackPort: number;
  scopes: readonly string[];
  audience: string;
};

export function resolveBrivaneAuthConfig(env: Environment, packaged = true): BrivaneAuthConfig {
  const clientId =
    trustSwitch.oidcClientId(env) ??
    (packaged ? BRIVANE_OIDC_CLIENT_ID : BRIVANE_OIDC_DEV_CLIENT_ID);
  return {
    enabled: clientId !== "",
    issuer: BRIVANE_OIDC_ISSUER,
    clientId,
    redirectPort: BRIVANE_OIDC_REDIRECT_PORT,
    callbackPort: packaged ? BUILD_OIDC_CALLBACK_PORT : trustSwitch.oidcCallbackPort(env),
    scopes: BRIVANE_OIDC_SCOPES,
    audience: BRIVANE_OIDC_AUDIENCE,
  };
}
