// The addresses of the console and of the capability rail. Both are sent the member's token.
import { DEFAULT_CONSOLE_URL } from "@ombrelay/foundation/build/build-settings";
import { BRIVANE_SERVICE_ORIGINS } from "@ombrelay/foundation/build/cloud-addresses";
import { secureAddress } from "@ombrelay/foundation/build/secure-address";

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
  const origins = usable.filter(Boolean).map((address) => new URL(address).origin);
  return [...new Set([...origins, ...BRIVANE_SERVICE_ORIGINS])];
}

/** The origin of an http or https address; null for anything else. */
export function consoleOriginOf(address: string): string | null {
  const url = URL.parse(address);
  return url && ["http:", "https:"].includes(url.protocol) ? url.origin : null;
}
