/*
 * Prints a page to PDF in Chromium and returns the decoded bytes. A paper missing from the table
 * yields no width, and is refused with an error, just as margins are.
 */
import { lacking } from "../api/objects.ts";
import type { ContentsFeature } from "./page.ts";

/** In inches. */
const PAPERS: Record<string, [number, number]> = { A4: [8.27, 11.69], Letter: [8.5, 11] };

export const printing: ContentsFeature = (page) => ({
  async printToPDF({ pageSize = "Letter", margins, ...options }) {
    const [paperWidth, paperHeight] = PAPERS[String(pageSize)] ?? [];
    if (!paperWidth || margins) throw lacking("margins, and papers other than A4 and Letter");
    const { data } = await page.send("Page.printToPDF", { ...options, paperWidth, paperHeight });
    return Buffer.from(data, "base64");
  },
});
