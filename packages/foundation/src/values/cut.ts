// Cuts texts to limits that count UTF-16 code units.

/** Whether a cut before this index would separate the halves of a surrogate pair. */
export const splitsPair = (text: string, at: number): boolean =>
  (text.codePointAt(at - 1) ?? 0) > 0xffff;

/** The first `end` code units, or one fewer where a character would be split. */
export const cutAt = (text: string, end: number): string =>
  text.slice(0, splitsPair(text, end) ? end - 1 : end);
