// Collects a page's text. Breaks and spaces are only owed until more text follows, so that empty
// elements leave no gaps.
import { collapseWhitespace, stripInvisible } from "./visible-text.ts";

/** Deeper tables, quotations and lists are read as the one they sit in. */
export const MAX_NESTING = 6;

/** Text that is written somewhere other than the output: a table's cell. */
export type Cell = { text: string };

/** Most text of a page needs neither stripping nor collapsing. */
const NEEDS_CLEANING = /[^ -~]| {2}/;

export type TextWriter = ReturnType<typeof createTextWriter>;

export function createTextWriter() {
  const output: Cell = { text: "" };
  let owedBreaks = 0;
  let owesSpace = false;
  let atLineStart = true;

  function emit(piece: string) {
    if (piece === "") return;
    (writer.cell ?? output).text += piece;
    writer.bytes += Buffer.byteLength(piece);
    writer.emitted++;
  }

  function write(piece: string) {
    if (owedBreaks > 0 && (writer.cell || output.text !== "")) {
      emit(owedBreaks === 1 ? "\n" : "\n\n");
      atLineStart = true;
      owesSpace = false;
    }
    owedBreaks = 0;
    if (atLineStart) {
      emit("> ".repeat(Math.min(writer.quotations, MAX_NESTING)) + writer.prefix);
      writer.prefix = "";
      atLineStart = false;
    }
    emit(piece);
  }

  function addFlowing(text: string) {
    const spaced = NEEDS_CLEANING.test(text) ? collapseWhitespace(stripInvisible(text)) : text;
    const words = spaced.trim();
    if (words === "") {
      owesSpace ||= !atLineStart;
      return;
    }
    const isSpaced = (owesSpace || spaced[0] === " ") && !atLineStart && owedBreaks === 0;
    write(isSpaced ? ` ${words}` : words);
    owesSpace = spaced.endsWith(" ");
  }

  function addPreformatted(text: string) {
    const visible = stripInvisible(text);
    if (visible !== "") write(visible.replace(/\r\n?/g, "\n"));
  }

  const writer = {
    /** The UTF-8 size of the text so far, that of open tables included. */
    bytes: 0,
    /** Grows with every piece of text. */
    emitted: 0,
    /** Takes the text while it is set. */
    cell: undefined as Cell | undefined,
    /** The marker of a heading or list item, for the start of the next line. */
    prefix: "",
    quotations: 0,
    preformatted: 0,

    write,
    /** Adds text whose character references are decoded already. */
    add: (text: string): void =>
      writer.preformatted > 0 ? addPreformatted(text) : addFlowing(text),
    oweBreaks(count: 1 | 2) {
      owedBreaks = Math.max(owedBreaks, count);
    },
    oweOneMoreBreak() {
      owedBreaks = Math.min(owedBreaks + 1, 2);
    },
    /** Forgets what is owed, as at the start of a cell. */
    startAfresh() {
      owedBreaks = 0;
      owesSpace = false;
      atLineStart = true;
    },
    text: () => output.text,
  };
  return writer;
}
