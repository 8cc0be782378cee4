import { lacking } from "../api/objects.ts";
import type { ContentsFeature } from "./page.ts";

/** In inches. */
const PAPERS: Record<string, [number, number]> = { A4: [8.27, 11.69], Letter: [8.5, 11] };

export const printing: ContentsFeature = (page) => ({
  async printToPDF({ pageSize = "Letter", margins, ...options }) {
    const [paperWidth, paperHeight] = PAPERS[String(pageSize)] ?? [];
    if (!paperWidth || margins) throw lacking("margins, and papers other than A4 and Letter");
    const print = () => page.send("Page.printToPDF", { ...options, paperWidth, paperHeight });
    // On a busy machine the headless Chromium now and then fails a print, and gives no reason.
    const { data } = await print().catch((error: Error) => {
      if (page.trouble || !error.message.includes("Printing failed")) throw error;
      return print();
    });
    return Buffer.from(data, "base64");
  },
});
