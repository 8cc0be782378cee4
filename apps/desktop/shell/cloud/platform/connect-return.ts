// Connects the member's own account to an MCP connection of the organisation. The cloud sends the
// browser back to a one-shot listener with a nonce, which only the member who started can redeem.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { Language } from "@ombrelay/types/languages";
import { randomText } from "../../sign-in/browser/authorization-url.ts";
import { listenOnLoopback, PAGE_HEADERS } from "../../sign-in/browser/loopback-server.ts";
import { pageLanguage } from "../../sign-in/browser/small-page.ts";
import { connectReturnPage } from "./connect-return-page.ts";
import { route, type VantorRequests } from "./vantor-requests.ts";

const MCP_CONNECT_WAIT_MS = 10 * 60_000;

const RETURN_PAGE_HEADERS = {
  ...PAGE_HEADERS,
  "referrer-policy": "no-referrer",
  "content-security-policy":
    "default-src 'none'; style-src 'unsafe-inline'; frame-ancestors 'none'",
};

/** Returns the cloud's response whatever its status; the page opens its `authorizeUrl`. */
export async function startMcpConnect(
  { request, requestOk, orgId }: VantorRequests,
  connectionId: unknown,
  { waitMs = MCP_CONNECT_WAIT_MS, language }: { waitMs?: number; language?: unknown } = {},
) {
  const org = await orgId();
  async function redeem(nonce: string) {
    const path = "/v1/mcp-connections/oauth/complete";
    await requestOk({ method: "POST", path, body: { nonce } }, org);
  }
  const listener = await listenForConnectReturn(redeem, waitMs, pageLanguage(language));
  let isSignInOpen = false;
  try {
    const path = route`/v1/mcp-connections/${connectionId}/connect/start?returnTo=${listener.url}`;
    const answer = await request({ path }, org);
    isSignInOpen = answer.status === 200 && fieldsOf(answer.json)["status"] === "needs_auth";
    return answer;
  } finally {
    if (!isSignInOpen) listener.close();
  }
}

async function listenForConnectReturn(
  redeem: (nonce: string) => Promise<unknown>,
  waitMs: number,
  language: Language,
) {
  const path = `/mcp-connect/${randomText(16)}`;
  let isUsed = false;
  const server = await listenOnLoopback(0, async (url, response, { method }) => {
    const nonce = method === "GET" && url?.pathname === path && url.searchParams.get("nonce");
    if (isUsed || !nonce) return void response.writeHead(404).end();
    isUsed = true;
    clearTimeout(waiting);
    response.once("close", close);
    const outcome = await redeem(nonce).then(
      () => "connected" as const,
      () => "failed" as const,
    );
    response.writeHead(200, RETURN_PAGE_HEADERS).end(connectReturnPage(outcome, language));
  });
  server.unref();
  const waiting = setTimeout(close, waitMs).unref();

  function close() {
    clearTimeout(waiting);
    server.close();
  }

  // The language lets the cloud's own pages on the way back read in it too.
  return { url: `http://127.0.0.1:${server.port}${path}?lang=${language}`, close };
}
