// Parses a stream of server-sent events incrementally and yields the events' data.
import { bufferOf } from "@ombrelay/foundation/values/bytes";

const LINE_FEED = 10;
const CARRIAGE_RETURN = 13;
const DATA = Buffer.from("data:");
const EVENT = Buffer.from("event:");

/** No engine event is that long, and what is held of an unfinished one must stay bounded. */
const LONGEST_EVENT_BYTES = 1_000_000;

/** Feed this at the end of a stream to flush a last event that lacks its blank line. */
export const EVENT_END = Buffer.from("\n\n");

export const isEventStream = ({ headers }: Pick<Response, "headers">): boolean =>
  headers.get("content-type")?.toLowerCase().includes("text/event-stream") ?? false;

type SplitOptions = {
  /** A longer event is left out. */
  longest?: number;
  /** Tests a run of whole events. When it returns false they are skipped without being decoded. */
  mayMatter?(events: Buffer): boolean;
};

/**
 * Takes the stream chunk by chunk and calls `onData` with each finished event's data and name.
 * Lines are found in the bytes, so that a character split between two chunks is whole when it is
 * decoded.
 */
export function createEventSplitter(
  onData: (data: string, name: string) => void,
  { longest = LONGEST_EVENT_BYTES, mayMatter }: SplitOptions = {},
) {
  let data: string[] = [];
  let name = "";
  let cutLine: Buffer[] = []; // the start of a line whose end hasn't come yet
  let held = 0;

  const takeLine = (line: Buffer) => {
    const end = line.at(-1) === CARRIAGE_RETURN ? line.length - 1 : line.length;
    if (end === 0) {
      const finished = held <= longest && data.length > 0 ? data.join("\n") : undefined;
      const finishedName = name;
      data = [];
      name = "";
      held = 0;
      if (finished !== undefined) onData(finished, finishedName);
    } else if (held <= longest && line.subarray(0, DATA.length).equals(DATA)) {
      data.push(line.toString("utf8", DATA.length, end).trimStart());
    } else if (held <= longest && line.subarray(0, EVENT.length).equals(EVENT)) {
      name = line.toString("utf8", EVENT.length, end).trimStart();
    }
  };

  return (chunk: Uint8Array): void => {
    const bytes = bufferOf(chunk);
    let start = 0;
    let test = mayMatter;
    while (start < bytes.length) {
      // Once for each chunk, as soon as no event is half read.
      if (test && held === 0) {
        const last = bytes.lastIndexOf(EVENT_END);
        if (last >= start && !test(bytes.subarray(start, last))) start = last + EVENT_END.length;
        test = undefined;
      }
      const end = bytes.indexOf(LINE_FEED, start);
      if (end < 0) break;
      const rest = bytes.subarray(start, end);
      held += rest.length;
      const line = cutLine.length > 0 ? Buffer.concat([...cutLine, rest]) : rest;
      cutLine = [];
      takeLine(line);
      start = end + 1;
    }
    if (start === bytes.length) return;
    held += bytes.length - start;
    // An oversized event is dropped, but its line breaks are still needed to find its end.
    if (held <= longest) cutLine.push(Buffer.from(bytes.subarray(start)));
    else cutLine = [bytes.subarray(-1)];
  };
}

/** The data of each event in a response's body, until the body ends. */
export async function* eventsOf(body: AsyncIterable<Uint8Array>): AsyncGenerator<string> {
  let waiting: string[] = [];
  const take = createEventSplitter((data) => waiting.push(data));
  for await (const chunk of body) {
    take(chunk);
    const arrived = waiting;
    waiting = [];
    yield* arrived;
  }
}
