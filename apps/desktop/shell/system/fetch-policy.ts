// Which addresses the main process fetches for the page. Its network stack reaches files, local
// services and the member's network, none of which a page may reach through it.
import { BlockList, isIP } from "node:net";

const BLOCKED_NETWORKS = [
  "0.0.0.0/8", // this network
  "10.0.0.0/8", // private
  "100.64.0.0/10", // shared address space
  "127.0.0.0/8", // loopback
  "169.254.0.0/16", // link-local, where cloud metadata services listen
  "172.16.0.0/12", // private
  "192.0.0.0/24", // IETF protocol assignments
  "192.168.0.0/16", // private
  "198.18.0.0/15", // benchmarking
  "224.0.0.0/3", // multicast and reserved
  "::/96", // unspecified, loopback and IPv4-compatible
  "64:ff9b::/96", // NAT64, which can carry any IPv4 address
  "2002::/16", // 6to4, likewise
  "fc00::/7", // unique local
  "fe80::/10", // link-local
  "fec0::/10", // site-local
  "ff00::/8", // multicast
];

const LOCAL_NAME = /\.(?:localhost|local|internal|lan|home\.arpa)$/;
const LOOPBACK_HOST = /^(?:(?:.*\.)?localhost|::1|127(?:\.\d+){3})$/;

/**
 * Returns the parsed address, which is the one to fetch, or throws. A name is judged as written,
 * whatever it resolves to.
 */
export function assertFetchableUrl(text: string, { allowLoopback = false } = {}): URL {
  const url = URL.parse(text);
  if (url) {
    // The parser has already rewritten octal, hexadecimal and short forms of an IP address.
    const host = url.hostname.replace(/^\[|\]$/g, "").replace(/\.+$/, "");
    const isWeb = url.protocol === "https:" || url.protocol === "http:";
    if (allowLoopback && isWeb && LOOPBACK_HOST.test(host)) return url;
    if (url.protocol === "https:" && isPublicHost(host)) return url;
  }
  throw new Error("The main process fetches only public https addresses.");
}

function isPublicHost(host: string): boolean {
  if (!isIP(host)) return host.includes(".") && !LOCAL_NAME.test(host);
  const blocked = new BlockList();
  for (const network of BLOCKED_NETWORKS) {
    const [address, prefix] = network.split("/") as [string, string];
    blocked.addSubnet(address, Number(prefix), familyOf(address));
  }
  // A block list judges an IPv4-mapped IPv6 address by its IPv4 rules.
  return !blocked.check(host, familyOf(host));
}

const familyOf = (address: string) => (isIP(address) === 6 ? "ipv6" : "ipv4");
