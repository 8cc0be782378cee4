// Reads the engine's events out of the text of their stream.

export type EngineEvent = {
  type: string;
  /** A short summary of the event. */
  summary?: string | undefined;
};

/**
 * Returns a function that takes the stream's chunks, however they are split, and returns complete
 * events.
 */
export function createEventReader(): (piece: string) => EngineEvent[] {
  let rest = "";
  let endedInReturn = false;

  return (piece) => {
    // A CRLF was split across chunks, and its CR has already been counted as the line break.
    const fresh = endedInReturn && piece.startsWith("\n") ? piece.slice(1) : piece;
    if (piece) endedInReturn = piece.endsWith("\r");
    const blocks = (rest + fresh.replace(/\r\n?/g, "\n")).split("\n\n");
    rest = blocks.pop() ?? "";
    return blocks.flatMap((block) => readEvent(block) ?? []);
  };
}

const SUMMARY_FIELDS = ["name", "tool", "action", "summary", "status", "message"];

function readEvent(block: string): EngineEvent | undefined {
  const data = block
    .split("\n")
    .filter((line) => line.startsWith("data:"))
    .map((line) => line.slice("data:".length).replace(/^ /, ""));
  let whole: Record<string, unknown>;
  try {
    whole = Object(JSON.parse(data.join("\n")));
  } catch {
    return undefined;
  }
  const event: Record<string, unknown> = Object(whole["payload"] ?? whole);
  const texts = SUMMARY_FIELDS.map((field) => event[field]).filter(isText);
  return {
    type: [event["type"], whole["type"]].find(isText) ?? "event",
    summary: texts[0]?.trim(),
  };
}

const isText = (value: unknown): value is string =>
  typeof value === "string" && value.trim() !== "";
