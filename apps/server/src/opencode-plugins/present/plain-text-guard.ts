// The engine takes every file for text in UTF-8. The agent reads a document as text, but one that it
// writes back is no document any more; and an edit of a text in another encoding would save each of
// its umlauts as a broken letter, also far from the edited line.
import {
  looksLikeText,
  otherEncodingOf,
  textInUtf8,
} from "@ombrelay/foundation/values/text-in-utf8";
import { MAX_ATTACHMENT_BYTES } from "@ombrelay/types/limits";
import { kindOf } from "../../agent/attachment-extractors/copies/kinds.ts";
import { noPlainTextRefusal, otherEncodingRefusal } from "../folder-guards/refusals.ts";
import { type Guard, judgePlaces, WRITE_TOOLS } from "../folder-guards/tool-calls.ts";

/** Other programs' texts may end in ".msg", and a mail in ".eml" is text. */
const NEVER_TEXT = ["docx", "xlsx", "pptx", "pdf"];

export const guardPlainText: Guard = async (call) => {
  if (!WRITE_TOOLS.includes(call.tool)) return;
  const changed = call.written.filter((path) => !call.gone.includes(path));
  await judgePlaces(call, changed, async (file, path) => {
    if (NEVER_TEXT.includes(kindOf(path) ?? "")) throw new Error(noPlainTextRefusal(path));
    // A missing file is made anew, and the engine has its own words for one that can't be read.
    const found = await call.fileAt(file);
    if (!found?.isFile || found.size > MAX_ATTACHMENT_BYTES) return;
    const bytes = await found.read();
    if (!bytes) return;
    const otherEncoding = textInUtf8(bytes) && otherEncodingOf(bytes);
    if (!otherEncoding && !looksLikeText(bytes)) throw new Error(noPlainTextRefusal(path));
    // A write replaces the whole file, with nothing left to break.
    if (otherEncoding && call.tool !== "write") {
      throw new Error(otherEncodingRefusal(path, otherEncoding));
    }
  });
};
