/** What the model makes of attached files: the lines that stand for them, and images. */
import { type Message, textsOf } from "./chat-request.ts";

const SUMMARY_LINE = /^\d+ (?:more )?files? attached on turn .*$/gm;
const FILE_LINE = /^Attached file "([^"]*)": .*$/gm;
/** It follows its image's line, and the stand-in's own descriptions are one line long. */
const DESCRIPTION =
  /^(?:A description of the image follows\. .*\n|The image has no description\. )(.*)$/gm;

export const SHEET_LIST = "sheets.txt";

/** None of these is the member's own words. */
export const ABOUT_FILES = [SUMMARY_LINE, FILE_LINE, DESCRIPTION];

/**
 * For a message that gives no order: the orders that read its files, and what can be said without a
 * tool. `results` are the tool results so far, since a workbook's first one names its sheets' files.
 */
export function aboutAttachments(message: Message, results: string[]) {
  const text = textsOf(message).join("\n");
  const orders: string[] = [];
  const remarks = [...text.matchAll(DESCRIPTION)].map(([, description = ""]) => description);
  for (const [line, name] of text.matchAll(FILE_LINE)) {
    const copy = (/Text copy: (.+?) \((?:read|lists) /.exec(line) ??
      /Copy: (.+)\. Read it/.exec(line))?.[1];
    const told = /(?:Can't be read|Contents, not unpacked): .*?\.(?= Its text)/.exec(line)?.[0];
    if (told) remarks.push(`${name}: ${told}`);
    if (!copy) continue;
    const sheet = line.includes("(lists each sheet") && firstSheetIn(copy, results[orders.length]);
    orders.push(...[copy, sheet].filter(Boolean).map((path) => `read "${path}"`));
  }
  return { orders, remarks };
}

function firstSheetIn(listPath: string, list = "") {
  const folder = listPath.slice(0, -SHEET_LIST.length);
  const name = /[^\s/\\]+\.csv/.exec(list)?.[0];
  return name && folder + name;
}

/** The stand-in sees only an image's type, its size and, of a PNG, its width and height. */
export function aboutImage({ content }: Message): string | undefined {
  const image = Array.isArray(content) && content.find((part) => part?.type === "image_url");
  const [, type, data] = /^data:image\/(\w+);base64,(.*)$/s.exec(image?.image_url?.url) ?? [];
  if (!type || !data) return undefined;
  const bytes = Buffer.from(data, "base64");
  const isPng = type === "png" && bytes.length >= 24;
  const extent = isPng ? `, ${bytes.readUInt32BE(16)} by ${bytes.readUInt32BE(20)} pixels` : "";
  return `A ${type.toUpperCase()} image of ${bytes.length} bytes${extent}.`;
}
