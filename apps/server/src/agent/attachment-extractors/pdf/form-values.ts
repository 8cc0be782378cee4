// What was filled into a page's form, typed onto the page, struck out or remarked there.
import { type Piece, placeAlongLine } from "./pieces.ts";
import { isRightToLeft } from "./reading-order.ts";

/** What the library says of a form's field, or of what was typed onto the page or marked there. */
export type Annotation = {
  subtype: string;
  annotationFlags: number;
  /** Left, bottom, right and top. */
  rect: [number, number, number, number];
  contentsObj?: { str: string };
  /** Who wrote it. */
  titleObj?: { str: string };
  /** The page's own words under a mark. */
  overlaidText?: string;
  fieldValue?: string | string[] | null;
  options?: { exportValue: string; displayValue: string }[];
  password?: boolean;
  checkBox?: boolean;
  exportValue?: string;
  radioButton?: boolean;
  /** Null for a button that was never drawn. */
  buttonValue?: string | null;
  pushButton?: boolean;
};

const HIDDEN_OR_NOT_VIEWED = 2 | 32;
/** What is read as the page's own text, the window that shows a remark, and a link's description. */
const NO_REMARK = /^(?:FreeText|Widget|Popup|Link)$/;
/** More than a page can measure. */
const FAR = 100_000;

/** Each value goes beside its label. The field's own name often says nothing, as in "Text 12". */
export function withFieldValues(pieces: Piece[], annotations: Annotation[], turn: number): Piece[] {
  const fields = annotations
    .map(({ rect, ...field }) => ({ rect, str: shownValue(field) }))
    .filter(({ str }) => str)
    .map(({ rect, str }) => ({ rect: rectAlongLines(rect, turn), str: ` ${str} ` }))
    .sort((a, b) => a.rect[0] - b.rect[0]);
  if (fields.length === 0) return pieces;
  // In Arabic and Hebrew the label stands to the right, as in a mirror.
  const isMirrored = isRightToLeft(pieces);
  const labels = isMirrored
    ? pieces.map((piece) => ({ ...piece, x: -piece.x - piece.width }))
    : pieces;
  const values = (isMirrored ? fields.reverse() : fields).map(({ rect, str }) => {
    const [left, bottom, right, top] = rect;
    const place = placeOf(isMirrored ? [-right, bottom, -left, top] : rect, labels);
    return { rect, str, place };
  });
  const byPlace = Map.groupBy(values, ({ place }) => place);
  const at = (place: number) =>
    (byPlace.get(place) ?? []).map(({ rect: [left, bottom, right], str }) => {
      return { str, x: left, y: bottom, width: right - left, height: 0 };
    });
  return [...pieces.flatMap((piece, place) => [...at(place), piece]), ...at(pieces.length)];
}

/**
 * Gives what was struck out or remarked with a PDF program, each below the last line that it is about: within
 * the line, a note would push a table's amounts out of their columns.
 */
export function withRemarks(lines: Piece[][], annotations: Annotation[], turn: number) {
  const notes = annotations.flatMap(({ rect, ...annotation }) => {
    const remarks = remarksOf(annotation);
    if (remarks.length === 0) return [];
    const [x, bottom, right, top] = rectAlongLines(rect, turn);
    const lastWith = (isMeant: (piece: Piece) => boolean) =>
      lines.findLastIndex((line) =>
        line.some((piece) => {
          const middle = piece.y + piece.height / 2;
          return piece.str.trim() && middle > bottom && middle < top && isMeant(piece);
        }),
      );
    const marked = lastWith((piece) => piece.x <= right && piece.x + piece.width >= x);
    // Remarks also stand in the margin.
    const place = marked < 0 ? lastWith(() => true) : marked;
    return remarks.map((str) => ({
      place,
      line: [{ str, x, y: bottom, width: 0, height: 0 }],
    }));
  });
  const below = (at: number) => notes.filter(({ place }) => place === at).map(({ line }) => line);
  return [...lines.flatMap((line, at) => [line, ...below(at)]), ...below(-1)];
}

/** The pen that replaces words strikes them out, and inserts the new ones. */
function remarksOf(annotation: Omit<Annotation, "rect">): string[] {
  const { subtype, annotationFlags, overlaidText = "", contentsObj, titleObj } = annotation;
  if (annotationFlags & HIDDEN_OR_NOT_VIEWED || NO_REMARK.test(subtype)) return [];
  const [words, remark, author] = [overlaidText, contentsObj?.str ?? "", titleObj?.str ?? ""].map(
    (text) => text.replace(/\s+/g, " ").trim(),
  );
  const kind = subtype === "Caret" ? "to insert" : "comment";
  return [
    ...(subtype === "StrikeOut" && words ? [`[struck out: ${words}]`] : []),
    // Some programs copy the marked words into the remark.
    ...(remark && remark !== words ? [`[${kind}${author && `, ${author}`}] ${remark}`] : []),
  ];
}

/** After the text to the left, else before that to the right, else after the nearest above. */
function placeOf([left, bottom, right, top]: Annotation["rect"], pieces: Piece[]): number {
  let nearest = { distance: Number.POSITIVE_INFINITY, place: pieces.length };
  for (const [at, { str, x, y, width, height }] of pieces.entries()) {
    const middle = y + height / 2;
    if (middle < bottom || !str.trim()) continue;
    const isAbove = middle > top;
    const isRight = !isAbove && x > left;
    const gap = Math.max(0, left - x - width, x - right);
    const distance = gap + (isAbove ? 2 * FAR + middle - top : isRight ? FAR : 0);
    if (distance < nearest.distance) nearest = { distance, place: isRight ? at : at + 1 };
  }
  return nearest.place;
}

function shownValue(field: Omit<Annotation, "rect">): string | undefined {
  if (field.annotationFlags & HIDDEN_OR_NOT_VIEWED) return undefined;
  if (field.subtype === "FreeText") return field.contentsObj?.str;
  if (field.subtype !== "Widget" || field.password || field.pushButton) return undefined;
  if (field.checkBox || field.radioButton) {
    const chosen = field.exportValue ?? field.buttonValue;
    return chosen && field.fieldValue === chosen ? "[x]" : "[ ]";
  }
  const values = [field.fieldValue ?? []].flat();
  return values.map((value) => displayed(value, field.options)).join(", ");
}

const displayed = (value: string, options: Annotation["options"]) =>
  options?.find(({ exportValue }) => exportValue === value)?.displayValue ?? value;

/** `turn` is by how many degrees the page is turned clockwise when it is shown, and its lines with it. */
function rectAlongLines(
  [left, bottom, right, top]: Annotation["rect"],
  turn: number,
): Annotation["rect"] {
  const [a, b] = [Math.cos((turn * Math.PI) / 180), Math.sin((turn * Math.PI) / 180)];
  const one = placeAlongLine([a, b, 0, 0, left, bottom]);
  const other = placeAlongLine([a, b, 0, 0, right, top]);
  return [
    Math.min(one.x, other.x),
    Math.min(one.y, other.y),
    Math.max(one.x, other.x),
    Math.max(one.y, other.y),
  ];
}
