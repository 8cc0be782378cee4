// The two checks around every request: its Host header, and which origins may read the response.

import { isIP } from "node:net";
import { hostname } from "node:os";
import { appVariable } from "@ombrelay/foundation/process/app-variables";
import type { ServerConfig } from "../config/server-config.ts";
import { jsonResponse } from "./errors.ts";
import type { HttpRequest, HttpResponse } from "./messages.ts";

/**
 * Returns the error response for a request whose Host isn't this computer. This stops DNS
 * rebinding, where a web page points its own name at loopback to read the server's responses.
 */
export function validateHostHeader({ headers }: HttpRequest): HttpResponse | undefined {
  const header = headers.get("host");
  if (!header) return refusal("Host header is required");
  return isAllowedHost(hostPartOf(header)) ? undefined : refusal("Host header is not allowed");
}

const refusal = (message: string) => jsonResponse({ code: "invalid_host", message }, 400);

function hostPartOf(header: string): string {
  const colon = header.lastIndexOf(":");
  if (colon < 0) return header;
  return /^\[(.*)\](?::\d+)?$/.exec(header)?.[1] ?? header.slice(0, colon);
}

function isAllowedHost(host: string): boolean {
  if (isIP(host)) return true;
  const name = host.toLowerCase();
  if (name === "localhost" || name.endsWith(".localhost")) return true;
  const own = hostname().toLowerCase();
  if (name === own || name === `${own}.local`) return true;
  const others = (appVariable("OMBRELAY_ALLOWED_HOSTS") ?? "").split(",");
  return name !== "" && others.some((other) => other.trim().toLowerCase() === name);
}

const CORS_HEADERS = Object.entries({
  "Access-Control-Allow-Headers":
    "Authorization, Content-Type, X-Ombrelay-Host-Token, X-Ombrelay-Client-Id, X-Brivane-Member, Traceparent, X-OpenCode-Directory, X-Opencode-Directory, x-opencode-directory",
  "Access-Control-Allow-Methods": "GET,POST,PUT,PATCH,DELETE,OPTIONS",
  // The window is another origin, and must be able to read an error's reference from this header.
  "Access-Control-Expose-Headers": "X-Request-Id",
  Vary: "Origin",
});

/** Adds the CORS headers when the request comes from an allowed origin. */
export function withCors(
  answer: HttpResponse,
  { headers }: HttpRequest,
  { corsOrigins }: Pick<ServerConfig, "corsOrigins">,
): HttpResponse {
  const origin = corsOrigins.includes("*") ? "*" : headers.get("origin");
  if (origin === null || !corsOrigins.includes(origin)) return answer;
  try {
    return openedTo(origin, answer);
  } catch {
    // The headers of a response that came straight from `fetch` can't be changed.
    return openedTo(origin, new Response(answer.body, answer));
  }
}

function openedTo(origin: string, answer: HttpResponse): HttpResponse {
  answer.headers.set("Access-Control-Allow-Origin", origin);
  for (const [name, value] of CORS_HEADERS) answer.headers.set(name, value);
  return answer;
}
