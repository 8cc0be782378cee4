/**
 * Misbehaviour on request, for tests and drills. The variable `STAND_IN_FAULTS`, the option `faults`
 * of `startCloud` and a POST to "/" all take the same comma list of `name` or `name=value`:
 *
 *     slow=MS        waits before each answer and before each piece of it (300)
 *     hang           never answers
 *     drop           closes the connection without an answer
 *     cut=N          closes the connection after N pieces of an answer (3)
 *     status=CODE    answers with this status (503)
 *     not-json       answers with a web page, as a proxy on the way does
 *     redirect       sends the caller to another address
 *     token          refuses every access token
 *     sign-in-ended  refuses to renew a sign-in, as once it has lapsed
 *     quota          refuses model calls: the member's daily cap is reached
 *     no-quota       refuses model calls: the organisation has no quota
 *     rate-limit=S   refuses model calls: too many, again in S seconds (1)
 *     rail-WHY       the rail refuses: expired, token, revoked, membership, scope, forbidden, missing
 *     upload-busy    the mail upload server is busy
 *     endless        sends an answer without end
 *     publish-limit=S  refuses publishing, withdrawing and importing: again in S seconds (1)
 *
 * These are an organisation's settings, and hold until the faults are changed:
 *
 *     no-artifacts     the cloud has no artifact routes
 *     publish-ask      the agent publishes only when the member approves
 *     publish-deny     nobody may publish
 *     max-files=N      files in one version of an artifact (3)
 *     max-bytes=N      bytes in one version (1000)
 *     artifact-room=N  bytes in all of the organisation's artifacts (1000)
 *     no-versions      an artifact can't be published again
 *     sessions-ended   the console takes every session for ended
 *     data-off         pages keep no records
 *     browser-off      the built-in browser is switched off
 *     telemetry-errors, telemetry-off  the telemetry level, in place of "performance"
 *
 *     only=PATH      the faults hold for paths that begin so; "|" separates several
 *     times=N        the faults hold for the next N calls they meet; telemetry and usage calls,
 *                    which come at any time, are among them only with `only`
 *
 * `curl -d 'cut=5,times=1' ADDRESS` cuts the next answer; `curl -d '' ADDRESS` ends all faults.
 */
import { Refusal } from "./service.ts";
import { RAIL_PATH } from "./services/rail/rail.ts";

type Call = { method: string; path: string; hasToken: boolean };

const everyCall = () => true;
const callsWithToken = ({ hasToken }: Call) => hasToken;
const modelCalls = ({ path }: Call) => path.startsWith("/v1/chat/");
const renewals = ({ path }: Call) => path === "/oauth/token";
const railCalls = ({ path }: Call) => path.startsWith(RAIL_PATH);
const artifactWrites = ({ method, path }: Call) =>
  method !== "GET" && path.includes("/v1/artifacts");
/** For a setting, which its service reads by itself. */
const noCall = () => false;
const reportingCalls = ({ path }: Call) => /\/v1\/(telemetry|usage)/.test(path);
const uploads = ({ path }: Call) => path === "/attachment";

/** Clients sort the rail's refusals by their words, so each has only its own. */
const REFUSALS = {
  "rail-expired": [401, "invalid_token", "The token has expired."],
  "rail-token": [401, "invalid_token", "The token is unknown."],
  "rail-revoked": [400, "invalid_grant", "The sign-in was revoked."],
  "rail-membership": [400, "membership", "A membership is required."],
  "rail-scope": [400, "insufficient_scope", "The token may not do this."],
  "rail-forbidden": [403, "forbidden", "The organisation's policy refuses this."],
  "rail-missing": [404, "missing", "The rail was not found."],
  "sign-in-ended": [400, "invalid_grant", "The sign-in has lapsed."],
  "upload-busy": [503, "busy", "Other files are being taken."],
} as const;

/** Each fault with its default value and the calls it applies to. */
const FAULTS = {
  slow: { usual: 300, meets: everyCall },
  hang: { usual: 1, meets: everyCall },
  drop: { usual: 1, meets: everyCall },
  cut: { usual: 3, meets: everyCall },
  status: { usual: 503, meets: everyCall },
  "not-json": { usual: 1, meets: everyCall },
  redirect: { usual: 1, meets: everyCall },
  token: { usual: 1, meets: callsWithToken },
  "sign-in-ended": { usual: 1, meets: renewals },
  quota: { usual: 1, meets: modelCalls },
  "no-quota": { usual: 1, meets: modelCalls },
  "rate-limit": { usual: 1, meets: modelCalls },
  "rail-expired": { usual: 1, meets: railCalls },
  "rail-token": { usual: 1, meets: railCalls },
  "rail-revoked": { usual: 1, meets: railCalls },
  "rail-membership": { usual: 1, meets: railCalls },
  "rail-scope": { usual: 1, meets: railCalls },
  "rail-forbidden": { usual: 1, meets: railCalls },
  "rail-missing": { usual: 1, meets: railCalls },
  "upload-busy": { usual: 1, meets: uploads },
  "publish-limit": { usual: 1, meets: artifactWrites },
  "no-artifacts": { usual: 1, meets: noCall },
  "publish-ask": { usual: 1, meets: noCall },
  "publish-deny": { usual: 1, meets: noCall },
  "max-files": { usual: 3, meets: noCall },
  "max-bytes": { usual: 1000, meets: noCall },
  "artifact-room": { usual: 1000, meets: noCall },
  "no-versions": { usual: 1, meets: noCall },
  "sessions-ended": { usual: 1, meets: noCall },
  "data-off": { usual: 1, meets: noCall },
  "browser-off": { usual: 1, meets: noCall },
  "telemetry-errors": { usual: 1, meets: noCall },
  "telemetry-off": { usual: 1, meets: noCall },
  endless: { usual: 1, meets: everyCall },
};
type FaultName = keyof typeof FAULTS;
export type Fault = Partial<Record<FaultName, number>>;

