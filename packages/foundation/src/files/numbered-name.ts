import { extname } from "node:path";
import { cutToBytes } from "../values/cut.ts";

const LONGEST_NAME_BYTES = 255;
/** What is longer after the last dot is no extension that a program would go by. */
const LONGEST_EXTENSION_BYTES = 32;

/**
 * The name to try when earlier ones are taken: "report.pdf" for 1, "report (2).pdf" for 2. What no
 * disk could hold is cut before the extension.
 */
export function numberedName(name: string, count: number, extension = extname(name)): string {
  const kept = Buffer.byteLength(extension) > LONGEST_EXTENSION_BYTES ? "" : extension;
  const ending = `${count === 1 ? "" : ` (${count})`}${kept}`;
  const stem = name.slice(0, name.length - kept.length);
  return cutToBytes(stem, LONGEST_NAME_BYTES - Buffer.byteLength(ending)) + ending;
}
