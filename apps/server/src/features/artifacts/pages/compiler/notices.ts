// The comment at the end of a compiled page, which names the third-party code in it and its licences.
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textOf } from "@ombrelay/foundation/values/texts";
import { KIT_HOLDER, KIT_NAME } from "./kit.ts";
import { readManifest } from "./packages.ts";
import { standardText } from "./standard-licences.ts";

/**
 * `text` is undefined when the package has no licence file, and licenceBlocks then falls back to
 * standard texts by the identifiers in `licence`.
 */
type Notice = { name: string; version: string; licence: string; holder: string; text?: string };

const LICENCE_FILE = /^(?:licen[sc]e|copying)(?:[.-][\w.-]+)?$/i;
/** Not the line that a licence offers as a template. */
const HOLDER_LINE = /^\s*(?:©|Copyright\b)(?!.*\[(?:yyyy|name)\])/;

const KIT_NOTICE: Notice = { name: KIT_NAME, version: "", licence: "MIT", holder: KIT_HOLDER };

/**
 * A folder given twice counts once, while two versions of a package in different folders get a
 * line each. Sorting by name and then version keeps the comment the same whatever order the
 * folders come in.
 */
export function noticesComment(folders: Iterable<string>, usesKit: boolean): string {
  const notices = [
    ...Array.from(new Set(folders), noticeOf),
    ...(usesKit ? [KIT_NOTICE] : []),
  ].sort((a, b) => a.name.localeCompare(b.name) || a.version.localeCompare(b.version));
  const lines = notices.map(({ name, version, licence, holder }) =>
    [name, version, `(${licence})`, holder].filter(Boolean).join(" "),
  );
  const text = [lines.join("\n"), ...licenceBlocks(notices)].join("\n\n");
  return `<!--\nThird-party code in this page, and its licences.\n\n${commentText(text)}\n-->`;
}

function noticeOf(folder: string): Notice {
  const { name, version, license, author } = readManifest(folder);
  // Sorted first, so that the pick among several licence files doesn't depend on the order of the
  // directory listing.
  const file = readdirSync(folder)
    .sort()
    .find((entry) => LICENCE_FILE.test(entry));
  const text = file && readFileSync(join(folder, file), "utf8").trim();
  const holderLine = text?.split("\n").find((line) => HOLDER_LINE.test(line));
  // A manifest may give the author as a string or as an object with a `name`. It is used when the
  // licence text has no holder line.
  const authorName = textOf(author) ?? textOf(fieldsOf(author).name);
  return {
    name: textOf(name) ?? "",
    version: textOf(version) ?? "",
    licence: textOf(license) || "UNKNOWN",
    holder: holderLine?.trim() ?? (authorName ? `(author: ${authorName})` : ""),
    text,
  };
}

/** Each licence text once, however many packages share it. */
function licenceBlocks(notices: Notice[]): string[] {
  // The key is the text with its whitespace collapsed, so copies that differ only in line wrapping
  // share a block. The block keeps the line breaks of the first copy and lists the licence names
  // of them all.
  const groups = new Map<string, { text: string; licences: Set<string> }>();
  for (const { licence, text } of notices) {
    if (text === undefined) continue;
    const body = bodyOf(text);
    const key = body.replace(/\s+/g, " ");
    const group = groups.get(key) ?? { text: body, licences: new Set() };
    groups.set(key, group);
    group.licences.add(licence);
  }
  const withoutText = notices.filter(({ text }) => text === undefined);
  // Runs after the loop above, because a text that a package brought itself makes the standard one
  // needless. An identifier added here also counts for later rounds, so it isn't added twice.
  for (const id of withoutText.flatMap(({ licence }) => identifiersIn(licence))) {
    if (groups.values().some(({ licences }) => licences.has(id))) continue;
    groups.set(id, { text: standardText(id), licences: new Set([id]) });
  }
  return Array.from(
    groups.values(),
    ({ text, licences }) => `== ${[...licences].join(", ")} ==\n${text}`,
  );
}

/**
 * "(MIT OR Apache-2.0)" splits into "", "MIT", "OR", "Apache-2.0" and "". The empty alternative in
 * the pattern drops the blanks that the parentheses leave.
 */
const identifiersIn = (expression: string) =>
  expression.split(/[\s()]+/).filter((word) => !/^(?:and|or|with|)$/i.test(word));

/** A licence without its title and holder lines. */
function bodyOf(text: string): string {
  // Holder lines differ between packages, and would keep equal licences from sharing a key in
  // licenceBlocks. They aren't lost, as noticeOf has put the first one in the package's own line.
  const lines = text.split(/\r?\n/).filter((line) => !HOLDER_LINE.test(line));
  // When no line begins this way the index is -1, and Math.max turns it into 0, so the whole text
  // stays.
  const first = lines.findIndex((line) => /^(?:Permission|Redistribution)\b/.test(line));
  return lines.slice(Math.max(first, 0)).join("\n").trim();
}

/**
 * Both "-->" and "--!>" would end the HTML comment early and spill the rest into the page. "-->"
 * becomes "- ->".
 */
const commentText = (text: string) => text.replace(/--(?=!?>)/g, "- -");
