// Where this run's telemetry may go, and how much of it the organisation allows.
import { TELEMETRY_ORIGINS } from "@ombrelay/foundation/build/build-settings";
import { trustSwitch } from "@ombrelay/foundation/build/trust-switches";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { isTelemetryLevel, type TelemetryLevel } from "@ombrelay/telemetry/levels";

export type TelemetryTarget = { tesselApiUrl: string; environment: "prod" | "staging" };

type Facts = {
  /** The addresses that the desktop is configured for. */
  tesselApiUrl?: string;
  vantorBaseUrl?: string;
  env: Environment;
  isPackaged: boolean;
};

/** Null when nothing is sent: only an installed build for one of the maker's own clouds reports. */
export function resolveTelemetryTarget(
  { tesselApiUrl, vantorBaseUrl, env, isPackaged }: Facts,
  switches = trustSwitch,
): TelemetryTarget | null {
  const switched = switches.telemetryUrl(env);
  if (switched && mayReceive(switched)) {
    const environment = switches.telemetryEnvironment(env) === "prod" ? "prod" : "staging";
    return { tesselApiUrl: switched, environment };
  }
  if (!isPackaged || switches.devMode(env) || env.OMBRELAY_USERDATA?.trim()) return null;
  const origin = URL.parse(tesselApiUrl || vantorBaseUrl || "")?.origin;
  const environment = environmentOf(origin);
  if (!origin || !environment) return null;
  return { tesselApiUrl: tesselApiUrl ? origin : `${origin}/api/vantor`, environment };
}

const environmentOf = (origin = "") =>
  (["prod", "staging"] as const).find((name) => TELEMETRY_ORIGINS[name].includes(origin));

const LOOPBACK_HOST = /^(?:localhost|\[::1\]|127(?:\.\d{1,3}){3})$/;

/** The member's token goes along, so the address must be on this computer or the maker's. */
function mayReceive(address: string): boolean {
  const url = URL.parse(address);
  if (!url || url.username || url.password) return false;
  const isHere = url.protocol === "http:" && LOOPBACK_HOST.test(url.hostname);
  return isHere || environmentOf(url.origin) !== undefined;
}

/** The reader returns null when the level can't be read, for whatever reason. */
export const createTelemetryCeilingReader =
  ({ getDesktopConfig }: { getDesktopConfig(): Promise<unknown> }) =>
  async (): Promise<TelemetryLevel | null> => {
    const { telemetryLevel } = fieldsOf(await Promise.try(getDesktopConfig).catch(() => null));
    return isTelemetryLevel(telemetryLevel) ? telemetryLevel : null;
  };