const isFaultName = (name: string): name is FaultName => Object.hasOwn(FAULTS, name);

/**
 * Separates this cloud's faults from those meant for the other stand-in, which reads the same
 * variable.
 */
export function sortFaults(text: string) {
  const items = text
    .split(",")
    .map((item) => item.trim())
    .filter(Boolean);
  const isKnown = (item: string) => {
    const name = item.split("=", 1)[0] ?? "";
    return isFaultName(name) || name === "only" || name === "times";
  };
  return { known: items.filter(isKnown), unknown: items.filter((item) => !isKnown(item)) };
}

function readFaults(text: string) {
  const { known, unknown } = sortFaults(text);
  if (unknown.length > 0) {
    const names = [...Object.keys(FAULTS), "only", "times"].join(", ");
    const message = `The cloud has no fault "${unknown.join(", ")}". It has: ${names}.`;
    throw new Refusal(400, "unknown_fault", message);
  }
  const read = {
    fault: {} as Fault,
    only: "",
    times: Number.POSITIVE_INFINITY,
    callsMet: 0,
    text: known.join(),
  };
  for (const item of known) {
    const [name = "", value = ""] = item.split("=", 2);
    if (name === "only") {
      read.only = value;
      continue;
    }
    const number = value === "" && isFaultName(name) ? FAULTS[name].usual : Number(value || "x");
    if (!Number.isInteger(number) || number < 0 || (name === "status" && !isErrorStatus(number))) {
      throw new Refusal(400, "invalid_fault", `"${item}" needs a number that fits.`);
    }
    if (isFaultName(name)) read.fault[name] = number;
    else read.times = number;
  }
  return read;
}

const isErrorStatus = (status: number) => status >= 400 && status <= 599;

export type Faults = ReturnType<typeof createFaults>;

export function createFaults(text = "") {
  let asked = readFaults(text);
  return {
    change(text: string) {
      asked = readFaults(text);
    },
    /** The current faults; empty when there are none. */
    text: () => (asked.times > 0 ? asked.text : ""),
    /** Every fault that was asked for, whatever `only` and `times` say. */
    settings: (): Fault => asked.fault,
    /** How many calls the current faults have applied to. */
    callsMet: () => asked.callsMet,
    /** The faults that apply to this call. */
    meet(call: Call): Fault {
      const isMeant = asked.only.split("|").some((start) => call.path.startsWith(start));
      if (asked.times <= 0 || !isMeant) return {};
      if (reportingCalls(call) && !asked.only && Number.isFinite(asked.times)) return {};
      const met = Object.entries(asked.fault).filter(([name]) =>
        FAULTS[name as FaultName].meets(call),
      );
      if (met.length > 0) {
        asked.times -= 1;
        asked.callsMet += 1;
      }
      return Object.fromEntries(met);
    },
  };
}

/** The refusal that a fault asks for, if it asks for one. */
export function refusalOf(fault: Fault): Refusal | undefined {
  for (const [name, [status, code, message]] of Object.entries(REFUSALS)) {
    if (name in fault) return new Refusal(status, code, message);
  }
  if (fault.token) return new Refusal(401, "invalid_token", "The access token is refused.");
  if (fault.quota) {
    const details = { resets_at: new Date(new Date().setUTCHours(24, 0, 0, 0)).toISOString() };
    const message = "You have reached today's limit. It starts anew at midnight UTC.";
    return new Refusal(429, "daily_cap_reached", message, { details });
  }
  if (fault["no-quota"]) {
    const message = "Your organisation has no quota for this model. Ask an administrator.";
    return new Refusal(429, "quota_not_configured", message);
  }
  const seconds = fault["rate-limit"] ?? fault["publish-limit"];
  if (seconds !== undefined) {
    const headers = { "retry-after": String(seconds) };
    const message = `Too many calls. Try again in ${seconds} seconds.`;
    return new Refusal(429, "rate_limited", message, { headers });
  }
  if (fault.status)
    return new Refusal(fault.status, "stand_in_fault", "A fault that was asked for.");
}
