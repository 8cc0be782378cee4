// The requests of a public OpenID Connect client: discovery, key set, tokens and revocation.

import { withoutTrailingSlashes } from "@ombrelay/foundation/values/addresses";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textOf } from "@ombrelay/foundation/values/texts";
import type { BrivaneAuthConfig } from "./config.ts";
import { BrivaneSignInError, type Log, OAuthTokenError } from "./errors.ts";
import { validateIdTokenClaims, verifyIdTokenSignature } from "./id-token.ts";
import {
  describeNetworkFailure,
  type Fetch,
  fetchOrFail,
  type NetworkFailure,
  readJsonOrFail,
  unreachableMessage,
  unreadableAnswerFailure,
} from "./network-failure.ts";
import { shareResult } from "./share-result.ts";
import type { TokenResponse } from "./token-set.ts";

const FORM_TYPE = "application/x-www-form-urlencoded";

/**
 * Only these three fields are checked when the document arrives. The others stay unknown, and
 * whoever needs one must check it first.
 */
type Discovery = Record<string, unknown> & {
  issuer: string;
  authorization_endpoint: string;
  token_endpoint: string;
};

type Needs = {
  config: Pick<BrivaneAuthConfig, "issuer" | "clientId">;
  fetchImpl: Fetch;
  requestTimeoutMs: number;
  /**
   * Milliseconds since the epoch, as the expiry check compares it with `exp` times 1000.
   */
  now(): number;
  log: Log;
};

export type IdentityProvider = ReturnType<typeof createIdentityProvider>;

/**
 * Every request starts from the discovery document, which names the endpoints; the key set and the
 * token calls wait for it. The two documents are held through shareResult, while token and
 * revocation requests are sent anew on each call.
 */
export function createIdentityProvider({ config, fetchImpl, requestTimeoutMs, now, log }: Needs) {
  const { issuer, clientId } = config;
  const discovery = shareResult(fetchDiscovery);
  const keys = shareResult(fetchKeys);

  // Callers share requests, so one that hung without a limit would hold them all for good.
  const limitedFetch: Fetch = (url, init) =>
    fetchImpl(url, { ...init, signal: AbortSignal.timeout(requestTimeoutMs) });

  // Logs and returns the error without throwing it, so a direct caller must write `throw`. The
  // kind it carries tells the channel layer not to log it again.
  function fail(failure: NetworkFailure) {
    log.warn(`[brivane-auth] network failure at ${describeNetworkFailure(failure)}`);
    return new BrivaneSignInError(failure.kind, unreachableMessage(failure), failure.host);
  }

  // An error status is not a failure at this level: status and body go back to the caller, because
  // a token endpoint explains its refusal in the body.
  async function requestJson(url: string, init?: RequestInit) {
    const response = await fetchOrFail(limitedFetch, url, init, fail);
    const body = await readJsonOrFail(response, url, fail);
    if (body === undefined || body === null) throw fail(unreadableAnswerFailure(url, response));
    return { ok: response.ok, status: response.status, body: fieldsOf(body) };
  }

  async function getDocument(url: string, what: string) {
    const { ok, status, body } = await requestJson(url);
    if (!ok) throw new Error(`Brivane ${what} failed with ${status}.`);
    return body;
  }

  async function fetchDiscovery() {
    const base = withoutTrailingSlashes(issuer);
    const document = await getDocument(`${base}/.well-known/openid-configuration`, "discovery");
    if (
      typeof document["issuer"] !== "string" ||
      withoutTrailingSlashes(document["issuer"]) !== base
    ) {
      throw new Error("Brivane discovery returned an unexpected issuer.");
    }
    // These two checks are what make the cast to Discovery below true.
    requireEndpoint(document, "authorization_endpoint");
    requireEndpoint(document, "token_endpoint");
    return document as Discovery;
  }

  async function fetchKeys(): Promise<unknown[]> {
    // The key set address is first required here, so a document without it still passes discovery
    // and fails only when keys are needed.
    const url = requireEndpoint(await discovery.get(), "jwks_uri");
    const { keys } = await getDocument(url, "key set request");
    if (!Array.isArray(keys)) throw new Error("Brivane key set is malformed.");
    return keys;
  }

  async function postTokenForm(fields: Record<string, string>) {
    const { ok, status, body } = await requestJson((await discovery.get()).token_endpoint, {
      method: "POST",
      headers: { "content-type": FORM_TYPE, accept: "application/json" },
      body: new URLSearchParams(fields).toString(),
    });
    const { error, access_token } = body;
    // The status comes first, since a refusal has no access token and would otherwise be reported
    // as a malformed answer. Callers can tell a refusal by its OAuthTokenError; without an error
    // code its message shows the status.
    if (!ok) throw new OAuthTokenError(textOf(error), status);
    if (typeof access_token !== "string") {
      throw new Error("Brivane token response had no access_token.");
    }
    return body as TokenResponse;
  }

  return {
    getDiscovery: discovery.get,

    // The redirect address must equal the one in the authorization request, and the verifier must
    // belong to the challenge sent there, or the provider refuses the code.
    redeemCode: (code: string, redirectUri: string, verifier: string) =>
      postTokenForm({
        grant_type: "authorization_code",
        code,
        redirect_uri: redirectUri,
        client_id: clientId,
        code_verifier: verifier,
      }),

    refresh: (refreshToken: string) =>
      postTokenForm({
        grant_type: "refresh_token",
        refresh_token: refreshToken,
        client_id: clientId,
      }),

    /** The claims of an ID token that passes every check. A refresh's token has no nonce. */
    async checkIdToken(idToken: unknown, nonce?: string) {
      // The signature is checked before any claim is judged. A key id missing from the held set
      // leads to one reload, and a token that still matches no key is refused.
      const claims = await verifyIdTokenSignature(idToken, ({ fresh }) =>
        fresh ? keys.reload() : keys.get(),
      );
      // Takes the issuer as the document spells it, because the claim is compared exactly and the
      // configured one may differ by a slash.
      const { issuer } = await discovery.get();
      return validateIdTokenClaims(claims, { issuer, clientId, nonce, now: now() });
    },

    // Uses limitedFetch directly, so a failed request is neither logged nor thrown. Discovery is
    // inside the try as well, which lets a sign-out finish offline.
    async revokeRefreshToken(token: string | null | undefined) {
      if (!token) return;
      try {
        const { revocation_endpoint } = await discovery.get();
        if (typeof revocation_endpoint !== "string") return;
        const form = { token, token_type_hint: "refresh_token", client_id: clientId };
        const response = await limitedFetch(revocation_endpoint, {
          method: "POST",
          headers: { "content-type": FORM_TYPE },
          body: new URLSearchParams(form).toString(),
        });
        // The answer is not read, whatever its status; cancelling the body releases the
        // connection.
        await response.body?.cancel();
      } catch {
        // Best effort: the token is gone from this computer, and it expires on its own.
      }
    },
  };
}

/**
 * Returns the address as a string, so a caller can check and use a field in one step.
 */
function requireEndpoint(document: Record<string, unknown>, name: string) {
  const url = document[name];
  if (typeof url !== "string") throw new Error(`Brivane discovery is missing ${name}.`);
  return url;
}
