/** Up to this length the runtime's own `replace` is safe, and faster. */
const SHORT_TEXT_CHARS = 64 * 1024;
const PIECES_PER_CHUNK = 8192;

type Replacer = (match: string, ...groups: (string | undefined)[]) => string;

/**
 * `text.replace` for a global pattern that may match millions of times. The runtime's own keeps up to
 * a hundred bytes for each match until it is done. When that fills a worker's heap inside one native
 * call, the whole process ends, and not only the worker.
 */
export function replaceEach(text: string, pattern: RegExp, replacement: string | Replacer): string {
  const replace = typeof replacement === "string" ? () => replacement : replacement;
  if (text.length <= SHORT_TEXT_CHARS) return text.replace(pattern, replace);
  const chunks: string[] = [];
  let pieces: string[] = [];
  let from = 0;
  for (const found of text.matchAll(pattern)) {
    pieces.push(text.slice(from, found.index), replace(found[0], ...found.slice(1)));
    from = found.index + found[0].length;
    if (pieces.length < PIECES_PER_CHUNK) continue;
    chunks.push(pieces.join(""));
    pieces = [];
  }
  return chunks.concat(pieces, text.slice(from)).join("");
}
