/** A map of environment variables, such as `process.env`. */
export type Environment = Readonly<Record<string, string | undefined>>;

/** The variable's trimmed value; a blank one counts as unset. */
export function environmentValue(env: Environment, name: string): string | undefined {
  return env[name]?.trim() || undefined;
}

const TRUE_WORDS = new Set(["1", "true", "yes", "on"]);
const FALSE_WORDS = new Set(["0", "false", "no", "off"]);

/**
 * Parses a word for true or false, ignoring case and surrounding spaces; undefined for other text.
 */
export function readBooleanWord(text: string | undefined | null): boolean | undefined {
  const word = text?.trim().toLowerCase() ?? "";
  if (TRUE_WORDS.has(word)) return true;
  if (FALSE_WORDS.has(word)) return false;
  return undefined;
}
