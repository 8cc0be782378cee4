// Replaces everything shaped like a secret, because members hand their log to support.
//
// A log line can hold text from anywhere and is scrubbed on the main thread, so every pattern must
// take time in proportion to the text. Where the obvious pattern would rescan a long run from each
// of its characters, the pattern starts at the separator and looks back instead.

import { anyToken } from "@ombrelay/foundation/values/token-forms";

export const REDACTED = "[redacted]";

const SECRET_KEY = String.raw`(?:(?:password|passwd|secret|token|api[_-]?key|credential)\w*|(?<![a-z])pass)`;
const QUOTED = String.raw`"[^"\\]*(?:\\.[^"\\]*)*"`;
/** A string of JSON that was itself turned into a string: its own escapes are doubled. */
const ESCAPED_QUOTED = String.raw`\\"[^"\\]*(?:(?:\\\\\\.|\\\\[^\\]|\\[^"\\])[^"\\]*)*\\"`;
const BARE = String.raw`[^\s,;&}]+`;

type Rule = (text: string) => string;

/** Replaces each match, except for what the pattern's one group captures at its beginning. */
const after =
  (pattern: RegExp): Rule =>
  (text) =>
    redact(text, pattern, (found) => found.index + found[1]!.length);

const whole =
  (pattern: RegExp): Rule =>
  (text) =>
    redact(text, pattern, (found) => found.index);

/** A first part without the other two is matched too, so that the search goes on behind it. */
const jsonWebTokens: Rule = (text) =>
  redact(text, /\beyJ[\w-]{8,}(\.[\w-]{8,}\.[\w-]{8,})?/g, (found) =>
    found[1] ? found.index : undefined,
  );

const RULES: readonly Rule[] = [
  // Headers, also with "proxy-" or "set-" in front, and in a printed object. A list of cookies may
  // take several lines there.
  after(/\b(authorization(?:\\?["'])?\s*[:=]\s*)[^\r\n]*/gi),
  after(/\b(cookie(?:\\?["'])?\s*[:=]\s*)(?:\[[^\]]*)?[^\r\n]*/gi),
  after(/\b(bearer\s+)[\w.~+/=-]+/gi),
  // The user and password of an address.
  after(/(:\/\/)(?<=\b[a-z][a-z\d+.-]*:\/\/)[^/\s:@]*:[^/\s@]+(?=@)/gi),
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
  whole(anyToken()),
  // Shorter ones that only resemble API keys and the tokens of GitHub, AWS and Slack.
  whole(/\b[spr]k-[\w-]{8,}/g),
  whole(/\b(?:gh[pousr]_[A-Za-z\d]{16,}|AKIA[A-Z\d]{16}(?![A-Z\d])|xox[abprs]-[A-Za-z\d-]{8,})/g),
  jsonWebTokens,
  // Any long run, unless a slash or a dot beside it makes it part of a path or a name.
  whole(/(?<![/\\.\w+=-])[\w+=-]{40,}(?![/\\.\w+=-])/g),
];

export const scrubLogText = (text: string): string =>
  RULES.reduce((scrubbed, rule) => rule(scrubbed), text);

const SECRETS_PER_CHUNK = 1024;

/**
 * `startOf` says where the secret begins that ends with the match, if there is one. On a long text
 * the runtime's `replace` spends most of its time on memory for all the matches, which it keeps until
 * it is done. Here they are joined as they come, and a text without a secret isn't copied.
 */
function redact(
  text: string,
  pattern: RegExp,
  startOf: (found: RegExpExecArray) => number | undefined,
): string {
  const chunks: string[] = [];
  let kept: string[] = [];
  let from = 0;
  pattern.lastIndex = 0;
  for (let found = pattern.exec(text); found; found = pattern.exec(text)) {
    const start = startOf(found);
    if (start === undefined) continue;
    kept.push(text.slice(from, start));
    from = pattern.lastIndex;
    if (kept.length < SECRETS_PER_CHUNK) continue;
    chunks.push(kept.join(REDACTED));
    kept = [];
  }
  return from === 0 ? text : [...chunks, ...kept, text.slice(from)].join(REDACTED);
}
