// Finds a text's references to Google Fonts stylesheets.

const STYLESHEET_HOST = "fonts.googleapis.com";
export const FONT_HOSTS = /fonts\.(?:googleapis|gstatic)\.com/i;

/** An unclosed element matches to the end of the text, so that the next one needn't scan it again. */
export const LINK = /<link\b[^>]*>?/gi;

/** What follows the address belongs to the rule only when a ";" comes before other code or markup. */
export const IMPORT_RULE =
  /@import\s+(?:url\(\s*(?:(["'])([^()"']*)\1\s*|([^\s()"'][^()"']*))\)|"([^"]*)"|'([^']*)')(?:[^;<{}"'`@]*;)?/gi;

/** The families of a link element; undefined when it is no Google Fonts stylesheet. */
export const familiesOfLink = (tag: string) =>
  tag.endsWith(">") ? familiesOf(attribute(tag, "href") ?? "") : undefined;

/** The same for a match of `IMPORT_RULE`. */
export const familiesOfImport = ([, , quoted, bare, double, single]: (string | undefined)[]) =>
  familiesOf(quoted ?? bare ?? double ?? single ?? "");

/** A hint to connect early to the hosts, which the page will no longer ask. */
export const isConnectionHint = (tag: string) =>
  /\b(?:preconnect|dns-prefetch)\b/i.test(attribute(tag, "rel") ?? "") &&
  FONT_HOSTS.test(attribute(tag, "href") ?? "");

/** The family list of every reference in a text. */
export const googleStylesheets = (text: string): string[][] =>
  [
    ...Array.from(text.matchAll(LINK), ([tag]) => familiesOfLink(tag)),
    ...Array.from(text.matchAll(IMPORT_RULE), familiesOfImport),
  ].filter((families) => families !== undefined);

function familiesOf(address: string): string[] | undefined {
  const url = URL.parse(address.startsWith("//") ? `https:${address}` : address);
  if (url?.host !== STYLESHEET_HOST || !["/css", "/css2"].includes(url.pathname)) return undefined;
  return url.searchParams
    .getAll("family")
    .flatMap((value) => value.split("|"))
    .flatMap((part) => part.split(":", 1)[0]?.trim() || []);
}

function attribute(tag: string, name: string): string | undefined {
  const found = new RegExp(`\\b${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)'|([^\\s>]+))`, "i").exec(tag);
  return (found?.[1] ?? found?.[2] ?? found?.[3])?.replaceAll("&amp;", "&");
}
