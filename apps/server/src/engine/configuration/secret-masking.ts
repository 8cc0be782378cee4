// Masks an engine configuration for clients, which include the engine and the agent's shell. Keys
// are kept, so that a reader still sees which secrets exist.
import { isDeepStrictEqual } from "node:util";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { anyToken } from "@ombrelay/foundation/values/token-forms";
import { invalidPayload } from "../../core/http/errors.ts";

export const REDACTED_VALUE = "<redacted>";

/** Records of which every value counts as a secret. */
const SECRET_RECORD_KEYS = ["headers", "environment", "env"];
const OAUTH_SECRET_KEY_RE = /secret|token|password/i;
/** Names of settings whose text is a secret. "pass" counts at the end of a name, as in EMAIL_PASS. */
const SECRET_OPTION_KEY =
  /key|secret|token|passw|passphrase|pass(?![\w-]*[a-z])|pwd|credential|authorization|headers?=?$/i;
/** Words with one of those in them that name no secret in an argument or address. */
const HARMLESS_WORD =
  /bypass|hotkey|key(?:board|frame|map|word)|tokeniz|(?:max|new|context|input|output|completion|thinking)[_-]?tokens/gi;

const namesSecret = (name: string) => SECRET_OPTION_KEY.test(name.replace(HARMLESS_WORD, ""));

/** Also a command's template, since a credential in free text can't be detected. */
const DEEP_SECRET_KEY = new RegExp(`${SECRET_OPTION_KEY.source}|template`, "i");
/** A reference to a credential, which is not itself a secret. */
const CREDENTIAL_REFERENCE = /^\{(?:env|file):[^{}]*\}$/;

type Fields = Record<string, unknown>;

/** A copy with `change` applied to each value. */
const mapFields = (fields: Fields, change: (value: unknown, key: string) => unknown): Fields =>
  Object.fromEntries(Object.entries(fields).map(([key, value]) => [key, change(value, key)]));

/** `redactedKeys` says what was masked, such as "headers.Authorization". */
export function redactMcpConfig(entry: unknown): { config: unknown; redactedKeys: string[] } {
  const redactedKeys: string[] = [];
  if (!isRecord(entry)) return { config: entry, redactedKeys };
  const config = { ...entry };
  const mask = (section: string, isSecret: (key: string) => boolean) => {
    const values = config[section];
    if (!isRecord(values)) return;
    const secrets = Object.keys(values).filter(isSecret);
    redactedKeys.push(...secrets.map((key) => `${section}.${key}`));
    config[section] = mapFields(values, (value, key) => (isSecret(key) ? REDACTED_VALUE : value));
  };
  for (const section of SECRET_RECORD_KEYS) mask(section, () => true);
  mask("oauth", (key) => OAUTH_SECRET_KEY_RE.test(key));
  const { url, command } = config;
  if (typeof url === "string") config["url"] = maskedAddress(url);
  if (Array.isArray(command)) config["command"] = maskedCommand(command);
  const changed = ["url", "command"].filter((key) => !isDeepStrictEqual(config[key], entry[key]));
  return { config, redactedKeys: [...redactedKeys, ...changed] };
}

