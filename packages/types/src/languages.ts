/** The languages that the app speaks, by their English names. Each text in them is a `Record<Language, …>`. */
export const LANGUAGE_NAMES = {
  en: "English",
  sv: "Swedish",
  da: "Danish",
  nb: "Norwegian Bokmål",
  fi: "Finnish",
} as const;

export type Language = keyof typeof LANGUAGE_NAMES;

/** The language, when the value is exactly the code of one that the app speaks. */
export const shippedLanguage = (value: unknown): Language | undefined =>
  typeof value === "string" && Object.hasOwn(LANGUAGE_NAMES, value)
    ? (value as Language)
    : undefined;
