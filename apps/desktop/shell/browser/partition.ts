// The one stored partition of all tabs: the member and the agents share its cookies and sign-ins.
import type { Session } from "electron";

export const BROWSER_SESSION_PARTITION = "persist:ombrelay-browser";

/** Some sites refuse a user agent that they don't know. Pages made earlier keep the old one. */
export function presentPanelAsChrome(partition: Pick<Session, "getUserAgent" | "setUserAgent">) {
  const tokens = /\(KHTML, like Gecko\) .*?Chrome\/(\d+).*$/;
  const plain = "(KHTML, like Gecko) Chrome/$1.0.0.0 Safari/537.36";
  partition.setUserAgent(partition.getUserAgent().replace(tokens, plain));
}

const CLEARING_STEPS = ["clearStorageData", "clearCache", "clearAuthCache"] as const;

/** Runs every step, so that one failure leaves no sign-in to the next person; throws the first. */
export async function clearPartition(partition: Pick<Session, (typeof CLEARING_STEPS)[number]>) {
  const failures: unknown[] = [];
  for (const step of CLEARING_STEPS) {
    try {
      await partition[step]();
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length > 0) throw failures[0];
}