/** As text, since parsing would encode the references in it. */
const maskedAddress = (url: string): string =>
  url
    .replace(/^([^/?#]*\/\/[^/?#:]*:)[^/?#]+(?=@)/, `$1${REDACTED_VALUE}`)
    .replace(/([?&]([^?=&#]+)=)[^&#]+/g, (pair, before, name) =>
      namesSecret(name) ? before + REDACTED_VALUE : pair,
    )
    .replace(anyToken(), REDACTED_VALUE);

const FLAG = /^--?[\w-]+$/;
/** Such as "--api-key=x", a container's "API_KEY=x" or "--env=API_KEY=x", or "Authorization: Bearer x". */
const ASSIGNMENT = /^((?:--env=)?[\w.-]+(?:=|:\s+))(.+)$/s;

/** Masks the argument behind a flag such as "--api-key", and what looks like a secret in the others. */
const maskedCommand = (command: readonly unknown[]): unknown[] =>
  command.map((word, at) => {
    if (typeof word !== "string") return word;
    const flag = String(command[at - 1]);
    const isSecret = flag === "-H" || (FLAG.test(flag) && namesSecret(flag));
    if (isSecret && !word.startsWith("-")) return maskTexts(word);
    const [, name = "", value] = ASSIGNMENT.exec(word) ?? [];
    return namesSecret(name) ? `${name}${maskTexts(value)}` : maskedAddress(word);
  });

/** The rows of a listing of MCP servers. */
export const redactMcpItems = <Item extends { config: unknown }>(items: readonly Item[]): Item[] =>
  items.map((item) => ({ ...item, config: redactMcpConfig(item.config).config }));

/** Masks what the app writes into a configuration: MCP servers and providers. */
export function redactConfigSecrets(config: Fields): Fields {
  return mapFields(config, (value, key) => {
    if (!isRecord(value)) return value;
    if (key === "mcp") return mapFields(value, (entry) => redactMcpConfig(entry).config);
    return key === "provider" ? mapFields(value, redactProvider) : value;
  });
}

function redactProvider(entry: unknown): unknown {
  if (!isRecord(entry) || !isRecord(entry["options"])) return entry;
  const options = mapFields(entry["options"], (value, key) => {
    if (key === "headers" && isRecord(value)) return mapFields(value, () => REDACTED_VALUE);
    return typeof value === "string" && SECRET_OPTION_KEY.test(key) ? maskTexts(value) : value;
  });
  return { ...entry, options };
}

/** Also masks what the member's own tools may keep anywhere, for a configuration that holds their files. */
export const redactConfigSecretsDeep = (config: Fields): Fields =>
  redactFields(redactConfigSecrets(config));

const redactFields = (fields: Fields): Fields =>
  mapFields(fields, (value, key) => {
    if (SECRET_RECORD_KEYS.includes(key.toLowerCase())) return maskTexts(value);
    // A permission rule may name a key file, but holds no secret.
    return key === "permission" ? value : redactValue(value, key);
  });

function redactValue(value: unknown, key: string): unknown {
  if (typeof value === "string") return DEEP_SECRET_KEY.test(key) ? maskTexts(value) : value;
  if (Array.isArray(value)) {
    return value.map((item) => (key === "plugin" ? redactPlugin(item) : redactValue(item, key)));
  }
  return isRecord(value) ? redactFields(value) : value;
}

/** A plugin may be written as [name, options]. */
function redactPlugin(entry: unknown): unknown {
  if (!Array.isArray(entry)) return redactValue(entry, "plugin");
  const [name, ...options] = entry;
  return [name, ...options.map(maskTexts)];
}

/** Masks every text in the value but references. */
function maskTexts(value: unknown): unknown {
  if (typeof value === "string") return CREDENTIAL_REFERENCE.test(value) ? value : REDACTED_VALUE;
  if (Array.isArray(value)) return value.map(maskTexts);
  return isRecord(value) ? mapFields(value, maskTexts) : value;
}

/**
 * For settings that a client sends back as it was shown them: what comes back as shown keeps the
 * stored value, unless the settings now name another server, which must not get it. Throws 400 for any
 * other mask.
 */
export function withStoredSecrets(given: Fields, stored: unknown, path = ""): Fields {
  const kept = isRecord(stored) && !leadsElsewhere(given, stored) ? stored : {};
  return mapFields(given, (value, key) => {
    const old = Object.hasOwn(kept, key) ? kept[key] : undefined;
    if (isRecord(value)) return withStoredSecrets(value, old, `${path}${key}.`);
    if (!JSON.stringify(value)?.includes(REDACTED_VALUE)) return value;
    const isShown = value === REDACTED_VALUE || isDeepStrictEqual(value, shownAs(old));
    if (isShown && old !== undefined) return old;
    throw invalidPayload(`${path}${key} is masked: give its real value`);
  });
}

const leadsElsewhere = ({ url }: Fields, stored: Fields): boolean =>
  typeof url === "string" && URL.parse(url)?.origin !== URL.parse(String(stored["url"]))?.origin;

const shownAs = (value: unknown) =>
  Array.isArray(value) ? maskedCommand(value) : maskedAddress(String(value));
