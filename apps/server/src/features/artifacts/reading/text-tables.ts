// Turns tables into lines of cells between bars. A table is written when it closes.
import { type Cell, MAX_NESTING, type TextWriter } from "./text-writer.ts";
import { collapseWhitespace } from "./visible-text.ts";

type Row = { cells: string[]; isHeader: boolean };
type Table = {
  rows: Row[];
  row?: Row;
  cell?: Cell;
  isInHead: boolean;
  /** The size of its closed cells, as the writer counted them. */
  bytes: number;
};

const lineOf = (cells: string[]) => `| ${cells.join(" | ")} |`;

export function createTables(writer: TextWriter) {
  const open: Table[] = [];
  /** Tables nested too deep, whose rows and cells start nothing. */
  let ignored = 0;

  function closeCell(table: Table) {
    if (!table.cell) return;
    const { text } = table.cell;
    table.row?.cells.push(collapseWhitespace(text).trim().replaceAll("|", "\\|"));
    table.bytes += Buffer.byteLength(text);
    writer.cell = table.cell = undefined;
  }

  function closeRow(table: Table) {
    closeCell(table);
    if (table.row?.cells.length) table.rows.push(table.row);
    table.row = undefined;
  }

  function openCell(table: Table, isHeader: boolean) {
    closeCell(table);
    table.row ??= { cells: [], isHeader: table.isInHead };
    table.row.isHeader ||= isHeader;
    writer.cell = table.cell = { text: "" };
    writer.startAfresh();
  }

  function closeTable() {
    const table = open.pop();
    if (!table) return;
    closeRow(table);
    writer.cell = open.at(-1)?.cell;
    // The cells' text is counted again when its lines are written.
    writer.bytes -= table.bytes;
    const [first] = table.rows;
    if (!first) return;
    const lines = table.rows.map(({ cells }) => lineOf(cells));
    if (first.isHeader) lines.splice(1, 0, lineOf(first.cells.map(() => "---")));
    writer.oweBreaks(2);
    writer.write(lines.join("\n"));
    writer.oweBreaks(2);
  }

  return {
    openTable() {
      if (ignored > 0 || open.length === MAX_NESTING) {
        ignored++;
        return;
      }
      open.push({ rows: [], isInHead: false, bytes: 0 });
      writer.cell = undefined;
    },

    closeTable: () => (ignored > 0 ? void ignored-- : closeTable()),

    /** For the tags of sections, rows and cells. */
    handlePart(name: string, closing: boolean) {
      const table = open.at(-1);
      if (!table || ignored > 0) return;
      if (name === "td" || name === "th") {
        return closing ? closeCell(table) : openCell(table, name === "th");
      }
      closeRow(table);
      if (name !== "tr") table.isInHead = name === "thead" && !closing;
      else if (!closing) table.row = { cells: [], isHeader: table.isInHead };
    },

    closeAll() {
      while (open.length > 0) closeTable();
    },
  };
}
