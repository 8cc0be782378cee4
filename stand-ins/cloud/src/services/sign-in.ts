/** The identity provider: OpenID Connect, authorization code with PKCE, for one public client. */
import { createHash, generateKeyPair, randomUUID, sign } from "node:crypto";
import { promisify } from "node:util";
import { type Member, type Members, memberWithId } from "../members.ts";
import { Refusal, type Service } from "../service.ts";
import { newToken, type SignedIn, type Tokens } from "../tokens.ts";

/**
 * Compared in authorize and token, and set as the audience of the ID token, so the app must use
 * this exact value.
 */
export const CLIENT_ID = "7c1f0a52-3d1e-4c7b-9a86-5e0d2b94f613";
const REDIRECT_URI = "http://127.0.0.1:47813/callback";
const CODE_LIFETIME_MS = 60_000;
/**
 * 30 days, or 2,592,000,000 ms. tokensFor issues a new refresh token on a renewal as well, so the
 * period starts again then.
 */
const REFRESH_TOKEN_LIFETIME_MS = 30 * 24 * 3_600_000;

/**
 * tokenSeconds is in seconds, while the lifetimes above and tokens.issue count in milliseconds.
 */
type Needs = {
  origin: string;
  members: Members;
  tokens: Tokens;
  tokenSeconds: number;
  callbackPort: number | undefined;
};
/**
 * What authorize remembers for redeem. The challenge is the base64url SHA-256 of a secret the app
 * still holds; expiresAt is in milliseconds since 1970.
 */
type Code = { member: Member; challenge: string; nonce: string | null; expiresAt: number };

export function createSignIn({
  origin,
  members,
  tokens,
  tokenSeconds,
  callbackPort,
}: Needs): Service {
  // The same string goes into the discovery document and the `iss` claim. OpenID clients compare
  // the two exactly, so the closing slash must stay in both.
  const issuer = `${origin}/`;
  const codes = new Map<string, Code>();
  const signer = createSigner();

  /** Nobody is asked: the member is signed in and agrees at once. */
  function authorize(request: Request) {
    const query = new URL(request.url).searchParams;
    // Until both are known to be the app's, the browser must not be sent anywhere.
    if (query.get("client_id") !== CLIENT_ID || query.get("redirect_uri") !== REDIRECT_URI) {
      const message = `This sign-in is for the client ${CLIENT_ID} with the address ${REDIRECT_URI}.`;
      throw new Refusal(400, "invalid_request", message);
    }
    const back = new URL(REDIRECT_URI);
    if (callbackPort) back.port = String(callbackPort);
    // The address is known to be the app's by now, so a fault travels back to it in the redirect
    // and isn't thrown as a Refusal.
    const error = faultOf(query);
    if (error) {
      back.searchParams.set("error", error);
    } else {
      const code = newToken();
      // The member is picked now and kept with the code, so redeem doesn't ask again who is in the
      // browser. faultOf has already made sure that there is a challenge.
      codes.set(code, {
        member: members.inBrowser(),
        challenge: query.get("code_challenge") ?? "",
        nonce: query.get("nonce"),
        expiresAt: Date.now() + CODE_LIFETIME_MS,
      });
      back.searchParams.set("code", code);
    }
    // Sent back with a code and with an error alike, since the app matches the answer to its
    // request by it. A missing state comes back empty.
    back.searchParams.set("state", query.get("state") ?? "");
    return new Response(null, { status: 302, headers: { location: back.href } });
  }

  // Both grants end in tokensFor. A code starts a sign-in with a new id; a refresh token carries
  // on the SignedIn that it was issued for.
  async function token(request: Request) {
    const form = new URLSearchParams(await request.text());
    if (form.get("client_id") !== CLIENT_ID) {
      throw new Refusal(401, "invalid_client", "This client isn't registered.");
    }
    const grant = form.get("grant_type");
    if (grant === "authorization_code") {
      const { member, nonce } = redeem(form);
      return await tokensFor({ id: randomUUID(), sub: member.sub }, nonce);
    }
    // No nonce is passed, so the ID token of a renewal has no `nonce` claim.
    if (grant === "refresh_token") return await tokensFor(spend(form.get("refresh_token") ?? ""));
    throw new Refusal(400, "unsupported_grant_type", `"${grant}" is no grant of this server.`);
  }

  /** A code can be used once, whatever the outcome. */
  function redeem(form: URLSearchParams) {
    const code = form.get("code") ?? "";
    const found = codes.get(code);
    // Deleted before the checks, so a wrong verifier uses up the code too. Nothing is awaited
    // between the lookup and this line, so two requests can't both find the same code.
    codes.delete(code);
    // The PKCE proof: the hash of the verifier must equal the challenge that came with the
    // authorize request. A missing verifier is hashed as empty text and fails the comparison.
    const challenge = createHash("sha256").update(form.get("code_verifier") ?? "");
    if (
      !found ||
      found.expiresAt < Date.now() ||
      form.get("redirect_uri") !== REDIRECT_URI ||
      challenge.digest("base64url") !== found.challenge
    ) {
      throw new Refusal(400, "invalid_grant", "The code is spent, too old or not this client's.");
    }
    return found;
  }

  /** A renewal ends the former access token, too, and with it whatever was made from that one. */
  function spend(refreshToken: string) {
    const signedIn = tokens.find("refresh", refreshToken);
    if (!signedIn)
      throw new Refusal(400, "invalid_grant", "The refresh token is spent or revoked.");
    // Must come before tokensFor issues the next pair for this same SignedIn; the other way round,
    // the ending could hit the new tokens too.
    tokens.end(signedIn);
    return signedIn;
  }

  async function tokensFor(signedIn: SignedIn, nonce: string | null = null) {
    // JWT times are whole seconds: 1,700,000,000 with a tokenSeconds of 3600 gives an `exp` of
    // 1,700,003,600.
    const now = Math.floor(Date.now() / 1000);
    // Whatever a member has besides organizations becomes a claim, so a field added to members
    // shows up in the ID token. The claims set below win over a member's field of the same name.
    const { organizations, ...person } = memberWithId(signedIn.sub);
    const claims = {
      ...person,
      iss: issuer,
      aud: CLIENT_ID,
      iat: now,
      exp: now + tokenSeconds,
      ...(nonce !== null && { nonce }),
    };
    const answer = {
      token_type: "Bearer",
      access_token: tokens.issue("access", signedIn, tokenSeconds * 1000),
      expires_in: tokenSeconds,
      refresh_token: tokens.issue("refresh", signedIn, REFRESH_TOKEN_LIFETIME_MS),
      id_token: await signer.sign(claims),
    };
    return Response.json(answer, { headers: { "cache-control": "no-store" } });
  }

  return {
    showsContent: false,
    // OAuth clients look for these two names in a failed token answer.
    errorBody: ({ code, message }) => ({ error: code, error_description: message }),
    endpoints: {
      "GET /.well-known/openid-configuration": () =>
        Response.json({
          issuer,
          authorization_endpoint: `${origin}/oauth/authorize`,
          token_endpoint: `${origin}/oauth/token`,
          jwks_uri: `${origin}/oauth/keys`,
          revocation_endpoint: `${origin}/oauth/revoke`,
          response_types_supported: ["code"],
          code_challenge_methods_supported: ["S256"],
          id_token_signing_alg_values_supported: ["RS256"],
          subject_types_supported: ["public"],
        }),
      "GET /oauth/authorize": authorize,
      "POST /oauth/token": token,
      "GET /oauth/keys": async () => Response.json({ keys: [await signer.publicKey()] }),
      "POST /oauth/revoke": async (request) => {
        const form = new URLSearchParams(await request.text());
        const signedIn = tokens.find("refresh", form.get("token") ?? "");
        if (signedIn) tokens.end(signedIn);
        // An unknown token gets 200 as well, as the revocation standard asks: what the client
        // wanted is already so.
        return new Response(null, { status: 200 });
      },
    },
  };
}

