// Cuts texts to a length without breaking a character.

/** Whether a cut before this index would separate the halves of a surrogate pair. */
export const splitsPair = (text: string, at: number): boolean =>
  (text.codePointAt(at - 1) ?? 0) > 0xffff;

/** The first `end` code units, or one fewer where a character would be split. */
export const cutAt = (text: string, end: number): string =>
  text.slice(0, splitsPair(text, end) ? end - 1 : end);

/** The text or, where it is longer, its beginning and an ellipsis. */
export const shortened = (text: string, length: number): string =>
  text.length > length ? `${cutAt(text, length)}…` : text;

/** As much of the text as fits that many bytes of UTF-8. */
export function cutToBytes(text: string, bytes: number): string {
  // Writes whole characters only.
  const { read } = new TextEncoder().encodeInto(text, new Uint8Array(bytes));
  return text.slice(0, read);
}
