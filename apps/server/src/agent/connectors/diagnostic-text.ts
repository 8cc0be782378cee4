// What diagnostics and reports may show of texts that came from outside: everything but credentials.
import { isPlainObject } from "@ombrelay/foundation/values/plain-object";
import { findSecrets } from "@ombrelay/skills/secrets";

const REDACTED = "<redacted>";
const MAX_LENGTH = 2000;

const SECRET_NAME =
  "(?:api[_-]?key|access[_-]?key|secret|token|password|credentials?|cookie|authorization)";

/** Each keeps what names the secret and replaces the secret itself. */
const RULES = [
  /(:\/\/)[^\s/]*(?=@)/g,
  // "Bearer token refused" is a sentence.
  /\b((?:bearer|basic)\s+)(?!(?:tokens?|auth\w*|realm)(?:[\s.,:;=]|$))[^\s"',;]+/gi,
  // A header's value may hold blanks. The quotes may stand in a text that is quoted itself.
  /((?:cookie|authorization)[\\"']*\s*[:=]\s*[\\"']*)[^\\"'\r\n]+/gi,
  new RegExp(`(${SECRET_NAME}[\\\\"']*\\s*[:=]\\s*)(?:\\\\?"[^"]*"|'[^']*'|[^\\s&,;"'*]+)`, "gi"),
  /([?&](?:key|sig|signature|code|auth)=)[^\s&#]+/gi,
  /\b()eyJ[\w-]+\.[\w-]+\.[\w-]*/g,
];

/** Names of tools as older configurations write them: "mcp:token-store:*" holds no secret. */
const TOOL_PATTERN = /^(?:mcp|tool)[.:][\w.:*?-]*$/;

export function sanitizeDiagnosticText(text: string): string {
  // Cut only afterwards, or half a secret would no longer look like one.
  const known = text.slice(0, 2 * MAX_LENGTH);
  const shown = TOOL_PATTERN.test(known)
    ? known
    : RULES.reduce((left, rule) => left.replace(rule, `$1${REDACTED}`), known);
  const holdsKey = findSecrets(shown).some((kind) => kind !== "secret-assignment");
  return holdsKey ? REDACTED : shown.slice(0, MAX_LENGTH);
}

const isSecretName = (name: string) => new RegExp(`${SECRET_NAME}$`, "i").test(name);

/** The same for any JSON value, which keeps its shape. */
export function sanitizeDiagnosticValue(value: unknown): unknown {
  if (typeof value === "string") return sanitizeDiagnosticText(value);
  if (Array.isArray(value)) return value.map(sanitizeDiagnosticValue);
  if (!isPlainObject(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, part]) => [
      sanitizeDiagnosticText(name),
      typeof part === "string" && isSecretName(name) ? REDACTED : sanitizeDiagnosticValue(part),
    ]),
  );
}
