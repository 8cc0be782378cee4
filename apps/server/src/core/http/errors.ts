// The server's errors: one error type, and one JSON shape for every error response.
import { createResponse } from "./answers.ts";
import type { HttpResponse } from "./messages.ts";

/** An error that a client sees: a code for programs, a sentence for people. */
export class ApiError extends Error {
  readonly status: number;
  readonly code: string;
  readonly details: unknown;

  constructor(
    status: number,
    code: string,
    message: string,
    details?: unknown,
    options?: ErrorOptions,
  ) {
    super(message, options);
    this.name = "ApiError";
    this.status = status;
    this.code = code;
    this.details = details;
  }
}

/** The error for a body with a missing or invalid field. */
export const invalidPayload = (message: string) => new ApiError(400, "invalid_payload", message);

export type ErrorEnvelope = { code: string; message: string; details?: unknown };

export function formatError({ code, message, details }: ApiError): ErrorEnvelope {
  return details === undefined ? { code, message } : { code, message, details };
}

export function jsonResponse(value: unknown, status = 200): HttpResponse {
  const headers = { "Content-Type": "application/json" };
  return createResponse({ status, headers, content: JSON.stringify(value) });
}

/** What the handler reports to the request's span. */
export type RequestCall = {
  /** The route template that matched, such as "/workspace/:id/opencode/*". */
  route?: string;
  /** A fixed word for why a response of status 500 or more failed. */
  errorType?: string;
  /** Keeps the request's reference out of an error's body; the header still carries it. */
  keepsBody?: boolean;
};
