import { messageOf } from "../http/failure.ts";
import type { MessageError } from "../store/types.ts";
import { ModelError } from "./model-error.ts";

/**
 * How a turn's failure is stored and reported. Readers rely on the names for a stop and an unknown
 * error.
 */
export function describeFailure(error: unknown, signal: AbortSignal): MessageError {
  if (signal.aborted) return { name: "MessageAbortedError", data: { message: "It was stopped." } };
  if (error instanceof ModelError) {
    const { name, message, status, canRetry } = error;
    return { name, data: { message, statusCode: status, isRetryable: canRetry } };
  }
  const name = error instanceof Error ? error.name : "Error";
  return { name: "UnknownError", data: { message: `${name}: ${messageOf(error)}` } };
}
