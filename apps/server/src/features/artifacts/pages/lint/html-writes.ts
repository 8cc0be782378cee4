// Whether scripts put HTML on the page that could hold what a member typed.
import {
  endOfMatch,
  endOfQuoted,
  endOfSingleArgument,
  endOfTemplate,
  nextToken,
} from "./script-scan.ts";

const WEAKENS_SANITISER = /DOMPurify\.(?:setConfig|addHook)\b/;

/** Writes inside other writes' values make the scan go over a text again. No real page needs many. */
const MAX_PASSES = 8;

const HTML_WRITE = new RegExp(
  [
    /\b(?:inner|outer)HTML\s*\+?=(?!=)\s*/,
    /\b(?<adjacent>insertAdjacentHTML)\s*\(\s*/,
    /\b(?<stream>document\.write)(?:ln)?\s*\(\s*/,
    /\bdangerouslySetInnerHTML\s*[=:]\s*(?:\{\s*(?:\{\s*)?__html\s*:\s*|\{\s*)?/,
  ]
    .map(({ source }) => source)
    .join("|"),
  "g",
);

/** Where a written value begins. `document.write` writes all its arguments. */
type Write = { at: number; writesEveryArgument: boolean };

export function writesHtmlFromStrings(scripts: readonly string[]): boolean {
  const trustsSanitiser = !scripts.some((script) => WEAKENS_SANITISER.test(script));
  return scripts.some((script) => hasUnsafeWrite(script, trustsSanitiser));
}

function hasUnsafeWrite(script: string, trustsSanitiser: boolean): boolean {
  let scanned = 0;
  for (const write of writesIn(script)) {
    const end =
      endOfSafeLiteral(script, write) ??
      (trustsSanitiser ? endOfWholeSanitizeCall(script, write.at) : undefined);
    if (end === undefined) return true;
    scanned += end - write.at;
    if (scanned > MAX_PASSES * script.length) return true;
  }
  return false;
}

function* writesIn(script: string): Generator<Write> {
  // Remembered from call to call, so that calls which never close don't each scan the rest.
  let argumentEnd = -1;
  for (const { 0: matched, index, groups } of script.matchAll(HTML_WRITE)) {
    let at: number | undefined = index + matched.length;
    if (groups?.adjacent) {
      if (argumentEnd < at) argumentEnd = endOfMatch(script, /[^,)]*/y, at) ?? at;
      at =
        endOfMatch(script, /(?:"[^"]*"|'[^']*'),\s*/y, at) ??
        endOfMatch(script, /,\s*/y, argumentEnd);
    }
    if (at !== undefined) yield { at, writesEveryArgument: groups?.stream !== undefined };
  }
}

/** A `brivane.data.html` template or a string without placeholders, with nothing joined to it. */
function endOfSafeLiteral(script: string, { at, writesEveryArgument }: Write) {
  const template = endOfMatch(script, /(?:window\.)?brivane\.data\.html\s*(?=`)/y, at);
  const end = template === undefined ? endOfFixed(script, at) : endOfTemplate(script, template);
  return endOfValue(script, end, { atComma: !writesEveryArgument });
}

function endOfFixed(script: string, at: number): number | undefined {
  const end = /["'`]/.test(script.charAt(at)) ? endOfQuoted(script, at) : undefined;
  return script[at] === "`" && script.slice(at, end).includes("${") ? undefined : end;
}

/** A second argument is a configuration, which might let script through. */
function endOfWholeSanitizeCall(script: string, at: number) {
  const opened = endOfMatch(script, /(?:window\.)?DOMPurify\.sanitize\s*\(/y, at);
  const end = opened === undefined ? undefined : endOfSingleArgument(script, opened);
  return endOfValue(script, end, { atComma: false });
}

/** Where the next token stands, if it ends the value instead of going on with it. */
function endOfValue(script: string, from: number | undefined, { atComma }: { atComma: boolean }) {
  if (from === undefined) return undefined;
  const { at, char, isOnNewLine } = nextToken(script, from);
  if (char === ",") return atComma ? at : undefined;
  const beginsStatement = isOnNewLine && !"-+*/.?|&[(<>=%".includes(char);
  return char === "" || ";)}".includes(char) || beginsStatement ? at : undefined;
}
