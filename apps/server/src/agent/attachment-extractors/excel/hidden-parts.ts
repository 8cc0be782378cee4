// The rows and columns of a worksheet that are hidden, also by a filter.
import { xmlStartTagAttributes } from "../office/xml.ts";
import { columnLetters } from "./cell-places.ts";
import { listedRanges } from "./cell-ranges.ts";

/** As in "rows 3-7 9" and "columns K". */
export function hiddenParts(sheetXml: string): string[] {
  // Some programs give each row the attribute, and a large sheet has a million rows.
  if (!/\shidden="(?:1|true)"/.test(sheetXml)) return [];
  const isHidden = (tag: Map<string, string>) => /^(?:1|true)$/.test(tag.get("hidden") ?? "");
  const rows: [number, number][] = [];
  let row = 0;
  for (const tag of xmlStartTagAttributes(sheetXml, "row")) {
    row = Number(tag.get("r") ?? row + 1);
    if (!isHidden(tag)) continue;
    const last = rows.at(-1);
    if (last?.[1] === row - 1) last[1] = row;
    else rows.push([row, row]);
  }
  const columns = Array.from(xmlStartTagAttributes(sheetXml, "col"))
    .filter(isHidden)
    .map((tag) => [Number(tag.get("min")), Number(tag.get("max"))] as const);
  return [
    ...(rows.length > 0 ? [`rows ${rangesText(rows, String)}`] : []),
    ...(columns.length > 0 ? [`columns ${rangesText(columns, columnLetters)}`] : []),
  ];
}

const rangesText = (
  ranges: readonly (readonly [number, number])[],
  named: (number: number) => string,
): string =>
  listedRanges(ranges, ([first, last]) =>
    first === last ? named(first) : `${named(first)}-${named(last)}`,
  );
