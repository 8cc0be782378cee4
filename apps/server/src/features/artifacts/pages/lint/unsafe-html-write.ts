// The one finding that refuses a publish: a page that keeps what members enter, and could run it as
// code for every later visitor.
import { DATA_GUIDE, externalAddress, loadedAddresses, quotedWords } from "./addresses.ts";
import { writesHtmlFromStrings } from "./html-writes.ts";
import { type PageInput, type PageTag, readPages } from "./read-page.ts";

/** Libraries that make HTML from text. The console's copies ignore their security options. */
const LOCKED_LIBRARIES = [
  {
    name: "Mermaid",
    word: /mermaid/i,
    allowed: ["/a/lib/v2/mermaid.js"],
    option: /\b(?:securityLevel|htmlLabels|dompurifyConfig)\b|\bsecure(?=\s*(?:["']\s*)?:)/,
  },
  {
    name: "KaTeX",
    word: /katex/i,
    allowed: ["/a/lib/v2/katex.js", "/a/lib/v2/katex.css"],
    option: /\btrust(?=\s*(?:["']\s*)?[:=])/,
  },
];

type LockedLibrary = (typeof LOCKED_LIBRARIES)[number];

const REFUSED = "Not published: the page keeps data (brivane.data) and";

/** Why the page must not be published, or undefined when it may be. */
export function unsafeHtmlWrite(input: PageInput): string | undefined {
  const { tags, scripts } = readPages(input);
  const script = scripts.join("\n");
  if (!/\bbrivane\.data\b/.test(script)) return undefined;
  if (writesHtmlFromStrings(scripts)) {
    return `${REFUSED} writes HTML from strings (innerHTML, outerHTML, insertAdjacentHTML, document.write or React's dangerouslySetInnerHTML), so what one member enters could run as code for everyone who opens the page. Put every value on the page with textContent or brivane.data.html (${DATA_GUIDE}), then publish again.`;
  }
  return LOCKED_LIBRARIES.map((library) => refusalFor(library, tags, script)).find(Boolean);
}

function refusalFor(library: LockedLibrary, tags: PageTag[], script: string): string | undefined {
  const { name, word, allowed } = library;
  const other = addressOfOtherCopy(library, tags, script);
  if (other) {
    return `${REFUSED} loads ${name} from ${other}, which is not the locked copy. Load ${allowed[0]} and nothing else for ${name} (${DATA_GUIDE}), then publish again.`;
  }
  const isUsed =
    word.test(script) ||
    tags.some(({ attributes }) => attributes.values().some((value) => word.test(value)));
  const option = isUsed && library.option.exec(script)?.[0];
  if (!option) return undefined;
  return `${REFUSED} passes ${name} a security option (${option}), which the locked copy ignores and a record could use. Take it out (${DATA_GUIDE}), then publish again.`;
}

function addressOfOtherCopy({ word, allowed }: LockedLibrary, tags: PageTag[], script: string) {
  const isLibraryAddress = (text: string) =>
    /\.[cm]?js(?:[?#]|$)/i.test(text) ||
    word.test(/\/.*/.exec(externalAddress(text)?.rest ?? "")?.[0] ?? "");
  const named = quotedWords(script).filter((text) => word.test(text) && isLibraryAddress(text));
  return [...loadedAddresses(tags), ...named].find(
    (address) => word.test(address) && !allowed.includes(address),
  );
}
