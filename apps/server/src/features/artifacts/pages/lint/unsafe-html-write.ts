// The one finding that refuses a publish: a page that keeps what members enter, and could run it as
// code for every later visitor.

import type { AnyNode } from "acorn";
import { oneLine } from "../../reading/visible-text.ts";
import { parseScript } from "../parse-script.ts";
import { DATA_GUIDE, externalAddress, loadedAddresses } from "./addresses.ts";
import { readNames } from "./flow/names.ts";
import { findUnsafeHtml, type UnsafeValue } from "./html-writes.ts";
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

/** The runtime of a moved page makes the texts that it reads harmless. */
const MOVED_RUNTIME = "/a/sdk/claude-v1.js";

/** Every way to the records holds one of these, as a name or as a whole text. */
const DATA_NAME = /^brivane(?:Data)?$/;

/** Some word of every way to put HTML on a page. */
const WRITES_HTML = /html|write|srcdoc|parseFromString|createContextualFragment|setAttribute|\$\(/i;

/** Why the page must not be published, or undefined when it may be. */
export function unsafeHtmlWrite(page: PageText): string | undefined {
  const programs = page.programs.flat();
  const isMoved = loadedAddresses(page.tags).includes(MOVED_RUNTIME);
  if (!isMoved && !programs.some((code) => code.includes("brivane"))) return undefined;
  const read = page.programs.map((own) =>
    own.map((code) => ({ code, program: parseScript(code) })),
  );
  const names = readNames(read.map((own) => own.flatMap(({ program }) => program ?? [])));
  const unread = read.flat().flatMap(({ code, program }) => (program ? [] : code));
  const readsData = names.nodes.some(namesData) || unread.some((code) => code.includes("brivane"));
  if (!isMoved && !readsData) return undefined;
  // A script that can't be read is judged by its words.
  const found = programs.some((code) => WRITES_HTML.test(code))
    ? findUnsafeHtml(names, { isCleaned: !readsData })
    : [];
  const isUnsafe = found.length > 0 || unread.some((code) => WRITES_HTML.test(code));
  const unreadable = isUnsafe && found.length === 0 && syntaxNote(page);
  if (unreadable) return `${REFUSED} has a script that can't be checked. ${unreadable}`;
  if (isUnsafe && !readsData) {
    return "Not published: the page puts what members enter into its own code (an onclick or another handler, an attribute without quotes, or srcdoc), where one member's text could run as code for everyone who opens the page. Keep such a text in a data- attribute in quotes, read it there when the handler runs, then publish again.";
  }
  if (isUnsafe) {
    return `${REFUSED} writes HTML from strings (innerHTML, outerHTML, insertAdjacentHTML, document.write or React's dangerouslySetInnerHTML), so what one member enters could run as code for everyone who opens the page. Put every value on the page with textContent or brivane.data.html (${DATA_GUIDE}), then publish again.${adviceOn(found)}`;
  }
  return readsData
    ? LOCKED_LIBRARIES.map((library) => refusalFor(library, page)).find(Boolean)
    : undefined;
}

/** So that the writer of a page that escapes its other values finds those that are left. */
function adviceOn(found: UnsafeValue[]): string {
  const named = (isInCode: boolean) =>
    found
      .filter((one) => one.isInCode === isInCode)
      .map(({ source }) => JSON.stringify(oneLine(source, 80)))
      .join(", ");
  const [inText, inCode] = [named(false), named(true)];
  return [
    inText && ` Not escaped (in an attribute, quotes must be, too): ${inText}.`,
    inCode &&
      ` In a handler or outside quotes, where escaping isn't enough: ${inCode}. Keep it in a data- attribute in quotes, and read it there.`,
  ].join("");
}

const namesData = (node: AnyNode) =>
  (node.type === "Identifier" && DATA_NAME.test(node.name)) ||
  (node.type === "Literal" && DATA_NAME.test(String(node.value)));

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
