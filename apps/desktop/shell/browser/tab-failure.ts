// Why a tab has no page: a reason for the window to word, and a sentence for the agent.
import type { TabFailureReason } from "@ombrelay/types/desktop/browser";

/** The web view's error number of a load that was stopped, or replaced by another navigation. */
export const LOAD_REPLACED = -3;
export const LOAD_BECAME_DOWNLOAD = -2;

export const TAB_CLOSED = "That browser tab is closed. Open the page again.";

export type TabFailure = {
  status: "failed" | "crashed" | "unresponsive";
  reason?: TabFailureReason;
  /** The web view's name of the error. */
  error?: string;
  /** The address that could not be loaded. */
  url?: string;
};

/** What a load rejects with. */
export type LoadError = Error & { errno?: number; code?: string };

const LOAD_FAILED_BECAUSE = new Map<TabFailureReason | undefined, string>([
  ["address_not_found", "no site was found at that address"],
  ["connection_refused", "the site refused the connection"],
  ["offline", "this computer is offline"],
  ["timed_out", "the site took too long to answer"],
  ["certificate", "the site's security certificate is not trusted"],
]);

/** Only the few failures that a member can act on have a reason of their own. */
export function loadFailureReason(errorCode: number): TabFailureReason {
  if (errorCode === -105) return "address_not_found";
  if (errorCode === -102) return "connection_refused";
  if (errorCode === -106) return "offline";
  if (errorCode === -7 || errorCode === -118) return "timed_out";
  return errorCode <= -200 && errorCode >= -299 ? "certificate" : "load_failed";
}

export function failureForAgent({ status, reason, error }: TabFailure): string {
  if (status === "crashed") return "The page in this tab crashed. Load it again with web_navigate.";
  if (status === "unresponsive") {
    return "The page in this tab is not responding. Ask the member to press Reload in the browser panel.";
  }
  const because = LOAD_FAILED_BECAUSE.get(reason);
  return `The page could not be loaded${because ? `: ${because}` : ""} (${error}).`;
}

/** A load's error as the agent is told it. */
export function loadFailure(cause: LoadError): Error {
  if (typeof cause.errno !== "number") return cause;
  const reason = loadFailureReason(cause.errno);
  return new Error(failureForAgent({ status: "failed", reason, error: cause.code }), { cause });
}
