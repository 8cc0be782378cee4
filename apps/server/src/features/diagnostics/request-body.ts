// Reads a diagnostics request under a size and a deadline: it holds one of the few run slots.

import { firstOf } from "@ombrelay/foundation/async/first-of";
import { appVariable } from "@ombrelay/foundation/process/app-variables";
import { parseJsonBytes } from "../../core/http/bodies.ts";
import { ApiError } from "../../core/http/errors.ts";
import type { HttpRequest } from "../../core/http/messages.ts";

const AGENT_DIAGNOSTICS_MAX_REQUEST_BYTES = 256 * 1024;
const AGENT_DIAGNOSTICS_MAX_DRAINED_BYTES = 1024 * 1024;
const AGENT_DIAGNOSTICS_DEFAULT_BODY_DEADLINE_MS = 2000;

/**
 * An oversized body is read to its end, up to a limit, before it is refused: closing while the
 * client still sends resets the connection, which can cost it the response.
 */
export async function readAgentDiagnosticsJsonBody({
  headers,
  body,
}: Pick<HttpRequest, "headers" | "body">): Promise<unknown> {
  const declared = Number(headers.get("content-length"));
  if (declared > AGENT_DIAGNOSTICS_MAX_DRAINED_BYTES) throw tooLarge();
  if (!body) throw invalidJson();

  const deadline = AbortSignal.timeout(bodyDeadlineMs());
  const reader = body.getReader();
  const chunks: Uint8Array[] = [];
  let size = 0;
  let isOversized = declared > AGENT_DIAGNOSTICS_MAX_REQUEST_BYTES;
  try {
    while (size <= AGENT_DIAGNOSTICS_MAX_DRAINED_BYTES) {
      deadline.throwIfAborted();
      const chunk = (await firstOf(reader.read(), { signal: deadline }))?.value;
      if (!chunk) break;
      size += chunk.byteLength;
      isOversized ||= size > AGENT_DIAGNOSTICS_MAX_REQUEST_BYTES;
      if (!isOversized) chunks.push(chunk);
    }
  } catch {
    if (!isOversized) throw deadline.aborted ? timedOut() : invalidJson();
  } finally {
    // The pipeline cancels the rest of the body once the refusal has gone out.
    reader.releaseLock();
  }
  if (isOversized) throw tooLarge();
  return parseJsonBytes(Buffer.concat(chunks));
}

function bodyDeadlineMs(): number {
  const setting = Number(appVariable("OMBRELAY_AGENT_DIAGNOSTICS_BODY_TIMEOUT_MS"));
  const isUsable = Number.isFinite(setting) && setting >= 50;
  return isUsable
    ? Math.min(Math.round(setting), 10_000)
    : AGENT_DIAGNOSTICS_DEFAULT_BODY_DEADLINE_MS;
}

const invalidJson = () => new ApiError(400, "invalid_json", "Invalid JSON body");
const timedOut = () =>
  new ApiError(
    408,
    "agent_diagnostics_request_timeout",
    "Agent diagnostics request body timed out",
  );
const tooLarge = () =>
  new ApiError(
    413,
    "agent_diagnostics_request_too_large",
    "Agent diagnostics request body is too large",
  );
