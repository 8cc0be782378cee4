import { isRecord } from "./plain-object.ts";

type Options = {
  /** Spaces of indentation; compact text when absent. */
  indent?: number;
  /** Keys whose objects keep the order of their own keys, at every depth below. */
  keepOrderUnder?: readonly string[];
};

/** JSON text whose objects have their keys in ascending order, so that equal values give equal text. */
export function sortedJson(value: unknown, { indent, keepOrderUnder = [] }: Options = {}): string {
  const sorted = (part: unknown): unknown => {
    if (Array.isArray(part)) return part.map(sorted);
    if (!isRecord(part)) return part;
    // A record with a null prototype, since "__proto__" may be a key.
    const result: Record<string, unknown> = Object.create(null);
    for (const key of Object.keys(part).sort()) {
      result[key] = keepOrderUnder.includes(key) ? part[key] : sorted(part[key]);
    }
    return result;
  };
  return JSON.stringify(sorted(value), null, indent);
}
