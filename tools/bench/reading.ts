// An artifact's HTML to text, on the manuals that are installed on the system.
import { glob, readFile } from "node:fs/promises";
import { MIB } from "@ombrelay/foundation/values/amounts";
import { parse } from "parse5";
import { htmlToText } from "../../apps/server/src/features/artifacts/reading/html-to-text.ts";
import { READ_CAP_BYTES } from "../../apps/server/src/features/artifacts/reading/read-artifact.ts";
import type { Line } from "./lines.ts";
import { asRatioOfTimes, compare, timed } from "./measuring.ts";

const MANUALS = "/usr/share/doc/**/*.html";

export async function measureReading(): Promise<Line[]> {
  const page = await readManuals();
  if (!page) {
    console.warn(`The reading rows are left out: ${MANUALS} holds less than 1 MB.`);
    return [];
  }
  // Decoded from bytes, as a page from the cloud is; a repeated string would be a lazy one.
  const large = Buffer.alloc(25 * MIB, page).toString();
  const capped = (html: string) => () => htmlToText(html, { maxBytes: READ_CAP_BYTES });

  const lines: Line[] = [];
  for (const [what, against, ours, theirs, atMost] of [
    ["1 MB of manuals to text", "parse5's parse", () => htmlToText(page), () => parse(page), 0.5],
    ["a page of 25 MiB to text, under the cap", "one of 1 MB", capped(large), capped(page), 1.5],
  ] as const) {
    const times = await compare(
      15,
      () => timed(ours),
      () => timed(theirs),
    );
    lines.push({ what, against, ...asRatioOfTimes(times), aim: { atMost } });
  }
  return lines;
}

async function readManuals(): Promise<string | undefined> {
  const files: Buffer[] = [];
  let size = 0;
  for (const path of (await Array.fromAsync(glob(MANUALS))).sort()) {
    // Packages leave links to manuals that aren't installed.
    const bytes = await readFile(path).catch(() => Buffer.alloc(0));
    files.push(bytes);
    size += bytes.length;
    if (size >= 1e6) return Buffer.concat(files, 1e6).toString();
  }
}
