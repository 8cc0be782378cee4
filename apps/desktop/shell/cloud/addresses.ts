// Where the cloud calls go. Each of these addresses is sent the member's token.
import {
  DEFAULT_CONSOLE_URL,
  DEFAULT_TESSEL_API_URL,
  DEFAULT_VANTOR_BASE_URL,
} from "@ombrelay/foundation/build/build-settings";
import { secureAddress } from "@ombrelay/foundation/build/secure-address";

const originOf = (address: string) => new URL(address).origin;

/** The maker's own services. */
export const BRIVANE_SERVICE_ORIGINS: readonly string[] = [
  DEFAULT_VANTOR_BASE_URL,
  DEFAULT_TESSEL_API_URL,
].map(originOf);

/** Under the tessel-api switch there is no default: a test cloud must not open the real console. */
export function resolveConsoleUrl(addresses: { configured: string; tesselApiUrl: string }) {
  return addresses.configured || (addresses.tesselApiUrl ? "" : DEFAULT_CONSOLE_URL);
}

/** The only origins on which the local server lets the agent's capability rail lie. */
export function resolveTesselApiOrigins(addresses: {
  vantorBaseUrl: string;
  tesselApiUrl: string;
}) {
  const usable = [addresses.tesselApiUrl, addresses.vantorBaseUrl].map(secureAddress);
  return [...new Set([...usable.filter(Boolean).map(originOf), ...BRIVANE_SERVICE_ORIGINS])];
}

/** The origin of an http or https address; null for anything else. */
export function consoleOriginOf(address: string): string | null {
  const url = URL.parse(address);
  return url && ["http:", "https:"].includes(url.protocol) ? url.origin : null;
}
