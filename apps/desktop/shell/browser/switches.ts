// The agent may use the browser only while both the member and the organisation have it on.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import { isAllowed } from "@ombrelay/types/organisation-switch";

/** As long as the local server keeps the organisation's telemetry ceiling. */
const POLICY_FRESH_MS = 30_000;

export const SWITCHED_OFF_BY_MEMBER =
  "The member switched the built-in browser off in Settings, so it cannot be used. Do not try again: tell the member, who can switch it on in Settings.";
export const SWITCHED_OFF_BY_ORGANISATION =
  "The member's organisation switched the built-in browser off, so it cannot be used, and the member cannot switch it on. Do not try again: tell the member that their organisation's administrator decides this.";

type Needs = {
  /** Asks the cloud. `followRequest` must be given each such request, whoever makes it. */
  getDesktopConfig(): Promise<unknown>;
  now?(): number;
};

export function createBrowserSwitches({ getDesktopConfig, now = steadyNow }: Needs) {
  let memberOn = true;
  let organisationOn = true;
  let askedAt = Number.NEGATIVE_INFINITY;
  let requestCount = 0;
  let newestKnown = 0;

  /** A late answer to an older request may still be about the former organisation. */
  async function followRequest(config: Promise<unknown>) {
    const request = ++requestCount;
    askedAt = now();
    try {
      const { allowBrowser } = fieldsOf(await config);
      if (request < newestKnown) return;
      newestKnown = request;
      organisationOn = isAllowed(allowBrowser);
    } catch {
      // The last known policy holds, and the next check asks again.
      if (request === requestCount) askedAt = Number.NEGATIVE_INFINITY;
    }
  }

  function askOrganisation() {
    askedAt = now();
    setImmediate(() => getDesktopConfig().catch(() => {}));
  }

  /** Never waits for the cloud: the last known policy is used while a new one is fetched. */
  function organisationSwitchedOff() {
    if (now() - askedAt >= POLICY_FRESH_MS) askOrganisation();
    return !organisationOn;
  }

  return {
    askOrganisation,
    followRequest,
    organisationSwitchedOff,
    setMemberOn(on: unknown) {
      memberOn = on === true;
      return memberOn;
    },
    /** The refusal for the agent. The organisation comes first, since the member can't overrule it. */
    async switchedOff(): Promise<string | null> {
      if (organisationSwitchedOff()) return SWITCHED_OFF_BY_ORGANISATION;
      return memberOn ? null : SWITCHED_OFF_BY_MEMBER;
    },
  };
}
