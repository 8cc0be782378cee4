/** A host as written in a URL: IPv6 in brackets, and IPv6's "every interface" as loopback. */
export function hostInAddress(host: string): string {
  if (!host.includes(":")) return host;
  return host === "::" ? "[::1]" : `[${host.replace(/%.*/, "")}]`;
}
