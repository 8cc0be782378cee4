// The labels that telemetry uses for a proxied call and its failure. They come from fixed lists, so
// that no chat id, path or message can leak into them.

import { diskAdviceOn } from "@ombrelay/foundation/files/disk-full";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textOf } from "@ombrelay/foundation/values/texts";
import type { HttpResponse } from "../../core/http/messages.ts";

/** The pinned engine's routes. The first match wins. */
const ENGINE_ROUTES = [
  "/event",
  "/global/event",
  "/global/health",
  "/global/config",
  "/global/dispose",
  "/global/upgrade",
  "/project",
  "/project/current",
  "/project/git/init",
  "/project/:id",
  "/project/:id/directories",
  "/path",
  "/vcs",
  "/vcs/*",
  "/sync/*",
  "/instance/dispose",
  "/session",
  "/session/status",
  "/session/:id",
  "/session/:id/children",
  "/session/:id/todo",
  "/session/:id/init",
  "/session/:id/fork",
  "/session/:id/abort",
  "/session/:id/share",
  "/session/:id/diff",
  "/session/:id/summarize",
  "/session/:id/message",
  "/session/:id/message/:id",
  "/session/:id/message/:id/part/:id",
  "/session/:id/prompt_async",
  "/session/:id/command",
  "/session/:id/shell",
  "/session/:id/revert",
  "/session/:id/unrevert",
  "/session/:id/permissions/:id",
  "/permission",
  "/permission/:id/reply",
  "/question",
  "/question/:id/reply",
  "/question/:id/reject",
  "/command",
  "/config",
  "/config/providers",
  "/provider",
  "/provider/auth",
  "/provider/:id/oauth/*",
  "/auth/:id",
  "/find",
  "/find/file",
  "/find/symbol",
  "/file",
  "/file/content",
  "/file/status",
  "/mcp",
  "/mcp/:id/connect",
  "/mcp/:id/disconnect",
  "/mcp/:id/auth",
  "/mcp/:id/auth/*",
  "/lsp",
  "/formatter",
  "/agent",
  "/skill",
  "/log",
  "/pty",
  "/pty/:id",
  "/pty/:id/connect",
  "/pty/:id/connect-token",
  "/experimental/*",
  "/tui/*",
  "/api/*",
].map((template) => {
  const parts = template.slice(1).split("/");
  const isOpen = parts.at(-1) === "*";
  return { template, isOpen, parts: isOpen ? parts.slice(0, -1) : parts };
});

/** The template of a path, given as the segments by which the engine routes it. */
export function engineRouteOf(segments: readonly string[]): string {
  const route = ENGINE_ROUTES.find(
    ({ parts, isOpen }) =>
      (isOpen ? segments.length > parts.length : segments.length === parts.length) &&
      parts.every((part, place) => part === segments[place] || part.startsWith(":")),
  );
  return route?.template ?? "/other";
}

/** The name of the engine's error, when it is a plain identifier. */
export function engineErrorType(status: number, body: string): string {
  const name = textOf(fieldsOf(jsonIn(body)).name);
  return name && /^[A-Za-z][\w.-]{0,63}$/.test(name) ? name : `engine_${status}`;
}

const MAX_ERROR_BODY = 8192;

/** Returns why the engine failed, and the response to pass on. Only a short JSON body is read. */
export async function readEngineError(
  answer: HttpResponse,
): Promise<{ type: string; response: HttpResponse }> {
  const { status, headers } = answer;
  const isShort = Number(headers.get("content-length") ?? 0) <= MAX_ERROR_BODY;
  if (!isShort || !headers.get("content-type")?.includes("json") || !answer.body) {
    return { type: engineErrorType(status, ""), response: answer };
  }
  const body = await answer.text();
  const response = new Response(withAdvice(body), { status, headers });
  return { type: engineErrorType(status, body), response };
}

/** Of a full disk the engine tells only its database's wording. */
function withAdvice(body: string): string {
  const advice = diskAdviceOn(body);
  if (!advice) return body;
  const failure = fieldsOf(jsonIn(body));
  const data = fieldsOf(failure.data);
  if (typeof data.message !== "string") return body;
  const message = `${advice} (${data.message})`;
  return JSON.stringify({ ...failure, data: { ...data, message } });
}

const TIMEOUT = [
  "ETIMEDOUT",
  "UND_ERR_HEADERS_TIMEOUT",
  "UND_ERR_BODY_TIMEOUT",
  "UND_ERR_CONNECT_TIMEOUT",
  "TimeoutError",
];

const UNREACHABLE = [
  "ECONNREFUSED",
  "ECONNRESET",
  "EPIPE",
  "ENOTFOUND",
  "UND_ERR_SOCKET",
  "ConnectionRefused",
  "ConnectionClosed",
  "FailedToOpenSocket",
];

/** Why a call to the engine threw. */
export function engineFailureType(error: unknown, isClientAborted: boolean): string {
  const words = wordsOf(error);
  const saysOneOf = (known: string[]) => known.some((word) => words.includes(word));
  if (isClientAborted || saysOneOf(["AbortError"])) return "client_aborted";
  if (saysOneOf(TIMEOUT)) return "engine_timeout";
  return saysOneOf(UNREACHABLE) ? "engine_unreachable" : "engine_error";
}

/** The names and codes of an error and of up to three causes behind it. */
function wordsOf(error: unknown): (string | undefined)[] {
  const words: (string | undefined)[] = [];
  let current = error;
  for (let depth = 0; depth < 4 && current instanceof Error; depth++) {
    words.push(current.name, errorCodeOf(current));
    current = current.cause;
  }
  return words;
}
