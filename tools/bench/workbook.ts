/*
 * Times the server's reading of a large Excel workbook beside exceljs loading the same one. The
 * workbook is made once in memory before the rounds, so neither its making nor any disk is in the
 * times. Its 20,000 rows of ten columns are the 200,000 cells that the row speaks of.
 */
import ExcelJS from "exceljs";
import { extractWorkbook } from "../../apps/server/src/agent/attachment-extractors/excel/workbook.ts";
import type { Line } from "./lines.ts";
import { compare, timed } from "./measuring.ts";

const ROWS = 20_000;

export async function measureWorkbook(): Promise<Line[]> {
  const file = await makeWorkbook();
  const { ratio, ours, theirs } = await compare(
    5,
    () => timed(() => extractWorkbook(new Uint8Array(file))),
    () => timed(() => new ExcelJS.Workbook().xlsx.load(file)),
  );
  return [
    {
      what: "time to read a workbook of 200,000 cells",
      against: "exceljs loading it",
      value: ratio,
      aim: { atMost: 0.6 },
      from: `${ours.toFixed(0)} / ${theirs.toFixed(0)} ms`,
    },
  ];
}

/** Ten columns as in a list of orders: texts, a date, numbers and a formula. */
export function makeWorkbook(title = "Orders") {
  const workbook = new ExcelJS.Workbook();
  workbook.title = title;
  const sheet = workbook.addWorksheet("Orders");
  for (let row = 1; row <= ROWS; row++) {
    const texts = [`Order ${row}`, `Customer ${row % 700}`, `Town ${row % 40}`];
    // Days past the end of the month roll over: row 40 is 9 February 2020, and row 2000, as day 0,
    // is 31 December 2019.
    const date = new Date(Date.UTC(2020, 0, row % 2000));
    const [count, price] = [row % 17, (row % 991) / 4];
    // F and G are the count and the price in the row below, so moving a column means changing the
    // formula. exceljs doesn't calculate, so the result is stored with it: 1 * 4.5 = 4.5 in row
    // 18.
    const total = { formula: `F${row}*G${row}`, result: count * price };
    sheet.addRow([row, ...texts, date, count, price, total, row % 2 === 0, row / 7]);
  }
  return workbook.xlsx.writeBuffer();
}
