/** The value in a JSON text; undefined for a text that is not JSON. */
export function jsonIn(text?: string): unknown {
  if (!text) return undefined; // an error takes far longer to make than to return
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** The text of a JSON file that people may read: indented, with a final line break. */
export const jsonText = (value: unknown): string => `${JSON.stringify(value, null, 2)}\n`;
