// What the window reports of its screens. None of it is trusted: a record with an invalid field is
// dropped whole.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import {
  isErrorType,
  isScreenTemplate,
  type ScreenTemplate,
  type TelemetryService,
} from "@ombrelay/telemetry";
import { postedRecords } from "./posted-records.ts";

export type ScreenRecord =
  | { kind: "opened"; route: ScreenTemplate; readyMs: number }
  | { kind: "error" | "crash"; type: string; frames: string[]; route: ScreenTemplate | null }
  | { kind: "models"; outcome: "load_failed" | "write_failed" };

const MAX_READY_MS = 600_000;
const MAX_FRAMES = 30;
const MAX_FRAME_LENGTH = 1000;

export const readScreenRecords = (body: unknown): ScreenRecord[] =>
  postedRecords(body).flatMap((record) => screenRecordOf(record) ?? []);

function screenRecordOf(record: unknown): ScreenRecord | undefined {
  const { kind, route, readyMs, type, frames, outcome } = fieldsOf(record);
  const template = isScreenTemplate(route) ? route : null;
  if (kind === "opened") {
    const isTime = typeof readyMs === "number" && readyMs >= 0 && readyMs <= MAX_READY_MS;
    return template && isTime ? { kind, route: template, readyMs: Math.round(readyMs) } : undefined;
  }
  if (kind === "error" || kind === "crash") {
    if (!isErrorType(type) || !Array.isArray(frames)) return undefined;
    const kept = frames.slice(0, MAX_FRAMES).flatMap((frame) => frameOf(frame) ?? []);
    return { kind, type, frames: kept, route: template };
  }
  const isOutcome = outcome === "load_failed" || outcome === "write_failed";
  return kind === "models" && isOutcome ? { kind, outcome } : undefined;
}

/**
 * "at FUNCTION (FOLDER/FILE:LINE:COLUMN)", in which the function and the folder may be missing. The
 * file of a script within a page is the page's address, whose query and fragment may name a chat.
 */
const STACK_LINE =
  /^\s*at (?:(.*) \()?(?:[^()?#]*[/\\])?([^/\\():?#\s]+)(?:[?#][^()]*)?(:\d+:\d+)\)?\s*$/;
const FUNCTION_NAME = /^[\w.$<>[\] ]{1,80}$/;

/** The frame without its folder, which can name the member's computer. */
function frameOf(frame: unknown): string | undefined {
  if (typeof frame !== "string" || frame.length > MAX_FRAME_LENGTH) return undefined;
  const [, name = "", file, position] = STACK_LINE.exec(frame) ?? [];
  if (!file) return undefined;
  const place = file + position;
  return FUNCTION_NAME.test(name) ? `    at ${name} (${place})` : `    at ${place}`;
}

export function recordScreens(
  { recordSpan }: Pick<TelemetryService, "recordSpan">,
  records: readonly ScreenRecord[],
): void {
  for (const record of records) {
    if (record.kind === "models") {
      recordSpan("brivane.models.sync", { failure: { type: record.outcome } });
      continue;
    }
    const attributes = record.route ? { "http.route": record.route } : undefined;
    if (record.kind === "opened") {
      recordSpan("screen.open", { attributes, durationMs: record.readyMs });
    } else {
      const failure = { type: record.type, stack: record.frames.join("\n") };
      recordSpan(`screen.${record.kind}`, { attributes, failure });
    }
  }
}
