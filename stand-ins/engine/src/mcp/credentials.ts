/** The sign-ins at MCP servers, kept in one private file. */
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import type { OAuthClientProvider } from "@modelcontextprotocol/sdk/client/auth.js";
import type {
  OAuthClientInformationMixed,
  OAuthTokens,
} from "@modelcontextprotocol/sdk/shared/auth.js";
import type { McpConfig, RemoteMcpConfig } from "./connections.ts";

export type SignIn = {
  /** The tokens go to no other address, even when the entry is changed. */
  serverUrl: string;
  redirectUrl: string;
  client?: OAuthClientInformationMixed;
  tokens?: OAuthTokens;
};

export type McpCredentials = ReturnType<typeof createMcpCredentials>;

/** The file is small and used synchronously, so that two changes can't cross. */
export function createMcpCredentials(file: string) {
  const read = () =>
    new Map<string, SignIn>(
      existsSync(file) ? Object.entries(JSON.parse(readFileSync(file, "utf8"))) : [],
    );

  function write(all: Map<string, SignIn>) {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(`${file}.tmp`, JSON.stringify(Object.fromEntries(all)), { mode: 0o600 });
    renameSync(`${file}.tmp`, file);
  }

  const save = (name: string, signIn: SignIn) => write(read().set(name, signIn));

  return {
    save,

    /** Returns whether there was a sign-in. */
    remove(name: string) {
      const all = read();
      const wasThere = all.delete(name);
      if (wasThere) write(all);
      return wasThere;
    },

    /** Sends and renews the server's tokens; undefined when there is no sign-in. */
    providerFor(name: string, config: McpConfig) {
      if (config.type !== "remote" || config.oauth === false) return undefined;
      const signIn = read().get(name);
      if (signIn?.serverUrl !== config.url) return undefined;
      // A renewal that ends after a sign-out must not bring the sign-in back.
      const onTokens = () => read().has(name) && save(name, signIn);
      return createOAuthProvider(config, signIn, { onTokens });
    },
  };
}

type Steps = { state?: string; onAuthorizeUrl?(url: URL): void; onTokens(): unknown };

/** Fills `signIn` in as the sign-in proceeds. */
export function createOAuthProvider(
  { oauth }: RemoteMcpConfig,
  signIn: SignIn,
  { state = "", onAuthorizeUrl = () => {}, onTokens }: Steps,
): OAuthClientProvider {
  const { clientId, clientSecret, scope } = oauth || {};
  let verifier = "";
  return {
    redirectUrl: signIn.redirectUrl,
    clientMetadata: {
      client_name: "opencode",
      redirect_uris: [signIn.redirectUrl],
      grant_types: ["authorization_code", "refresh_token"],
      response_types: ["code"],
      token_endpoint_auth_method: clientSecret ? "client_secret_post" : "none",
      scope,
    },
    state: () => state,
    clientInformation: () =>
      clientId ? { client_id: clientId, client_secret: clientSecret } : signIn.client,
    saveClientInformation(client) {
      signIn.client = client;
    },
    tokens: () => signIn.tokens,
    saveTokens(tokens) {
      signIn.tokens = tokens;
      onTokens();
    },
    // Called when the server refuses a renewal; the next connection then reports "needs_auth".
    invalidateCredentials() {
      signIn.tokens = undefined;
    },
    redirectToAuthorization: onAuthorizeUrl,
    saveCodeVerifier(made) {
      verifier = made;
    },
    codeVerifier: () => verifier,
  };
}
