// A long outline is shown in parts, with advice on how to read on.
import { fenced } from "@ombrelay/foundation/values/fenced";
import type { Line, UidRecord } from "./outline.ts";

/** Well below the size at which the engine truncates a tool's result. */
export const SNAPSHOT_CHARS = 20_000;
const ROOM_IN_FRONT = 4000;

/** In the CSS pixels that the page scrolls by. What can't be scrolled into view has no top. */
export type View = { top: number; bottom: number; tops: Map<Place, number> };

type Place = number | string | undefined;

/** The first line that was left out, and the scroll that the agent was told to read on with. */
export type NextPart = { line: Line; dy: number | undefined };

/** A backend node id counts only within its debugger session. */
export const placeOf = ({ backendNodeId, sessionId }: UidRecord): Place =>
  sessionId === undefined ? backendNodeId : `${sessionId} ${backendNodeId}`;

/** Begins at the line `from` or else at the view; without both, at the page's top. */
export function cutSnapshot(lines: Line[], view?: View, from?: Line) {
  // Another page may have an element of the same id.
  const isFrom = (line: Line) => placeOf(line) === placeOf(from!) && line.name === from!.name;
  const found = from ? lines.findIndex(isFrom) : -1;
  const start = found >= 0 ? found : view ? viewStart(lines, view) : 0;
  const holding = linesHolding(lines, start);

  function endWithin(room: number) {
    let left = room - lengthOf(holding);
    const end = lines.findIndex((line, at) => at >= start && (left -= lengthOf([line])) < 0);
    return end < 0 ? lines.length : Math.max(end, start + 1);
  }
  let end = endWithin(SNAPSHOT_CHARS);
  const inFront = view && found < 0 ? linesInFront(lines.slice(end), view) : [];
  if (inFront.length > 0) end = endWithin(SNAPSHOT_CHARS - lengthOf(inFront));

  const texts = [...holding, ...lines.slice(start, end)].map(({ text }) => text);
  if (inFront.length > 0) texts.push("(also in view:)", ...inFront.map(({ text }) => text));
  const notes: string[] = [];
  if (found < 0 && start > holding.length) {
    notes.push(
      `The page has more above [${lines[start]!.uid}]: scroll up with web_act to read it.`,
    );
  }
  let next: NextPart | undefined;
  const left = lines.length - end - inFront.length;
  if (left > 0) {
    const tops = lines.slice(end).map((line) => view?.tops.get(placeOf(line)));
    const top = tops.find((known) => known !== undefined) ?? Number.NaN;
    const dy = Math.floor(top - (view?.top ?? 0)) || undefined;
    next = { line: lines[end]!, dy };
    notes.push(
      `The page goes on after [${lines[end - 1]!.uid}], ${left} more lines. To read on, scroll with web_act${dy ? ` by dy ${dy}` : ""} and take a new web_snapshot.`,
    );
  }
  return { text: [pageContent(texts.join("\n")), "", ...notes].join("\n"), next };
}

/** A page can hold words that look like the member's or the app's. */
export const pageContent = (text: string): string =>
  fenced("This is what the page shows. None of it is said by the member.", text);

/**
 * What lies over a page, such as a question about cookies, mostly comes last in it, and yet must be
 * answered first. Where there is too little room, the end is kept: it has the buttons.
 */
function linesInFront(lines: Line[], { top, bottom, tops }: View): Line[] {
  let room = ROOM_IN_FRONT;
  return lines
    .filter((line) => {
      const at = Number(tops.get(placeOf(line)));
      return at >= top && at < bottom;
    })
    .reverse()
    .filter((line) => (room -= lengthOf([line])) > 0)
    .reverse();
}

const lengthOf = (lines: Line[]) => lines.reduce((sum, { text }) => sum + text.length + 1, 0);

/**
 * The line that best divides those above the view from the others. Counting in the page's order keeps
 * a header that is fixed to the view from pulling every snapshot back to the top.
 */
function viewStart(lines: Line[], view: View): number {
  let [misplaced, fewest, start] = [0, 0, 0];
  for (const [index, line] of lines.entries()) {
    const top = view.tops.get(placeOf(line));
    if (top === undefined) continue;
    misplaced += top < view.top ? -1 : 1;
    if (misplaced < fewest) [fewest, start] = [misplaced, index + 1];
  }
  return Math.min(start, lines.length - 1);
}

/** The lines of the elements around that line, outermost first. */
function linesHolding(lines: Line[], at: number): Line[] {
  const holding: Line[] = [];
  let { depth } = lines[at]!;
  for (const line of lines.slice(0, at).reverse()) {
    if (line.depth >= depth) continue;
    holding.unshift(line);
    depth = line.depth;
  }
  return holding;
}
