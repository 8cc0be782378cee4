// Filters records by level: between a record and its queue, and between a queue and its exporter.
import { type LevelSource, lowerLevel, type TelemetryLevel } from "./levels.ts";
import { type LogRecord, WARN } from "./log-records.ts";
import type { BoundedQueue, Exporter } from "./queue.ts";
import type { Span, SpanQueue } from "./spans.ts";

/** Marks spans too common to be worth sending while all goes well. */
export const ROUTINE_ATTRIBUTE = "brivane.routine";
const LEVEL_ATTRIBUTE = "brivane.telemetry.level";
/** How many spans a trail holds, and how many ids it waits for. */
const TRAIL = 1000;

/** At "errors" only what failed goes out, with the spans that led to it. */
export function gateSpans(queue: BoundedQueue<Span>, level: LevelSource): SpanQueue {
  const throughTrail = errorTrail(queue.push);
  return {
    ...queue,
    started(span) {
      span.attributes[LEVEL_ATTRIBUTE] = level();
    },
    push(span) {
      const current = level();
      if (current === "off") return;
      const isRoutine = span.attributes[ROUTINE_ATTRIBUTE] === true;
      if (current === "errors" || isRoutine || span.failed) throughTrail(span);
      else queue.push(span);
    },
  };
}

/** Holds ended spans until an error in a descendant needs them, and passes errors on at once. */
export function errorTrail(passOn: (span: Span) => void): (span: Span) => void {
  // A ring, searched only after an error. Every GET passes here, and a map that changes so often
  // keeps the garbage collector busier than the rest of the request's span does.
  const held: (Span | undefined)[] = [];
  let next = 0;
  const wanted = new Set<string>();

  function bringAncestors(span: Span): void {
    let id = span.parent?.spanId;
    while (id && !wanted.has(id)) {
      wanted.add(id);
      const at = held.findIndex((one) => one?.spanId === id);
      const ancestor = held[at];
      // The ancestor is still running, evicted or remote. It is exported when it ends here, if
      // ever.
      if (!ancestor) break;
      held[at] = undefined;
      passOn(ancestor);
      id = ancestor.parent?.spanId;
    }
    forgetOldest(wanted);
  }

  return (span) => {
    if (span.failed || wanted.has(span.spanId)) {
      passOn(span);
      bringAncestors(span);
    } else {
      held[next] = span;
      next = (next + 1) % TRAIL;
    }
  };
}

function forgetOldest(entries: Set<string>): void {
  if (entries.size <= TRAIL) return;
  for (const id of entries.keys()) {
    entries.delete(id);
    if (entries.size <= TRAIL) return;
  }
}

export function gateLogs(
  queue: BoundedQueue<LogRecord>,
  level: LevelSource,
): BoundedQueue<LogRecord> {
  return {
    ...queue,
    push(record) {
      const current = level();
      if (current === "off" || (current === "errors" && record.severity < WARN)) return;
      record.attributes[LEVEL_ATTRIBUTE] = current;
      queue.push(record);
    },
  };
}

/** Below the lowest level, a batch is thrown away and counts as sent. */
export function gateExporter<Batch>(
  exporter: Exporter<Batch>,
  level: LevelSource,
  lowest: TelemetryLevel,
): Exporter<Batch> {
  return {
    ...exporter,
    export: async (batch) =>
      lowerLevel(level(), lowest) === lowest ? exporter.export(batch) : true,
  };
}
