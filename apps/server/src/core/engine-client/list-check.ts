// Validates a long JSON list that differs little from the one before it, without parsing it all
// again. The list is cut into pieces of whole elements, and only the pieces not seen last time are
// parsed. The cuts are guesses, but safe ones: pieces that are each valid make a valid list.

/** Stands between two elements, if each begins with its id. */
const BETWEEN = Buffer.from('},{"id":');
const PIECE_BYTES = 32 * 1024;
/** A piece is looked up by its beginning, which holds its first element's id. */
const KEY_BYTES = 64;

/** `check` throws unless its text is a JSON list of valid elements. So does the returned function. */
export function createListCheck(check: (json: string) => void) {
  let passed = new Map<string, Buffer>();

  function passes(piece: Buffer): boolean {
    try {
      check(`[${piece}]`);
      return true;
    } catch {
      return false;
    }
  }

  return (list: Buffer): void => {
    const isBracketed = list.at(0) === 0x5b && list.at(-1) === 0x5d;
    const elements = list.subarray(1, -1);
    let pieces = isBracketed ? cut(elements, passed) : [];
    if (!isBracketed || !pieces.every(({ bytes, isKnown }) => isKnown || passes(bytes))) {
      // Either a cut fell inside an element, or the list is invalid and this throws the reason.
      check(new TextDecoder().decode(list));
      pieces = isBracketed ? [{ bytes: elements, isKnown: true }] : [];
    }
    passed = new Map(pieces.map(({ bytes }) => [keyAt(bytes, 0), bytes]));
  };
}

type Piece = { bytes: Buffer; isKnown: boolean };

/** The pieces, joined by commas, are exactly `elements`. */
function cut(elements: Buffer, known: ReadonlyMap<string, Buffer>): Piece[] {
  const nextCut = (from: number) => elements.indexOf(BETWEEN, from) + 1 || elements.length;

  function knownEndAt(start: number): number | undefined {
    const piece = known.get(keyAt(elements, start));
    if (!piece) return undefined;
    const end = start + piece.length;
    return piece.equals(elements.subarray(start, end)) && nextCut(end - 1) === end
      ? end
      : undefined;
  }

  const pieces: Piece[] = [];
  for (let start = 0; start < elements.length; ) {
    const knownEnd = knownEndAt(start);
    let end = knownEnd ?? nextCut(start);
    const mayGrow = () => end < elements.length && end - start < PIECE_BYTES;
    while (!knownEnd && mayGrow() && !knownEndAt(end + 1)) end = nextCut(end);
    pieces.push({ bytes: elements.subarray(start, end), isKnown: knownEnd !== undefined });
    start = end + 1;
  }
  return pieces;
}

const keyAt = (bytes: Buffer, start: number) => bytes.toString("latin1", start, start + KEY_BYTES);
