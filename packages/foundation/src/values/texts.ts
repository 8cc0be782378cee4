// Reads strings out of values of unknown shape, such as parsed JSON.
import { fieldsOf } from "./plain-object.ts";

/** The strings of an array that aren't blank, unchanged; none when the value isn't an array. */
export const textsIn = (list: unknown): string[] =>
  Array.isArray(list) ? list.filter((item) => typeof item === "string" && item.trim()) : [];

/** The value when it is an array of strings only, else undefined. */
export const asTextList = (value: unknown): string[] | undefined =>
  Array.isArray(value) && value.every((item) => typeof item === "string") ? value : undefined;

/** The named fields when all of them are strings, else undefined. */
export function textFieldsOf<Key extends string>(value: unknown, ...keys: Key[]) {
  const fields = fieldsOf(value);
  const isWhole = keys.every((key) => typeof fields[key] === "string");
  const texts = Object.fromEntries(keys.map((key) => [key, fields[key]]));
  return isWhole ? (texts as Record<Key, string>) : undefined;
}

/** The value when it is a string, else undefined. */
export const textOf = (value: unknown): string | undefined =>
  typeof value === "string" ? value : undefined;

/** The trimmed string; undefined when it is blank or not a string. */
export const nonBlank = (value: unknown): string | undefined => textOf(value)?.trim() || undefined;

/**
 * The string as a path; undefined when it is blank or not a string. A blank at the end stays, since
 * many folders from a Mac are named "Clients ".
 */
export const pathTextOf = (value: unknown): string | undefined =>
  nonBlank(value) && textOf(value)?.trimStart();

/** The text as searches compare it, so that "ubung" and "ÜBUNG" find "Übung", however it is composed. */
export const searchable = (text: string): string =>
  text
    .toUpperCase()
    .toLowerCase()
    .normalize("NFKD")
    .replace(/[\u0300-\u036f]/g, "");

/** For sorting: the order of UTF-16 code units, which is the same in every locale. */
export const byCodeUnits = (a: string, b: string): number => Number(a > b) - Number(a < b);

/** The value when it is one of the words, else undefined. */
export const oneOf = <Word extends string>(words: readonly Word[], value: unknown) =>
  words.find((word) => word === value);