/** What is wrong with an authorize request of the app, in the protocol's words. */
function faultOf(query: URLSearchParams) {
  // The first fault found is the one reported. Falling off the end gives undefined, on which
  // authorize hands out a code.
  if (query.get("response_type") !== "code") return "unsupported_response_type";
  // Scopes are compared as whole words: "openid profile" passes, "openid2" doesn't.
  if (!query.get("scope")?.split(" ").includes("openid")) return "invalid_scope";
  // A SHA-256 hash has 32 bytes, which are 43 characters in base64url without padding.
  const hasChallenge = /^[\w-]{43}$/.test(query.get("code_challenge") ?? "");
  if (!hasChallenge || query.get("code_challenge_method") !== "S256") return "invalid_request";
  // The real provider opens its sign-up page for `screen=signup` and refuses this one.
  if (query.get("prompt") === "create") return "invalid_request";
}

function createSigner() {
  // Stands in the header of a token and in the published key, so that a client can find the key
  // that fits. A new signer has a new id and a new key.
  const kid = randomUUID();
  // Holds the promise and not the finished key, so calls that come while the key is being made
  // share it. Otherwise a token could be signed with one key while another is published.
  let pair: ReturnType<typeof makePair> | undefined;
  const makePair = () => promisify(generateKeyPair)("rsa", { modulusLength: 2048 });
  // Created on first use: most runs never see a sign-in, and generating the key is slow.
  const keys = () => (pair ??= makePair());
  const encode = (value: unknown) => Buffer.from(JSON.stringify(value)).toString("base64url");

  return {
    async sign(claims: Record<string, unknown>) {
      // The signature covers this exact text, header and claims joined by a dot, so it is built
      // once and sent unchanged.
      const text = `${encode({ alg: "RS256", typ: "JWT", kid })}.${encode(claims)}`;
      const { privateKey } = await keys();
      return `${text}.${sign("RSA-SHA256", Buffer.from(text), privateKey).toString("base64url")}`;
    },
    async publicKey() {
      const { publicKey } = await keys();
      return { ...publicKey.export({ format: "jwk" }), kid, alg: "RS256", use: "sig" };
    },
  };
}
