/** OAuth sign-ins at MCP servers. Each waits on a loopback port of its own for the browser's return. */
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { messageOf } from "../http/failure.ts";
import type { RemoteMcpConfig } from "./connections.ts";
import { createOAuthProvider, type McpCredentials, type SignIn } from "./credentials.ts";

type Auth = typeof import("@modelcontextprotocol/sdk/client/auth.js").auth;

/** The library is loaded at the first sign-in, not at the engine's start. */
const auth: Auth = async (...args) =>
  (await import("@modelcontextprotocol/sdk/client/auth.js")).auth(...args);

const RETURN_PATH = "/signed-in";
const WAIT_MS = 10 * 60_000;
const REQUEST_MS = 15_000;

type Words = { title: string; text: string };
type Ending = {
  /** Connects the server with its new tokens. */
  connect(): Promise<unknown>;
  /** Lets plugins change the words of the closing page. */
  wordPage(error: string | undefined, words: Words): Promise<Words>;
};

const fetchFn: typeof fetch = (input, init) =>
  fetch(input, { ...init, signal: AbortSignal.timeout(REQUEST_MS) });

export function createMcpSignIns(credentials: McpCredentials) {
  /** For each server, the function that ends its open sign-in. */
  const open = new Map<string, () => void>();

  /** Returns the address for the browser. It replaces an open sign-in at the same server. */
  async function begin(name: string, config: RemoteMcpConfig, ending: Ending): Promise<string> {
    const listener = createServer();
    await once(listener.listen(0, "127.0.0.1"), "listening");
    const timer = setTimeout(end, WAIT_MS);
    function end() {
      clearTimeout(timer);
      listener.close();
      if (open.get(name) === end) open.delete(name);
    }
    open.get(name)?.();
    open.set(name, end);

    const redirectUrl = `http://127.0.0.1:${(listener.address() as AddressInfo).port}${RETURN_PATH}`;
    const signIn: SignIn = { serverUrl: config.url, redirectUrl };
    const state = randomBytes(32).toString("base64url");
    let authorizeUrl = "";
    const provider = createOAuthProvider(config, signIn, {
      state,
      onAuthorizeUrl(url) {
        authorizeUrl = url.href;
      },
      onTokens: () => credentials.save(name, signIn),
    });

    async function complete(query: URLSearchParams) {
      const authorizationCode = query.get("code");
      if (!authorizationCode) {
        throw new Error(
          query.get("error_description") ?? query.get("error") ?? "No code came back.",
        );
      }
      await auth(provider, { serverUrl: config.url, authorizationCode, fetchFn });
      await ending.connect();
    }

    listener.on("request", async (request, response) => {
      const url = URL.parse(request.url ?? "", redirectUrl);
      // Any web page can reach this port; only the server that was asked knows the state.
      if (url?.pathname !== RETURN_PATH || url.searchParams.get("state") !== state) {
        return void response.writeHead(404).end();
      }
      end();
      const error = await complete(url.searchParams).then(() => undefined, messageOf);
      const usual =
        error === undefined
          ? { title: "Signed in", text: "You can go back to opencode." }
          : { title: "The sign-in failed", text: error };
      const words = await ending.wordPage(error, usual).catch(() => usual);
      const headers = { "content-type": "text/html; charset=utf-8", connection: "close" };
      response.writeHead(error === undefined ? 200 : 400, headers).end(pageOf(words));
    });

    try {
      await auth(provider, { serverUrl: config.url, fetchFn });
      return authorizeUrl;
    } catch (error) {
      end();
      throw error;
    }
  }

  return {
    begin,
    dispose() {
      for (const end of open.values()) end();
    },
  };
}

const escaped = (text: string) => text.replace(/[&<]/g, (sign) => `&#${sign.charCodeAt(0)};`);

const pageOf = ({ title, text }: Words) => `<!doctype html>
<title>${escaped(title)}</title>
<body style="font-family: system-ui; text-align: center; margin-top: 30vh">
<h1>${escaped(title)}</h1>
<p>${escaped(text)}</p>`;
