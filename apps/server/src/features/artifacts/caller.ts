// Who asks for a publish or a withdraw, and whether they still want it.
import { artifactError } from "./failures.ts";

export type Caller = {
  /** Comes from the member key, never from the request's body. */
  byMember: boolean;
  /** Aborted when the caller has closed the connection. */
  signal: AbortSignal;
};

/**
 * The last check before the cloud is changed. The agent's call closes when the member presses Stop,
 * and the chat then shows it as failed. The member's own request is finished even without its window.
 */
export function requireStillWanted(
  { byMember, signal }: Caller,
  code: "publish_failed" | "withdraw_failed",
): void {
  if (byMember || !signal.aborted) return;
  throw artifactError(409, code, "The call was stopped, so nothing was changed.");
}
