// What charts and SmartArt say. Each is a part of its own beside the slides or the document.
import type { OfficePackage } from "./package.ts";
import { scanRunningText } from "./running-text.ts";
import { firstXmlSpan, xmlAttributes, xmlBlockSpans, xmlText } from "./xml.ts";

/** One line for a part that is a chart or SmartArt, and none for any other. */
export function drawingLines(file: OfficePackage, part: string): string[] {
  if (/\/diagrams\/data\d*\.xml$/.test(part)) {
    return [`[diagram] ${paragraphsOf(file.read(part)).join("; ")}`];
  }
  if (!/\/charts\/chart\d*\.xml$/.test(part)) return [];
  const xml = file.read(part);
  const titles = Array.from(xmlBlockSpans(xml, "title"), ({ inner }) => paragraphsOf(inner));
  const series = Array.from(xmlBlockSpans(xml, "ser"), ({ inner }) => seriesText(inner));
  return [`[chart] ${[...titles.flat(), ...series].join("; ")}`];
}

export function paragraphsOf(xml: string): string[] {
  const paragraphs = [""];
  for (const event of scanRunningText(xml)) {
    if ("text" in event) paragraphs.push(paragraphs.pop() + event.text);
    else if (event.tag === "/p") paragraphs.push("");
  }
  return paragraphs.map((paragraph) => paragraph.trim()).filter(Boolean);
}

/** As in "Sales: Jan 10, Feb 20". */
function seriesText(xml: string): string {
  const name = [...pointsOf(xml, "tx").values()].join(" ");
  const labels = new Map([...pointsOf(xml, "cat"), ...pointsOf(xml, "xVal")]);
  const values = [...pointsOf(xml, "val"), ...pointsOf(xml, "yVal")];
  return `${name}: ${values.map(([at, value]) => `${labels.get(at) ?? ""} ${value}`.trim()).join(", ")}`;
}

/** The saved texts or numbers by their place. Of labels on several levels, the first is the nearest. */
function pointsOf(xml: string, name: string): Map<string | undefined, string> {
  const element = firstXmlSpan(xml, name)?.inner ?? "";
  const saved = firstXmlSpan(element, "lvl")?.inner ?? element;
  return new Map(
    Array.from(xmlBlockSpans(saved, "pt"), ({ attributes, inner }) => [
      xmlAttributes(attributes).get("idx"),
      xmlText(firstXmlSpan(inner, "v")?.inner ?? ""),
    ]),
  );
}
