// The addresses that a page names, and where they lead.
import type { PageTag } from "./read-page.ts";

export const DATA_GUIDE = "the data guide, /a/lib/v2/data.md";

/** The trimmed values of the named attributes, without the empty ones. */
export const valuesOf = ({ attributes }: PageTag, ...names: string[]): string[] =>
  names.flatMap((name) => attributes.get(name)?.trim() || []);

export const addressesOf = (tag: PageTag): string[] =>
  tag.name === "base" ? [] : valuesOf(tag, "src", "href", "poster", "data");

/** A folder such as "../" is no file. */
export const isFileBeside = (address: string) =>
  !/^(?:[a-z][a-z0-9+.-]*:|[#?/]|[./]+$)/i.test(address);

/**
 * A file where code loads one, or gives a picture its address. A file's name alone may as well be a row
 * of a table, or the name of a download.
 */
const NAMED_FILE =
  /(?:\burl\(\s*["']?|(?:\b(?:import|from|audio)|(?:src|href|url|image|img|photo|picture|poster|icon|logo|avatar)s?["']?\s*[:=])[\s({[]*["'`])(\.\.?\/[^\s"'`()]*\.[a-z]\w{1,4}|[\p{L}\d_][^\s"'`<>(),;*]*\.(?:avif|gif|jpe?g|mp[34]|ogg|otf|png|svg|ttf|webm|webp|woff2?))(?=["'`)])/giu;

/** The files beside the page that a script or stylesheet names. */
export const filesNamedIn = (code: string): string[] =>
  Array.from(code.matchAll(NAMED_FILE), ([, file = ""]) => file).filter(isFileBeside);

/**
 * A picture, video or frame of another site: a background's url(), markup in a script, or a field such as
 * `image:`. Links, fonts and scripts are named in other ways.
 */
const SHOWN_ELSEWHERE =
  /(?:\b(?:background|bg-)[^;{}]{0,199}?url\(\s*["']?|<(?!script)\w[^<>]*\ssrc=[{"'`\\]+|(?:src|[iI]mage|img|photo|picture|avatar)\w{0,4}["']?:\s*["'`])((?:https?:)?\/\/[^\s"'`()<>]+)/g;

export const shownElsewhereIn = (code: string): string[] =>
  Array.from(code.matchAll(SHOWN_ELSEWHERE), ([, address = ""]) => address);

/** The console's library and SDK are meant to be loaded so. */
export const isFromRoot = (address: string) => /^\/(?!\/|a\/(?:lib|sdk)\/)/.test(address);

/** What the page's script and link tags load. */
export const loadedAddresses = (tags: readonly PageTag[]): string[] =>
  tags.flatMap((tag) => {
    if (tag.name === "script") return valuesOf(tag, "src");
    return tag.name === "link" ? valuesOf(tag, "href") : [];
  });

/** The host of an address on the web, and its path, query and fragment. */
export function externalAddress(address: string) {
  const [, host, rest = ""] = /^(?:https?:)?\/\/([^/?#]+)(.*)$/is.exec(address) ?? [];
  return host ? { host, rest } : undefined;
}
