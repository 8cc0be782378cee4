// How a run ends, and the words for each way in which it can fail.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textOf } from "@ombrelay/foundation/values/texts";
import type { FailureCode, Needed } from "@ombrelay/types/scheduled-tasks";
import { ApiError } from "../../core/http/errors.ts";

export type Failure = { status: "failed"; failureCode: FailureCode; failure: string };

export type RunOutcome =
  { status: "completed" | "stopped" } | { status: "needs_permission"; needed: Needed } | Failure;

export const failed = (failureCode: FailureCode, failure: string): Failure => ({
  status: "failed",
  failureCode,
  failure,
});

export const APP_CLOSED_MESSAGE = "Brivane Plenvo closed during this run";
export const SIGN_IN_MESSAGE = "Sign in to Brivane Plenvo to run this task";

export const STOPPED: RunOutcome = { status: "stopped" };
export const APP_CLOSED = failed("app_closed", APP_CLOSED_MESSAGE);
export const SIGN_IN_LAPSED = failed(
  "signed_out",
  "Your sign-in to Brivane Plenvo expired during this run. Sign in and run it again.",
);
export const TOOK_TOO_LONG = failed("timed_out", "The run took too long");
export const SLEPT = failed("timed_out", "The computer slept during this run");
export const FOLDER_REMOVED = failed(
  "folder_removed",
  "This folder was removed from Brivane Plenvo",
);
export const ENGINE_NOT_READY = failed("engine_unavailable", "The engine was not ready in time");
export const ENGINE_STOPPED = failed("model_error", "The engine stopped before the chat ended.");

/** The words of an error of the engine, or of a thrown one. */
export function failureMessage(error: unknown): string {
  const { data, message, name } = fieldsOf(error);
  const words = textOf(fieldsOf(data)["message"]) ?? textOf(message) ?? textOf(name);
  return words ?? "The chat stopped with an error.";
}

/** The engine tries a call that the model refuses again and again, and says why in the chat's status. */
export function tookTooLong(chatStatus: unknown): RunOutcome {
  const { type, message } = fieldsOf(chatStatus);
  if (type !== "retry" || typeof message !== "string") return TOOK_TOO_LONG;
  return failed("timed_out", `${TOOK_TOO_LONG.failure}, since the model didn't answer: ${message}`);
}

export const failureCodeOf = (error: unknown): FailureCode =>
  error instanceof ApiError && error.code.startsWith("opencode_")
    ? "engine_unavailable"
    : "model_error";
