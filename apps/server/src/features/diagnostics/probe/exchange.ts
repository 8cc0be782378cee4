// The MCP handshake and one tools/list, read strictly and under one budget of bytes.
import { BodyTooLargeError, readBodyWithin } from "@ombrelay/foundation/async/bounded-read";
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import {
  type McpFetch,
  namedEventsIn,
  sendMcpMessage,
} from "../../../agent/connectors/mcp-http.ts";
import { INITIALIZE, INITIALIZED, LIST_TOOLS } from "../../../agent/connectors/mcp-messages.ts";
import { OMBRELAY_CLOUD_DIRECT_TOOL_NAMES } from "../../rail/health/tools.ts";
import { codeOfStatus, ProbeFailure } from "./failures.ts";
import type { ProbeTarget } from "./guards.ts";

const RESPONSE_BUDGET_BYTES = 65_536;
/** The headers of the first response that go back with the later requests, and their longest value. */
const ECHOED_HEADERS = { "mcp-session-id": 1024, "mcp-protocol-version": 128 };

/**
 * The fixed id matters because `resultOf` refuses an answer that carries any other one. The spread
 * comes first, so the id and client info here win over those in `INITIALIZE`.
 */
const INITIALIZE_PROBE = {
  ...INITIALIZE,
  id: "ombrelay-agent-diagnostics-initialize",
  params: {
    ...INITIALIZE.params,
    clientInfo: { name: "ombrelay-server-agent-context-diagnostics", version: "1.0.0" },
  },
};

/** How far the exchange came. `httpStatus` is that of the response at hand. */
export type Progress = { httpStatus: number | null; toolsListPerformed: boolean };

type Exchange = ProbeTarget & { requestId: string; signal: AbortSignal; fetch?: McpFetch };

/** Resolves when the rail lists exactly its two tools. Updates `progress` on the way. */
export async function observeCatalog(exchange: Exchange, progress: Progress): Promise<void> {
  const { url, authorization, requestId, signal, fetch } = exchange;
  const headers: Record<string, string> = { authorization };
  // Shared by the three answers: a body of 40,000 bytes to the handshake leaves 25,536 for the
  // other two.
  let bytesLeft = RESPONSE_BUDGET_BYTES;

  async function send(message: object): Promise<Response> {
    // Cleared before each request, so that a send without an answer reports null and not the
    // status of the request before it.
    progress.httpStatus = null;
    signal.throwIfAborted();
    const sent = sendMcpMessage({ url, headers, signal, fetch }, message);
    // Ends the wait on an abort even when the given `fetch` ignores the signal and never settles.
    const response = await firstOf<Response, never>(sent, { signal });
    progress.httpStatus = response.status;
    // A notification has no result to return, so any 2xx will do. The two requests need exactly
    // 200: a 202 to tools/list becomes `http_error`.
    const isAccepted = message === INITIALIZED ? response.ok : response.status === 200;
    if (!isAccepted) throw new ProbeFailure(codeOfStatus(response.status));
    return response;
  }

  async function read(response: Response): Promise<string> {
    try {
      // Refuses on the declared length before reading. A missing header counts as 0 and a
      // malformed one as NaN, so neither is refused here and the limit on the read decides.
      if (Number(response.headers.get("content-length")) > bytesLeft) throw new BodyTooLargeError();
      const bytes = await readBodyWithin(response, { maxBytes: bytesLeft, signal });
      bytesLeft -= bytes.length;
      // With `fatal`, malformed UTF-8 throws and becomes `invalid_response` instead of turning
      // into replacement characters.
      return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
    } catch (error) {
      const isTooLarge = error instanceof BodyTooLargeError;
      // An abort during the read lands here too, but the caller checks the signal before it looks
      // at the code and reports `timeout`.
      throw new ProbeFailure(isTooLarge ? "response_too_large" : "invalid_response");
    }
  }

  async function readResult(response: Response, id: string) {
    const type = response.headers.get("content-type")?.split(";")[0]?.trim().toLowerCase();
    if (type === "application/json") return resultOf(jsonIn(await read(response)), id);
    if (type === "text/event-stream") return resultOf(onlyEventIn(await read(response)), id);
    throw new ProbeFailure("invalid_content_type");
  }

  const first = await send(INITIALIZE_PROBE);
  await readResult(first, INITIALIZE_PROBE.id);
  // `send` reads the same `headers` object, so a value stored here goes out with both later
  // requests.
  for (const [name, maxLength] of Object.entries(ECHOED_HEADERS)) {
    const value = first.headers.get(name);
    if (value === null) continue;
    // Visible ASCII only, without spaces. An empty value is refused as well.
    if (value.length > maxLength || !/^[!-~]+$/.test(value))
      throw new ProbeFailure("invalid_response");
    headers[name] = value;
  }
  // The text is ignored, but reading it charges its bytes to the budget.
  await read(await send(INITIALIZED));
  // Set before the request goes out, so it stays true when that request fails.
  progress.toolsListPerformed = true;
  assertCatalog(await readResult(await send({ ...LIST_TOOLS, id: requestId }), requestId));
}

function onlyEventIn(text: string): unknown {
  const [event, ...others] = namedEventsIn(text.replace(/\r\n?/g, "\n"));
  const isOneMessage = event && others.length === 0 && ["", "message"].includes(event.name);
  // Two events, or one of another name, give undefined, which `resultOf` refuses as
  // `invalid_response`.
  return isOneMessage ? jsonIn(event.data) : undefined;
}

function resultOf(payload: unknown, id: string): Record<string, unknown> {
  const message = fieldsOf(payload);
  if (message.jsonrpc !== "2.0" || message.id !== id) throw new ProbeFailure("invalid_response");
  // Presence counts, not value: `error: null` is still an error answer.
  if (Object.hasOwn(message, "error")) throw new ProbeFailure("jsonrpc_error");
  if (!isRecord(message.result)) throw new ProbeFailure("invalid_response");
  return message.result;
}

function assertCatalog({ tools, nextCursor = null }: Record<string, unknown>): void {
  // A missing or null cursor means a single page, but an empty string counts as a cursor.
  if (nextCursor !== null) throw new ProbeFailure("pagination_unsupported");
  const names = Array.isArray(tools) ? tools.map((tool) => fieldsOf(tool).name) : [];
  const required = OMBRELAY_CLOUD_DIRECT_TOOL_NAMES;
  // Equal length plus every required name rules out both extras and duplicates. The order of the
  // names is free.
  if (names.length !== required.length || !required.every((name) => names.includes(name))) {
    throw new ProbeFailure("invalid_catalog");
  }
}
