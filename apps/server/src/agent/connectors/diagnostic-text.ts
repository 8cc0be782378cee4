// Removes credentials from external text before it is shown in diagnostics and reports.
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { anyToken } from "@ombrelay/foundation/values/token-forms";
import { findSecrets } from "@ombrelay/skills/secrets";

const REDACTED = "<redacted>";
const MAX_LENGTH = 2000;

const SECRET_NAME =
  "(?:api[_-]?key|access[_-]?key|secret|token|pass(?:word|wd|phrase)?|pwd|credentials?|cookie|authorization)";

/** Each rule keeps the secret's label and replaces its value. */
const RULES = [
  /(:\/\/)[^\s/]*(?=@)/g,
  // The lookahead spares ordinary sentences such as "Bearer token refused".
  /\b((?:bearer|basic)\s+)(?!(?:tokens?|auth\w*|realm)(?:[\s.,:;=]|$))[^\s"',;]+/gi,
  // A header's value may contain spaces, and its quotes may be escaped inside a quoted string.
  /((?:cookie|authorization)[\\"']*\s*[:=]\s*[\\"']*)[^\\"'\r\n]+/gi,
  new RegExp(`(${SECRET_NAME}[\\\\"']*\\s*[:=]\\s*)(?:\\\\?"[^"]*"|'[^']*'|[^\\s&,;"'*]+)`, "gi"),
  /([?&](?:key|sig|signature|code|auth)=)[^\s&#]+/gi,
  /\b()eyJ[\w-]+\.[\w-]+\.[\w-]*/g,
  // A refusal may repeat a token without any label.
  new RegExp(`()(?:${anyToken().source})`, "g"),
];

/** Names of tools as older configurations write them: "mcp:token-store:*" holds no secret. */
const TOOL_PATTERN = /^(?:mcp|tool)[.:][\w.:*?-]*$/;

export function sanitizeDiagnosticText(text: string): string {
  // Truncate to the final length only after redacting, or half a secret would no longer be
  // recognised.
  const known = text.slice(0, 2 * MAX_LENGTH);
  const shown = TOOL_PATTERN.test(known)
    ? known
    : RULES.reduce((left, rule) => left.replace(rule, `$1${REDACTED}`), known);
  const holdsKey = findSecrets(shown).some((kind) => kind !== "secret-assignment");
  return holdsKey ? REDACTED : shown.slice(0, MAX_LENGTH);
}

const isSecretName = (name: string) => new RegExp(`${SECRET_NAME}$`, "i").test(name);

/** Sanitizes every string in a JSON value and keeps the value's shape. */
export function sanitizeDiagnosticValue(value: unknown): unknown {
  if (typeof value === "string") return sanitizeDiagnosticText(value);
  if (Array.isArray(value)) return value.map(sanitizeDiagnosticValue);
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, part]) => [
      sanitizeDiagnosticText(name),
      typeof part === "string" && isSecretName(name) ? REDACTED : sanitizeDiagnosticValue(part),
    ]),
  );
}
