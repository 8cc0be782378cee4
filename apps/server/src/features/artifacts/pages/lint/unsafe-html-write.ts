// The one finding that refuses a publish: a page that keeps what members enter, and could run it as
// code for every later visitor.
import { oneLine } from "../../reading/visible-text.ts";
import { parseScript } from "../parse-script.ts";
import { DATA_GUIDE, externalAddress, loadedAddresses } from "./addresses.ts";
import { unsafeHtmlWrites } from "./html-writes.ts";
import type { PageText } from "./read-page.ts";
import { syntaxNote } from "./syntax-note.ts";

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

/** Every way to the records names the SDK or its messages. An address such as brivane.example doesn't. */
const KEEPS_DATA = /\bbrivane(?!\.(?!data\b))/;

/** The name itself, or a text that may be used as one or as code. */
const NAMES_DATA = /^["']?brivane(?:Data)?["']?$|\bbrivane\??\.data\b/;

/** A comment, a selector or a sentence may hold the word, too. */
function keepsData(code: string): boolean {
  if (!KEEPS_DATA.test(code)) return false;
  let isNamed = false;
  const program = parseScript(code, {
    onToken({ start, end }) {
      isNamed ||= NAMES_DATA.test(code.slice(start, end));
    },
  });
  return isNamed || !program;
}

const WEAKENS_SANITISER = /\bDOMPurify(?:\.(?:setConfig|addHook)\b|\s*=(?!=))/;

const MOST_TOLD = 20;

/** Why the page must not be published, or undefined when it may be. */
export function unsafeHtmlWrite(page: PageText): string | undefined {
  const { programs } = page;
  if (!programs.some(keepsData)) return undefined;
  const trustsSanitiser = !programs.some((code) => WEAKENS_SANITISER.test(code));
  const writes = programs.flatMap((code) => unsafeHtmlWrites(code, trustsSanitiser));
  if (writes.length === 0) {
    return LOCKED_LIBRARIES.map((library) => refusalFor(library, page)).find(Boolean);
  }
  const told = writes.slice(0, MOST_TOLD).map((code) => JSON.stringify(oneLine(code, 80)));
  const refusal = `${REFUSED} writes HTML from strings (innerHTML, outerHTML, insertAdjacentHTML, document.write or React's dangerouslySetInnerHTML), so what one member enters could run as code for everyone who opens the page. Put every value on the page with textContent or brivane.data.html (${DATA_GUIDE}), then publish again. To change: ${told.join(", ")}.`;
  const error = syntaxNote(page);
  return error ? `${refusal} ${error}` : refusal;
}

function refusalFor(library: LockedLibrary, page: PageText): string | undefined {
  const { name, word, allowed } = library;
  const other = addressOfOtherCopy(library, page);
  if (other) {
    return `${REFUSED} loads ${name} from ${other}, which is not the locked copy. Load ${allowed[0]} and nothing else for ${name} (${DATA_GUIDE}), then publish again.`;
  }
  const isUsed =
    page.scripts.some((script) => word.test(script)) ||
    page.tags.some(({ attributes }) => attributes.values().some((value) => word.test(value)));
  const options = isUsed ? page.scripts.flatMap((script) => library.option.exec(script) ?? []) : [];
  const [option] = options;
  if (!option) return undefined;
  return `${REFUSED} passes ${name} a security option (${option}), which the locked copy ignores and a record could use. Take it out (${DATA_GUIDE}), then publish again.`;
}

function addressOfOtherCopy({ word, allowed }: LockedLibrary, { tags, named }: PageText) {
  const isLibraryAddress = (text: string) =>
    /\.[cm]?js(?:[?#]|$)/i.test(text) ||
    word.test(/\/.*/.exec(externalAddress(text)?.rest ?? "")?.[0] ?? "");
  const copies = named.filter((text) => word.test(text) && isLibraryAddress(text));
  return [...loadedAddresses(tags), ...copies].find(
    (address) => word.test(address) && !allowed.includes(address),
  );
}
