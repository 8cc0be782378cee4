// Makes somebody else's text fit for the model. JavaScript's `\s` and `trim` know exactly the
// whitespace that a page's text collapses, so they are used for it throughout this folder.
import { cutAt } from "@ombrelay/foundation/values/cut";

/** A reader can't see these but a model can, so a page could speak behind the reader's back. */
const INVISIBLE =
  /[\0-\x08\v\f\x0e-\x1f\x7f\xad\u200b\u2060-\u2064\u202a-\u202e\u2066-\u2069\ufeff]|\udb40[\udc00-\udc7f]/g;

export function stripInvisible(text: string): string {
  const stripped = text.replace(INVISIBLE, "");
  // A removal can bring two stray surrogates together into an invisible character.
  return stripped.length === text.length || !stripped.includes("\udb40")
    ? stripped
    : text.toWellFormed().replace(INVISIBLE, "");
}

/** Turns each run of whitespace into one space. A single space isn't matched, which saves most of the work. */
export const collapseWhitespace = (text: string): string => text.replace(/\s{2,}|[^\S ]/g, " ");

/** The visible text on one line of at most `limit` code units; empty for anything but a string. */
export function oneLine(value: unknown, limit = 200): string {
  const line = typeof value === "string" ? collapseWhitespace(stripInvisible(value)).trim() : "";
  return line.length > limit ? `${cutAt(line, limit - 1)}…` : line;
}
