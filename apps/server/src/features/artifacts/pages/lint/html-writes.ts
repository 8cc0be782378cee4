// Whether scripts put HTML on the page that could hold what a member typed.
import {
  endOfMatch,
  endOfQuoted,
  endOfSingleArgument,
  endOfTemplate,
  nextToken,
} from "./script-scan.ts";

const WEAKENS_SANITISER = /DOMPurify\.(?:setConfig|addHook)\b/;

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
  return scripts.some((script) =>
    writesIn(script).some(
      (write) =>
        !isSafeLiteral(script, write) &&
        !(trustsSanitiser && isWholeSanitizeCall(script, write.at)),
    ),
  );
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
function isSafeLiteral(script: string, { at, writesEveryArgument }: Write): boolean {
  const template = endOfMatch(script, /(?:window\.)?brivane\.data\.html\s*(?=`)/y, at);
  const end = template === undefined ? endOfFixed(script, at) : endOfTemplate(script, template);
  return end !== undefined && endsValue(script, end, { atComma: !writesEveryArgument });
}

function endOfFixed(script: string, at: number): number | undefined {
  const end = /["'`]/.test(script.charAt(at)) ? endOfQuoted(script, at) : undefined;
  return script[at] === "`" && script.slice(at, end).includes("${") ? undefined : end;
}

/** A second argument is a configuration, which might let script through. */
function isWholeSanitizeCall(script: string, at: number): boolean {
  const opened = endOfMatch(script, /(?:window\.)?DOMPurify\.sanitize\s*\(/y, at);
  const end = opened === undefined ? undefined : endOfSingleArgument(script, opened);
  return end !== undefined && endsValue(script, end, { atComma: false });
}

function endsValue(script: string, at: number, { atComma }: { atComma: boolean }): boolean {
  const { char, isOnNewLine } = nextToken(script, at);
  if (char === ",") return atComma;
  return char === "" || ";)}".includes(char) || (isOnNewLine && !"-+*/.?|&[(<>=%".includes(char));
}
