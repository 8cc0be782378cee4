// Replaces everything shaped like a secret, because members hand their log to support.
//
// A log line can hold text from anywhere and is scrubbed on the main thread, so every pattern must
// take time in proportion to the text. Where the obvious pattern would rescan a long run from each
// of its characters, the pattern starts at the separator and looks back instead.

export const REDACTED = "[redacted]";

const SECRET_KEY = String.raw`(?:password|passwd|secret|token|api[_-]?key|credential)\w*`;
const QUOTED = String.raw`"[^"\\]*(?:\\.[^"\\]*)*"`;
/** A string of JSON that was itself turned into a string: its own escapes are doubled. */
const ESCAPED_QUOTED = String.raw`\\"[^"\\]*(?:(?:\\\\\\.|\\\\[^\\]|\\[^"\\])[^"\\]*)*\\"`;
const BARE = String.raw`[^\s,;&}]+`;

type Rule = (text: string) => string;

/** Replaces each match, except for what the pattern's one group captures at its beginning. */
const after =
  (pattern: RegExp, end = ""): Rule =>
  (text) =>
    text.replace(pattern, `$1${REDACTED}${end}`);

const whole =
  (pattern: RegExp): Rule =>
  (text) =>
    text.replace(pattern, REDACTED);

/** A first part without the other two is matched too, so that the search goes on behind it. */
const jsonWebTokens: Rule = (text) =>
  text.replace(/\beyJ[\w-]{8,}(\.[\w-]{8,}\.[\w-]{8,})?/g, (found, rest) =>
    rest ? REDACTED : found,
  );

const RULES: readonly Rule[] = [
  // Headers, also with "proxy-" or "set-" in front.
  after(/\b(authorization\s*[:=]\s*)[^\r\n]*/gi),
  after(/\b(cookie\s*[:=]\s*)[^\r\n]*/gi),
  after(/\b(bearer\s+)[\w.~+/=-]+/gi),
  // The user and password of an address.
  after(/(:\/\/)(?<=\b[a-z][a-z\d+.-]*:\/\/)[^/\s:@]*:[^/\s@]+@/gi, "@"),
  after(
    /([?&](?:(?:access_|refresh_|id_)?token|code|(?:api_?)?key|password|(?:client_)?secret)=)[^&\s]+/gi,
  ),
  // A value under a key that names a secret.
  after(
    new RegExp(
      String.raw`([:=](?<=${SECRET_KEY}(?:\\?["'])?\s*[:=])\s*)(?:${ESCAPED_QUOTED}|${QUOTED}|'[^']*'|${BARE})`,
      "gis",
    ),
  ),
  // The same in a sentence. Only in lower case, so that titles and folder names survive.
  after(
    /(?<![/\\\w])((?:password|passwd|secret|(?:refresh_)?token|api[_-]?key)\s+(?:is\s+)?)[^\s,;&}]+/g,
  ),
  // The app's own tokens, API keys, and the published token forms of GitHub, AWS and Slack.
  whole(/\bzq[thc]_[\w-]+/g),
  whole(/\b[spr]k-[\w-]{8,}/g),
  whole(/\b(?:gh[pousr]_[A-Za-z\d]{16,}|AKIA[A-Z\d]{16}(?![A-Z\d])|xox[abprs]-[A-Za-z\d-]{8,})/g),
  jsonWebTokens,
  // Any long run, unless a slash or a dot beside it makes it part of a path or a name.
  whole(/(?<![/\\.\w+=-])[\w+=-]{40,}(?![/\\.\w+=-])/g),
];

export const scrubLogText = (text: string): string =>
  RULES.reduce((scrubbed, rule) => rule(scrubbed), text);
