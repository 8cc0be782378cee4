// The engine takes every file for UTF-8. An edit of any other text would save each of its umlauts as a
// broken letter, also far from the edited line.
import { readFile, stat } from "node:fs/promises";
import { FILE_SESSION_MAX_FILE_BYTES } from "@ombrelay/types/limits";
import { textInUtf8 } from "../../agent/attachment-extractors/text-in-utf8.ts";
import { otherEncodingRefusal } from "./refusals.ts";
import { type Guard, judgePlaces } from "./tool-calls.ts";

/** The tools that keep what they don't change. */
const EDITS = ["edit", "apply_patch"];

export const guardEncoding: Guard = async (call) => {
  if (!EDITS.includes(call.tool)) return;
  await judgePlaces(call, call.written, async (file, path) => {
    // A missing file is made anew, and the engine has its own words for one that can't be read.
    const found = await stat(file).catch(() => undefined);
    if (!found?.isFile() || found.size > FILE_SESSION_MAX_FILE_BYTES) return;
    const bytes = await readFile(file).catch(() => undefined);
    if (bytes && textInUtf8(bytes)) throw new Error(otherEncodingRefusal(path));
  });
};
