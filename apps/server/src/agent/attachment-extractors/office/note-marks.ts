// Ties a Word file's footnotes, endnotes and comments to the places in the text that they are about.
import { xmlAttributes } from "./xml.ts";

const NOTE = /<(?:\w+:)?(footnote|endnote|comment)\b([^<>]*)>/;

export type NoteMarks = ReturnType<typeof createNoteMarks>;

export function createNoteMarks() {
  const numbers = {
    footnote: new Map<string | undefined, number>(),
    endnote: new Map<string | undefined, number>(),
    comment: new Map<string | undefined, number>(),
  };

  return {
    /** As in "[footnote 2]", counted as Word counts; empty for a tag that refers to no note. */
    at(tag: string, attributes: string): string {
      const kind = /^(footnote|endnote|comment)Reference$/.exec(tag)?.[1] as keyof typeof numbers;
      if (!kind) return "";
      const known = numbers[kind];
      const id = xmlAttributes(attributes).get("w:id");
      if (!known.has(id)) known.set(id, known.size + 1);
      return `[${kind} ${known.get(id)}]`;
    },

    /**
     * What to put before the note in `xml`. Undefined for a footnote or an endnote that the text no
     * longer refers to, which no page shows.
     */
    before(xml: string): string | undefined {
      const [, kind, attributes = ""] = NOTE.exec(xml) ?? [];
      if (!kind) return "";
      const found = xmlAttributes(attributes);
      const number = numbers[kind as keyof typeof numbers].get(found.get("w:id"));
      if (!number) return kind === "comment" ? "" : undefined;
      const author = found.get("w:author");
      return `[${kind} ${number}${author ? `, ${author}` : ""}] `;
    },
  };
}
