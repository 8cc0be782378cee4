import { createHash, randomBytes } from "node:crypto";

/** A one-time value such as the state or the nonce. */
export const randomText = (bytes: number) => randomBytes(bytes).toString("base64url");

export function createPkce() {
  const verifier = randomText(48);
  return { verifier, challenge: createHash("sha256").update(verifier).digest("base64url") };
}

type AuthorizationRequest = {
  discovery: { authorization_endpoint: string };
  clientId: string;
  redirectUri: string;
  scopes: readonly string[];
  audience: string;
  state: string;
  nonce: string;
  challenge: string;
  /** Opens the provider's pages on creating an account. */
  create?: boolean;
};

export function buildAuthorizationUrl(request: AuthorizationRequest): string {
  const parameters = {
    response_type: "code",
    client_id: request.clientId,
    redirect_uri: request.redirectUri,
    scope: request.scopes.join(" "),
    state: request.state,
    nonce: request.nonce,
    code_challenge: request.challenge,
    code_challenge_method: "S256",
    ...(request.audience && { audience: request.audience }),
    // The provider refuses OpenID's "prompt=create" and has this parameter instead.
    ...(request.create && { screen: "signup" }),
  };
  const url = new URL(request.discovery.authorization_endpoint);
  for (const [name, value] of Object.entries(parameters)) url.searchParams.set(name, value);
  return url.href;
}
