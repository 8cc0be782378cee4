// Which of the library's fonts stands for a family, and the renaming of families in CSS.
import { BUNDLE_FONTS, type BundleFont } from "@ombrelay/page-library/fonts";

const REPLACEMENTS = {
  "sans-serif": "Inter",
  serif: "Source Serif 4",
  monospace: "JetBrains Mono",
} satisfies Record<string, BundleFont>;

type Category = keyof typeof REPLACEMENTS;

const namesIn = (list: string) => list.toLowerCase().split(/,\s+/);

const POPULAR: Record<Category, string[]> = {
  "sans-serif": namesIn(`Nunito, Nunito Sans, Raleway, Work Sans, Rubik, Noto Sans, Karla, Manrope,
    Outfit, Plus Jakarta Sans, Barlow, Mulish, Fira Sans, Quicksand, Oswald, Figtree, Sora, Urbanist,
    Heebo, Cabin, Josefin Sans, Lexend, Inter Tight, PT Sans, Ubuntu, Titillium Web, Be Vietnam Pro,
    Public Sans, Libre Franklin, Albert Sans, Epilogue, Source Sans 3, Source Sans Pro`),
  serif: namesIn(`Lora, PT Serif, Noto Serif, Libre Baskerville, Crimson Text, Crimson Pro,
    EB Garamond, Cormorant, Cormorant Garamond, DM Serif Display, DM Serif Text, Bitter, Roboto Serif,
    Fraunces, Source Serif Pro, Libre Caslon Text, Abril Fatface, Zilla Slab, Arvo, Vollkorn, Cardo`),
  monospace: namesIn(`Roboto Mono, Source Code Pro, Fira Code, Fira Mono, Space Mono, Inconsolata,
    DM Mono, Ubuntu Mono, Courier Prime, Anonymous Pro, Red Hat Mono, Geist Mono, Noto Sans Mono,
    Overpass Mono`),
};

const ICON_FONT = /^material (?:icons|symbols)/;

/** A script may escape the quotes, and its string may end right after the name. */
const FAMILY = String.raw`\s*(?:\\?["'][^"'\\]*\\?["']|[^,;}!"'\`\\]*)`;
/** In the shorthand the families come after the size, and the line height if there is one. */
const SHORTHAND = String.raw`font\s*:[^;{}"'\`]{0,200}(?:\d(?:[a-z]{1,4}|%)|\))(?:\s*\/\s*[\w.%]+)?(?:\s+|(?=\\?["']))`;
/** Any variable may hold a list of families. */
const DECLARATION = new RegExp(
  String.raw`((?<![\w-])(?:(?:font-family|--[\w-]+)\s*:|${SHORTHAND}))(${FAMILY}(?:,${FAMILY})*)`,
  "gi",
);
/** As in a React style, or a change of an element's style. */
const SCRIPT_PROPERTY = /(\bfontFamily["']?\s*[:=]\s*(["'`]))((?:(?!\2)[^\n])*)/g;

/** From a family's name in lower case to its replacement. */
export type Renames = Map<string, BundleFont>;

/** Chooses the fonts of one page, whose files all get the same replacement for a family. */
export function createFontChoice(texts: readonly string[]) {
  const renames: Renames = new Map();

  function fontFor(name: string): BundleFont {
    const known = BUNDLE_FONTS.find((font) => font.toLowerCase() === name) ?? renames.get(name);
    if (known) return known;
    const replacement = REPLACEMENTS[categoryOf(name, texts)];
    renames.set(name, replacement);
    return replacement;
  }

  /** Each font once. No typeface can stand for an icon font. */
  function fontsFor(families: readonly string[]): BundleFont[] {
    const names = families.map((family) => family.toLowerCase());
    return [...new Set(names.filter((name) => !ICON_FONT.test(name)).map(fontFor))];
  }

  return { fontsFor, renames };
}

function categoryOf(name: string, texts: readonly string[]): Category {
  const popular = (Object.keys(POPULAR) as Category[]).find((one) => POPULAR[one].includes(name));
  if (popular) return popular;
  if (/\b(?:mono|code)\b/.test(name)) return "monospace";
  if (/\bserif\b/.test(name) && !/\bsans\b/.test(name)) return "serif";
  return pageFallback(name, texts) ?? "sans-serif";
}

/** The generic family that the page's own CSS lists with this one. */
function pageFallback(name: string, texts: readonly string[]): Category | undefined {
  for (const text of texts) {
    for (const [, , value = ""] of text.matchAll(DECLARATION)) {
      const names = value.split(",").map(nameOfEntry);
      if (!names.includes(name)) continue;
      const generic = names
        .map((entry) => entry.replace(/^ui-/, ""))
        .find((entry) => Object.hasOwn(REPLACEMENTS, entry));
      if (generic) return generic as Category;
    }
  }
  return undefined;
}

/** Renames the families of every declaration. */
export const renameFamilies = (css: string, renames: Renames, quote: string): string =>
  css.replace(
    DECLARATION,
    (_, property: string, list: string) => property + renamedList(list, renames, quote),
  );

/** The same for a script, with the properties that it sets itself. */
export const renameInScript = (script: string, renames: Renames, quote: string): string =>
  renameFamilies(script, renames, quote).replace(
    SCRIPT_PROPERTY,
    (_, start: string, _quote, list: string) => start + renamedList(list, renames, quote),
  );

const renamedList = (list: string, renames: Renames, quote: string) =>
  list
    .split(",")
    .map((entry) => {
      const font = renames.get(nameOfEntry(entry));
      return font ? `${/^\s*/.exec(entry)?.[0]}${quote}${font}${quote}` : entry;
    })
    .join(",");

const nameOfEntry = (entry: string) =>
  entry
    .trim()
    .replace(/^\\?(["'])(.*?)\\?\1$/s, "$2")
    .toLowerCase();
