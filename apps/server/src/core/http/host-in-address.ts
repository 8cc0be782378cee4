/** A host as addresses have it: IPv6 in brackets, and "every interface" of it as this computer. */
export function hostInAddress(host: string): string {
  if (!host.includes(":")) return host;
  return host === "::" ? "[::1]" : `[${host.replace(/%.*/, "")}]`;
}
