// Lenient readers for stored JSON, which earlier versions of the app may have written.
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { nonBlank } from "@ombrelay/foundation/values/texts";

type Fields = Record<string, unknown>;

export const textOrNull = (value: unknown): string | null => nonBlank(value) ?? null;

export const numberOf = (value: unknown): number | undefined =>
  typeof value === "number" && Number.isFinite(value) ? value : undefined;

export const trimmedTexts = (list: unknown): string[] =>
  Array.isArray(list) ? list.flatMap((item) => nonBlank(item) ?? []) : [];

export const sortedUnique = (texts: Iterable<string>): string[] => [...new Set(texts)].sort();

/** The objects of a list that `read` accepts. */
export const listOf = <Item>(list: unknown, read: (fields: Fields) => Item | undefined): Item[] =>
  Array.isArray(list) ? list.filter(isRecord).flatMap((item) => read(item) ?? []) : [];

/** The objects of a map that `read` accepts, each under the id in its `idField`, else its key. */
export function mapOf<Item>(
  map: unknown,
  idField: string | null,
  read: (fields: Fields, id: string) => Item | undefined,
): Record<string, Item> {
  const entries = Object.entries(fieldsOf(map)).flatMap(([key, fields]) => {
    if (!isRecord(fields)) return [];
    const id = (idField && nonBlank(fields[idField])) || key.trim();
    const item = id ? read(fields, id) : undefined;
    return item === undefined ? [] : [[id, item] as const];
  });
  return Object.fromEntries(entries);
}

/** Ids come from outside, so one such as "constructor" must not find an inherited member. */
export const entryOf = <Item>(map: Record<string, Item>, id: string): Item | undefined =>
  Object.hasOwn(map, id) ? map[id] : undefined;
