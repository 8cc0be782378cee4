// What leaves a published page broken without telling anyone: what the viewer's sandbox blocks, what isn't
// published with it, and code that can't run. The notes go back to the agent with the publish result, so
// that it can repair the page.
import { PLAY_CDN_CONFIG } from "../compiler/html-scripts.ts";
import {
  addressesOf,
  DATA_GUIDE,
  filesNamedIn,
  isFileBeside,
  isFromRoot,
  valuesOf,
} from "./addresses.ts";
import { bundleLibraryNotes, mediaNote, otherHostsNote } from "./library-notes.ts";
import { outsideNames } from "./outside-names.ts";
import { isMarkedScript, type PageTag, type PageText } from "./read-page.ts";
import { syntaxNote } from "./syntax-note.ts";

const MAX_NAMED_FILES = 3;

const CODE_FROM_TEXT = ["eval", "new Function"];
const DIALOGS = ["alert", "confirm", "prompt"];
const BLOCKED = [
  ...["localStorage", "sessionStorage", "indexedDB", "fetch", "XMLHttpRequest"],
  // D3 fetches a file by these, also one that is published beside the page.
  ...["d3.csv", "d3.tsv", "d3.json", "d3.text", "d3.xml"],
];
/** Reading megabytes of data as a script takes seconds. */
const MAY_NEED_BROWSER = new RegExp(
  ["\\bFunction\\(", ...CODE_FROM_TEXT, ...DIALOGS, ...BLOCKED].join("|"),
);

const STOPS_SUBMIT = /preventDefault|submit\b/;

/** `single` says that the page goes up without the files beside it. */
export function pageNotes(page: PageText, single = false): string[] {
  const { isComponent, tags, scripts, programs, styles } = page;
  const isCompiled = isComponent || tags.some(isMarkedScript);
  const names = outsideNames(
    isCompiled ? programs : programs.filter((code) => MAY_NEED_BROWSER.test(code)),
  );
  const uses = (name: string) => names.includes(name);
  const addresses = tags.flatMap(addressesOf);
  const bases = tags.flatMap((tag) => (tag.name === "base" ? valuesOf(tag, "href") : []));
  const inScripts = (pattern: RegExp) => scripts.some((text) => pattern.test(text));
  const named = single ? [...styles, ...scripts].flatMap(filesNamedIn) : [];
  return [
    single && filesBesideNote([...addresses, ...named], isComponent),
    [...bases, ...addresses].some(isFromRoot) &&
      'The page uses addresses from the root (/style.css, or <base href="/">), which lead out of the artifact: make them relative.',
    CODE_FROM_TEXT.some(uses) &&
      "The page runs code from text (eval or new Function), which the viewer's content policy blocks: write the code out instead.",
    tags.some(framesOwnFile) &&
      "The page frames its own files (<iframe>, <object> or <embed>), which the viewer blocks: put that content in the page.",
    DIALOGS.some(uses) &&
      "The page calls alert, confirm or prompt, which do nothing in the viewer (they return undefined, false and null): show the message in the page.",
    tags.some(isGetForm) &&
      !inScripts(STOPS_SUBMIT) &&
      "The page has a form that submits by GET with no script to stop it, which does nothing in the viewer: handle its submit in script.",
    blockedNote(BLOCKED.filter(uses)),
    ...bundleLibraryNotes(page),
    otherHostsNote(page),
    mediaNote(page),
    tags.some(loadsMarkedScript) &&
      "The page loads a text/babel script from a file, which is not compiled and left out: put its code in the page.",
    tags.some(isMarkedScript) &&
      inScripts(PLAY_CDN_CONFIG) &&
      "The page's tailwind.config is left out when the page is compiled, with the colours and fonts in it: write them as CSS, or in the classes themselves (bg-[#0a7]).",
    isCompiled && missingNamesNote(names),
    syntaxNote(page),
  ].filter((note) => typeof note === "string");
}

/** The first few, each once. */
export function listedFiles(addresses: readonly string[]): string {
  const files = [...new Set(addresses)];
  const more = files.length > MAX_NAMED_FILES ? ", …" : "";
  return files.slice(0, MAX_NAMED_FILES).join(", ") + more;
}

function filesBesideNote(addresses: string[], isComponent: boolean): string | undefined {
  const files = addresses.filter(isFileBeside);
  if (files.length === 0) return undefined;
  // A published folder can't hold a component.
  const advice = isComponent
    ? "put them in the page, a picture as a data: address."
    : "put them in the page, or put the page and them in a folder of their own and publish that.";
  return `The page refers to files beside it (${listedFiles(files)}), which publishing one page leaves out: ${advice}`;
}

/** The compiler takes them for the browser's, and the published page stays blank. */
function missingNamesNote(names: string[]): string | undefined {
  const missing = names.flatMap((name) => /^(?:<|(?=use[A-Z]))(.*)/.exec(name)?.[1] ?? []);
  if (missing.length === 0) return undefined;
  return `The page uses ${missing.join(", ")} without an import or a declaration, which leaves it blank: add what is missing, then publish again.`;
}

function framesOwnFile(tag: PageTag): boolean {
  if (!["iframe", "frame", "embed", "object"].includes(tag.name)) return false;
  const framed = valuesOf(tag, tag.name === "object" ? "data" : "src");
  return framed.some((address) => isFileBeside(address) || isFromRoot(address));
}

/** The compiler takes only the code that stands in the page itself. */
const loadsMarkedScript = (tag: PageTag) => isMarkedScript(tag) && valuesOf(tag, "src").length > 0;

const isGetForm = ({ name, attributes }: PageTag) =>
  name === "form" &&
  !attributes.has("onsubmit") &&
  (attributes.get("method") ?? "get").trim().toLowerCase() === "get";

function blockedNote(names: string[]): string | undefined {
  if (names.length === 0) return undefined;
  return `The page uses ${names.join(", ")}, which the sandbox blocks: keep what must last with brivane.data, and put nothing else in storage or on the network (${DATA_GUIDE}).`;
}
