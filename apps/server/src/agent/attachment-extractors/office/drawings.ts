// What charts and SmartArt say. Each is a part of its own beside the slides or the document.
import { cellFormatOf } from "../excel/cell-styles.ts";
import { shownNumber } from "../excel/cell-values.ts";
import type { OfficePackage } from "./package.ts";
import { scanRunningText } from "./running-text.ts";
import {
  firstXmlAttribute,
  firstXmlSpan,
  firstXmlText,
  xmlAttributes,
  xmlBlockSpans,
  xmlText,
} from "./xml.ts";

/** One line for a part that is a chart or SmartArt, and none for any other. */
export function drawingLines(file: OfficePackage, part: string): string[] {
  if (/\/diagrams\/data\d*\.xml$/.test(part)) {
    return [`[diagram] ${paragraphsOf(file.read(part)).join("; ")}`];
  }
  if (!/\/charts\/chart\d*\.xml$/.test(part)) return [];
  const xml = file.read(part);
  const date1904 = /^(?:1|true)$/.test(firstXmlAttribute(xml, "date1904", "val") ?? "");
  const titles = Array.from(xmlBlockSpans(xml, "title"), ({ inner }) => paragraphsOf(inner));
  const series = Array.from(xmlBlockSpans(xml, "ser"), ({ inner }) => seriesText(inner, date1904));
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
function seriesText(xml: string, date1904: boolean): string {
  const points = (name: string) => pointsOf(firstXmlSpan(xml, name)?.inner ?? "", date1904);
  const name = [...points("tx").values()].join(" ");
  const labels = new Map([...points("cat"), ...points("xVal")]);
  const values = [...points("val"), ...points("yVal")];
  return `${name}: ${values.map(([at, value]) => `${labels.get(at) ?? ""} ${value}`.trim()).join(", ")}`;
}

/** Each goes over all labels, and a file may name thousands. */
const MAX_LEVELS = 5;

/** The saved texts or numbers by their place. */
function pointsOf(element: string, date1904: boolean): Map<string | undefined, string> {
  // Only saved numbers have one: a chart's months are often dates.
  const code = firstXmlText(element, "formatCode");
  const format = code === undefined ? undefined : cellFormatOf(code);
  const pointsIn = (saved: string) =>
    new Map(
      Array.from(xmlBlockSpans(saved, "pt"), ({ attributes, inner }) => {
        const text = xmlText(firstXmlSpan(inner, "v")?.inner ?? "");
        const shown = code === undefined ? text : shownNumber(text, date1904, format);
        return [xmlAttributes(attributes).get("idx"), shown];
      }),
    );
  const [points, ...groups] = Array.from(
    xmlBlockSpans(element, "lvl").take(MAX_LEVELS),
    ({ inner }) => pointsIn(inner),
  );
  if (!points) return pointsIn(element);
  // Only the first label of a year has the year.
  for (const group of groups) {
    let name = "";
    for (const [at, text] of points) {
      name = group.get(at) ?? name;
      points.set(at, `${name} ${text}`.trim());
    }
  }
  return points;
}
