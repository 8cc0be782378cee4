// Lays the text of a Word or PowerPoint part out as lines.

/** The most that Word allows a table. */
const MAX_COLUMNS = 63;

/**
 * A paragraph is a line, and so is a table's row, with a tab between its cells: an empty cell keeps
 * its place. In a row with longer cells each paragraph is a line, after a tab for each cell before it.
 */
export function createLines() {
  let lines: string[] = [];
  let row: { column: number; paragraph: string }[] = [];
  let column = 0;
  let cellWidth = 1;

  function endRow() {
    const hasShortCells =
      new Set(row.map((cell) => cell.column)).size === row.length &&
      !row.some((cell) => cell.paragraph.includes("\n"));
    if (hasShortCells && row.length > 0) {
      const cells: string[] = [];
      for (const cell of row) cells[cell.column] = cell.paragraph;
      lines.push(cells.join("\t"));
    } else {
      for (const cell of row) {
        const tabs = "\t".repeat(cell.column);
        lines.push(tabs + cell.paragraph.replaceAll("\n", `\n${tabs}`));
      }
    }
    row = [];
  }

  return {
    add(paragraph: string) {
      if (paragraph) row.push({ column, paragraph });
    },
    /** Follows the tags that make up a table. */
    pass(tag: string, attributes: string) {
      if (tag === "tr" || tag === "/tr") {
        endRow();
        column = 0;
      } else if (tag === "gridSpan") {
        cellWidth = Number(/val="(\d+)"/.exec(attributes)?.[1] ?? 1);
      } else if (tag === "/tc") {
        column = Math.min(column + cellWidth, MAX_COLUMNS);
        cellWidth = 1;
      }
    },
    /** Returns the lines since the last call. */
    take(): string[] {
      endRow();
      const taken = lines;
      lines = [];
      return taken;
    },
  };
}
