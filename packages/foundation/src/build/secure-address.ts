const LOOPBACK_HOSTS = new Set(["localhost", "127.0.0.1", "[::1]"]);

/**
 * An address the app may send the member's token to or take updates from, without trailing slashes:
 * https, or http on this computer. Empty for anything else.
 */
export function secureAddress(value: unknown): string {
  const address = typeof value === "string" ? value.trim().replace(/\/+$/, "") : "";
  const url = URL.parse(address);
  const secure =
    url?.protocol === "https:" || (url?.protocol === "http:" && LOOPBACK_HOSTS.has(url.hostname));
  return secure ? address : "";
}

/** For a build: an address may be left out, but one that is set and unusable throws. */
export function requireSecureAddress(name: string, value: unknown): string {
  const given = typeof value === "string" ? value.trim() : "";
  const address = secureAddress(given);
  if (given && !address) {
    throw new Error(
      `${name} must be an https:// URL (http:// is allowed only for localhost): received ${JSON.stringify(given)}`,
    );
  }
  return address;
}
