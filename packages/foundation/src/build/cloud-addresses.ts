// Where the desktop's cloud calls go. Each of these addresses is sent the member's token.
import { DEFAULT_TESSEL_API_URL, DEFAULT_VANTOR_BASE_URL } from "./build-settings.ts";
import { secureAddress } from "./secure-address.ts";

/** The maker's own services: the console, then tessel-api. */
export const BRIVANE_SERVICE_ORIGINS: readonly string[] = [
  new URL(DEFAULT_VANTOR_BASE_URL).origin,
  new URL(DEFAULT_TESSEL_API_URL).origin,
];

/** The cloud base of a new installation: the one baked into the build, if it can be used. */
export const resolveVantorBaseUrl = ({ baked }: { baked: unknown }): string =>
  secureAddress(baked) || DEFAULT_VANTOR_BASE_URL;
