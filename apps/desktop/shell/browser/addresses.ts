// How the browser reads the addresses that the agent passes and the member types.
import { BROWSER_SEARCH_URL } from "@ombrelay/foundation/build/build-settings";
import { nonBlank } from "@ombrelay/foundation/values/texts";
import { BROWSER_DEFAULT_URL } from "@ombrelay/types/desktop/browser";

export const isWebAddress = (url: string) => /^https?:\/\//i.test(url);
export const isMailAddress = (url: string) => /^mailto:/i.test(url);

/** What a page has made itself, such as an invoice, and opens in a tab. */
const isPagesOwnFile = (url: string) => /^blob:https?:\/\//i.test(url);

export const isBrowsable = (url: string) =>
  url === BROWSER_DEFAULT_URL || isWebAddress(url) || isPagesOwnFile(url);

const authorityOf = (address: string) => address.split(/[/?#]/, 1)[0]!;

/** Never the address of a file on this computer or of a script, so no tab loads one. */
export function normalizeBrowserUrl(address: unknown): string {
  const text = nonBlank(address) ?? BROWSER_DEFAULT_URL;
  if (isBrowsable(text)) return text;
  return `${schemeForAddress(text)}${text}`;
}

/** Hosts on this computer or the local network rarely have certificates. */
function schemeForAddress(address: string) {
  const host = authorityOf(address).split("@").at(-1)!.replace(/:\d*$/, "").toLowerCase();
  const isLocal =
    !host.includes(".") ||
    /\.(localhost|local|lan)$/.test(host) ||
    /^(\d{1,3}\.){3}\d{1,3}$/.test(host);
  return isLocal ? "http://" : "https://";
}

/** What the member typed: an address, or else words for the search page. */
export function addressBarUrl(typed: unknown): string {
  const text = String(typed ?? "").trim();
  const looksLikeAddress = !/\s/.test(text) && /\.|:\d+$|^localhost$/i.test(authorityOf(text));
  if (!text || isWebAddress(text) || /^about:/i.test(text) || looksLikeAddress) {
    return normalizeBrowserUrl(text);
  }
  const search = new URL(BROWSER_SEARCH_URL);
  search.searchParams.set("q", text);
  return search.href;
}

/** The name and password in an address such as "https://ann:tea@site.example", with their "@". */
export const signInOf = (url: string) => /^https?:\/\/([^/?#]*@)/i.exec(url)?.[1] ?? "";

export const withoutSignIn = (url: string) => url.replace(signInOf(url), "");

export function sameOrigin(one: string, other: string): boolean {
  const origin = URL.parse(one)?.origin;
  return origin !== undefined && origin === URL.parse(other)?.origin;
}

/** Whether both ask a site for the same thing. The web view escapes other characters than `URL`. */
export function sameAddress(one: string, other: string): boolean {
  const asked = askedOfSite(one);
  return asked !== undefined && asked === askedOfSite(other);
}

function askedOfSite(address: string): string | undefined {
  const url = URL.parse(address);
  if (!url) return undefined;
  return `${url.origin}${url.pathname}${url.search}`.replace(/(%[\da-f]{2})+/gi, (escapes) => {
    try {
      return decodeURIComponent(escapes);
    } catch {
      return escapes;
    }
  });
}
