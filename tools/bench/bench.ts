// `npm run bench` measures the built program against a reference that runs beside it.
// `npm run bench -- NAME` runs one group of rows.
import { execFileSync } from "node:child_process";
import { join } from "node:path";
import { measureAppImageCheck } from "./appimage.ts";
import { measureBrowser } from "./browser.ts";
import { measureChatList } from "./chat-list.ts";
import { measureCloud } from "./cloud.ts";
import { measureDesktop } from "./desktop.ts";
import { measureCatalog, measureUploads } from "./files.ts";
import { measureFirstWindow } from "./first-window.ts";
import { measureFirstWord } from "./first-word.ts";
import { measureGuards } from "./guards.ts";
import { cellsOf, type Line } from "./lines.ts";
import { measureLogScrub } from "./log.ts";
import { measureModelAnswer } from "./model-answer.ts";
import { measureMove } from "./move.ts";
import { measureNpmStart } from "./npm-start.ts";
import { measurePackagedWindow } from "./packaged-window.ts";
import { measurePages } from "./pages.ts";
import { measurePrintAndViews } from "./print-and-views.ts";
import { measureBesideStreams, measureEventDelay, measureRate } from "./proxy.ts";
import { measureRail } from "./rail.ts";
import { measureReading } from "./reading.ts";
import { measureScheduledTasks } from "./scheduled-tasks.ts";
import { measureSkills } from "./skills.ts";
import { measureMemory, measureStart } from "./start-and-memory.ts";
import { measureTelemetry } from "./telemetry.ts";
import { measureTerminal } from "./terminal.ts";
import { measurePauses, measureRest } from "./whole-app.ts";
import { measureWorkbook } from "./workbook.ts";
import { measureYear } from "./year.ts";

/**
 * Builds the program, runs the asked groups one after another and prints their lines as a table.
 * Names are checked before the build, so a typing error ends the run at once. Without names all
 * groups run, in the order of these keys. A group that throws is reported and the next one still
 * runs, but the process then ends with 1.
 */
const ROWS: Record<string, () => Promise<Line[]>> = {
  proxy: measureRate,
  events: measureEventDelay,
  model: measureModelAnswer,
  streams: measureBesideStreams,
  telemetry: measureTelemetry,
  start: measureStart,
  memory: measureMemory,
  desktop: measureDesktop,
  window: measureFirstWindow,
  packaged: measurePackagedWindow,
  "npm-start": measureNpmStart,
  "first-word": measureFirstWord,
  pauses: measurePauses,
  rest: measureRest,
  year: measureYear,
  cloud: measureCloud,
  chats: measureChatList,
  guards: measureGuards,
  workbook: measureWorkbook,
  move: measureMove,
  skills: measureSkills,
  pages: measurePages,
  uploads: measureUploads,
  catalog: measureCatalog,
  rail: measureRail,
  log: measureLogScrub,
  terminal: measureTerminal,
  tasks: measureScheduledTasks,
  browser: measureBrowser,
  reading: measureReading,
  print: measurePrintAndViews,
  appimage: measureAppImageCheck,
};
/**
 * Widths of the first four columns; the fifth has none and stays unpadded.
 */
const WIDTHS = [76, 36, 28, 14];

const asked = process.argv.slice(2);
/**
 * Looks at own keys alone, so a name such as "toString", which each object inherits, counts as
 * unknown too.
 */
const unknown = asked.filter((name) => !Object.hasOwn(ROWS, name));
if (unknown.length > 0) {
  console.error(`No such row: ${unknown.join(", ")}. There are: ${Object.keys(ROWS).join(", ")}.`);
  process.exit(1);
}
// Ending through process.exit lets exit listeners run, which a signal's default end would skip.
for (const signal of ["SIGINT", "SIGTERM"] as const) process.once(signal, () => process.exit(130));

// Runs to its end before anything is measured, and throws if the build fails, so no figures come
// from a stale program.
execFileSync(process.execPath, [join(import.meta.dirname, "../build/build.ts")], {
  stdio: "inherit",
});
print(["What", "Against", "Measured", "Aim", ""]);
for (const name of asked.length > 0 ? asked : Object.keys(ROWS)) {
  try {
    // A group's lines appear together once it is done. Awaiting each group keeps two of them from
    // slowing each other.
    for (const line of await ROWS[name]!()) print(cellsOf(line));
  } catch (error) {
    console.error(`The group "${name}" failed:`, error);
    // Sets the code without exiting, so the remaining groups get their turn.
    process.exitCode = 1;
  }
}

function print(cells: string[]): void {
  // Two spaces join the cells, so the second column starts after 76 + 2 = 78 characters. A longer
  // cell is not cut and pushes the rest of its row to the right.
  console.log(cells.map((cell, at) => cell.padEnd(WIDTHS[at] ?? 0)).join("  "));
}
