// Passes the system's proxy to the engine, which calls outside hosts itself and reads only
// variables.
import { DEFAULT_VANTOR_BASE_URL } from "../build/build-settings.ts";
import { type Environment, environmentValue } from "./environment-values.ts";

/** The address whose proxy the engine gets: the cloud's, where its capability rail is. */
export const ENGINE_PROXY_PROBE_URL = `${new URL(DEFAULT_VANTOR_BASE_URL).origin}/`;

const MEMBER_PROXY_NAMES = ["HTTPS_PROXY", "https_proxy", "HTTP_PROXY", "http_proxy"];
const LOOPBACK = ["localhost", "127.0.0.1", "::1"];

export const hasMembersProxy = (env: Environment): boolean =>
  MEMBER_PROXY_NAMES.some((name) => environmentValue(env, name));

/**
 * The variables to add to the engine's environment. `proxyAnswer` is the web view's proxy
 * resolution for the probe address, such as "PROXY host:8080; DIRECT". A proxy that the member set
 * wins.
 */
export function engineProxyEnv(env: Environment, proxyAnswer = ""): Record<string, string> {
  const proxy = proxyAddress(proxyAnswer);
  const isChosen = hasMembersProxy(env);
  // An empty one counts too: many programs read only the first of the two that is set.
  const exceptions = ["NO_PROXY", "no_proxy"].filter((name) => env[name] !== undefined);
  return {
    ...(proxy && !isChosen && { HTTP_PROXY: proxy, HTTPS_PROXY: proxy }),
    // Whatever the proxy, the local server is reached without it.
    ...Object.fromEntries(
      (exceptions.length > 0 ? exceptions : ["NO_PROXY"]).map((name) => [
        name,
        withLoopback(env[name]),
      ]),
    ),
  };
}

/**
 * Whether an engine that was started with the one proxy resolution can't go on with the other. Proxies
 * that share the load may only have changed places.
 */
export function needsOtherProxy(before: string, now: string): boolean {
  const used = proxyAddress(before);
  if (!used) return proxyAddress(now) !== undefined;
  return !now.split(";").some((entry) => proxyAddress(entry) === used);
}

/** Uses only the first entry, which the system prefers. A variable can only name an HTTP proxy. */
function proxyAddress(answer: string): string | undefined {
  const [, kind, host] = /^\s*(PROXY|HTTPS)\s+([^\s;]+)\s*(?:;|$)/.exec(answer) ?? [];
  if (!host) return undefined;
  return `${kind === "HTTPS" ? "https" : "http"}://${host}`;
}

function withLoopback(exceptions = ""): string {
  const hosts = exceptions.split(",").map((host) => host.trim());
  return [...new Set([...hosts.filter(Boolean), ...LOOPBACK])].join(",");
}
