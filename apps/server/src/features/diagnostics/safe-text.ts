// Decides whether a text can stand in a report without giving away a credential, an address or a
// local path. A text is judged in every form that could hide one, and is kept or refused whole.
import { cutAt } from "@ombrelay/foundation/values/cut";
import { anyToken } from "@ombrelay/foundation/values/token-forms";

export const REDACTED = "[redacted-sensitive-label]";
export const MAX_TEXT_LENGTH = 500;

const DECODING_STEPS = 12;
const BLANKING_PASSES = 4;

// These are global for `replace`, so test them with `search`, which ignores `lastIndex`.
const FORBIDDEN = /[\p{Cc}\p{Default_Ignorable_Code_Point}]/gu;
const OCTET = /%[0-9a-f]{2}/gi;
const PUNCTUATION = /(?![:=])[\p{P}\p{S}]/gu;

/** Matches a word also with separators between its letters, such as "api-key". */
const keyWords = (words: string) =>
  `(?<![a-z0-9])(?:${words
    .split(" ")
    .map((word) => [...word].join(String.raw`[\s._-]*`))
    .join("|")})`;
const SECRET_NAMES = keyWords(
  "authorization proxyauthorization accesstoken refreshtoken idtoken apikey xapikey clientsecret password passwd secret token",
);
const VALUE_START = String.raw`[^\s,;)}\]]`;
const PATH_LEAD_IN = String.raw`(?:^|[\s("'=,:])`;
const PATH_CHARACTER = String.raw`[^,;)}\]>"'\x60\r\n]`;
/** The end of the rail's address, the one path that a report may name. */
const RAIL_PATH = String.raw`mcp/agent(?:$|[\s.,;:!)}\]"'])`;

const SENSITIVE = Object.values({
  address: /\b[a-z][a-z0-9+.-]{0,31}:\s*\/\/[^\s<>"'`]/i,
  authorization: new RegExp(String.raw`${keyWords("bearer basic")}[\s.:=+_-]+${VALUE_START}`, "i"),
  assignment: new RegExp(String.raw`${SECRET_NAMES}[\s._-]*[:=][\s._-]*${VALUE_START}`, "i"),
  webToken: /\beyJ[\w-]*\.[\w-]+\.[\w-]+\b/,
  knownToken: new RegExp(anyToken().source, "i"),
  /** Refused already by how it begins. */
  tokenStart: /\b(?:sk-[\w-]+|(?:gh[pousr]_|github_pat_)\w+|xox[baprs]-[a-z0-9-]+)\b/i,
  windowsPath: new RegExp(String.raw`${PATH_LEAD_IN}(?:[A-Za-z]:[\\/]|\\\\)${PATH_CHARACTER}`, "m"),
  homePath: new RegExp(String.raw`${PATH_LEAD_IN}~[\\/]${PATH_CHARACTER}`, "m"),
  posixPath: new RegExp(String.raw`${PATH_LEAD_IN}/(?!${RAIL_PATH})[^/\s<>:"'\x60]`, "m"),
  encodedSeparator: /%(?:2f|3a|5c)/i,
});

export const isAgentContextDiagnosticTextSafe = (text: string): boolean =>
  text.length <= MAX_TEXT_LENGTH &&
  !holds(text, FORBIDDEN) &&
  !containsSensitiveDiagnosticText(text);

export const sanitizeAgentContextDiagnosticText = (text: string): string =>
  text.length > MAX_TEXT_LENGTH || containsSensitiveDiagnosticText(text)
    ? REDACTED
    : text.normalize("NFKC").replace(FORBIDDEN, "");

/** A text from outside, fitted to a field of the report. */
export function safeText(value: unknown, maxLength: number, fallback = ""): string {
  if (typeof value !== "string") return fallback;
  const fitted = cutAt(sanitizeAgentContextDiagnosticText(value).trim(), maxLength);
  // A cut can make a text unsafe, such as one through the middle of an encoded character.
  if (fitted !== value && !isAgentContextDiagnosticTextSafe(fitted)) return REDACTED;
  return fitted || fallback;
}

const holds = (text: string, pattern: RegExp) => text.search(pattern) >= 0;

function containsSensitiveDiagnosticText(text: string): boolean {
  const normal = text.normalize("NFKC");
  if (normal !== text && /[\\/]/.test(normal)) return true;
  const variants = diagnosticTextVariants(text);
  return !variants || variants.some((variant) => SENSITIVE.some((form) => form.test(variant)));
}

/** Undefined when the text's percent-encoding can't be fully undone. */
function diagnosticTextVariants(text: string): string[] | undefined {
  const variants = new Set<string>();
  const add = (variant: string) => variants.add(variant).add(variant.normalize("NFKC"));
  const decode = (encoded: string) => decodeDiagnosticPercentEncoding(encoded).normalize("NFKC");

  add(text);
  let decoded = text.normalize("NFKC");
  for (let step = 0; step < DECODING_STEPS && holds(decoded, OCTET); step += 1) {
    decoded = decode(decoded);
    add(decoded);
  }
  if (holds(decoded, OCTET)) return undefined;

  // Each pass works on what the one before it added; older variants would give nothing new.
  for (let pass = 0, done = 0; pass < BLANKING_PASSES; pass += 1) {
    const fresh = [...variants].slice(done);
    done = variants.size;
    for (const variant of fresh) {
      add(variant.replaceAll("+", " "));
      add(variant.replace(PUNCTUATION, " "));
      for (const hidden of [OCTET, FORBIDDEN]) {
        if (!holds(variant, hidden)) continue;
        add(variant.replace(hidden, ""));
        add(variant.replace(hidden, " "));
      }
    }
  }
  return [...variants];
}

/** One step. A run that isn't UTF-8 keeps its high octets, so it can't shield the rest. */
const decodeDiagnosticPercentEncoding = (text: string): string =>
  text.replace(/(?:%[0-9a-f]{2})+/gi, (run) => {
    try {
      return decodeURIComponent(run);
    } catch {
      return run.replace(/%[0-7][0-9a-f]/gi, decodeURIComponent);
    }
  });
