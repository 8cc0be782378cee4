// How the server refuses: one error type, one JSON shape for every refusal.
import { createResponse } from "./answers.ts";
import type { HttpResponse } from "./messages.ts";

/** A refusal that a client sees: a code for programs, a sentence for people. */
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

/** The refusal of a body that lacks something or holds what it may not. */
export const invalidPayload = (message: string) => new ApiError(400, "invalid_payload", message);

export type ErrorEnvelope = { code: string; message: string; details?: unknown };

export function formatError({ code, message, details }: ApiError): ErrorEnvelope {
  return details === undefined ? { code, message } : { code, message, details };
}

export function jsonResponse(value: unknown, status = 200): HttpResponse {
  const headers = { "Content-Type": "application/json" };
  return createResponse({ status, headers, content: JSON.stringify(value) });
}

/** What the request span learns of a request while it is answered. */
export type RequestCall = {
  /** The route template that matched, such as "/workspace/:id/opencode/*". */
  route?: string;
  /** A fixed word for why an answer of status 500 or more failed. */
  errorType?: string;
  /** Keeps the request's reference out of an error's body; the header still carries it. */
  keepsBody?: boolean;
};
