/** The value in a JSON text; undefined for a text that is not JSON. */
export function jsonIn(text = ""): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
