/** Reads a streamed chat completion piece by piece. */
import { ModelError } from "./model-error.ts";

/**
 * Two endings share this text: a connection that breaks while it is read, and a stream that stops
 * without saying it is finished.
 */
const CUT_OFF = "The model's answer was cut off.";

export type Piece =
  | { type: "text" | "reasoning"; text: string }
  | { type: "call"; index: number; id?: string; name?: string; arguments: string };
type Usage = { input: number; output: number; reasoning: number; cached: number };
export type Ending = { finish: string; usage?: Usage };

type Delta = {
  content?: string | null;
  reasoning_content?: string | null;
  reasoning?: string | null;
  tool_calls?: {
    index?: number;
    id?: string;
    function?: { name?: string; arguments?: string };
  }[];
};
type Frame = {
  choices?: { delta?: Delta; message?: Delta; finish_reason?: string | null }[];
  usage?: {
    prompt_tokens?: number;
    completion_tokens?: number;
    prompt_tokens_details?: { cached_tokens?: number };
    completion_tokens_details?: { reasoning_tokens?: number };
    reasoning_tokens?: number;
  } | null;
  error?: { message?: string };
};

/** Yields the answer's pieces as they come, and returns how it ended. */
export async function* readAnswer(response: Response): AsyncGenerator<Piece, Ending> {
  let finish: string | undefined;
  let usage: Usage | undefined;
  let isDone = false;
  for await (const data of dataOf(response)) {
    if (data === "[DONE]") {
      isDone = true;
      // Reading goes on after the end mark, so the body is drained and the generator ends with the
      // stream itself.
      continue;
    }
    const frame = readFrame(data);
    if (frame.error) throw new ModelError(frame.error.message ?? "The model's answer failed.");
    if (frame.usage) usage = usageOf(frame.usage);
    // A frame may carry usage and no choice at all, so every step from here on allows for an
    // absent one.
    const choice = frame.choices?.[0];
    yield* piecesOf(choice?.delta ?? choice?.message ?? {});
    // A later frame without a reason keeps the one already seen.
    finish = choice?.finish_reason ?? finish;
  }
  // One sign of a proper end is enough, a finish reason or the end mark. An empty body gives
  // neither and fails here too. The pieces yielded before have reached the caller by then.
  if (!finish && !isDone) throw new ModelError(CUT_OFF);
  return { finish: finish ?? "stop", usage };
}

function* piecesOf(delta: Delta): Generator<Piece> {
  const reasoning = delta.reasoning_content ?? delta.reasoning;
  if (reasoning) yield { type: "reasoning", text: reasoning };
  if (delta.content) yield { type: "text", text: delta.content };
  // A call without an index takes its position in this delta: two such calls in one delta become 0
  // and 1.
  for (const [at, call] of (delta.tool_calls ?? []).entries()) {
    const { name, arguments: text = "" } = call.function ?? {};
    yield { type: "call", index: call.index ?? at, id: call.id, name, arguments: text };
  }
}

/** The data of each event. A whole answer, from a service that doesn't stream, counts as one. */
async function* dataOf(response: Response): AsyncGenerator<string> {
  if (response.headers.get("content-type")?.includes("application/json")) {
    yield await response.text();
    return;
  }
  const decoder = new TextDecoder();
  let rest = "";
  for await (const chunk of chunksOf(response)) {
    // Chunks end anywhere. The decoder holds back a character cut in two, and `rest` holds the
    // unfinished line: `data: {"a"` followed by `:1}` and a line break yields `{"a":1}` once.
    const lines = (rest + decoder.decode(chunk, { stream: true })).split("\n");
    rest = lines.pop() ?? "";
    // Blank lines, comments and other event fields are skipped. Trimming also removes the carriage
    // return of a CRLF ending.
    for (const line of lines) if (line.startsWith("data:")) yield line.slice(5).trim();
  }
  // The last line counts even when no line break follows it.
  if (rest.startsWith("data:")) yield rest.slice(5).trim();
}

async function* chunksOf({ body }: Response) {
  try {
    // A response without a body yields nothing, which readAnswer then reports as cut off.
    yield* body ?? [];
  } catch (cause) {
    throw new ModelError(CUT_OFF, { cause });
  }
}

function readFrame(data: string): Frame {
  try {
    return JSON.parse(data);
  } catch (error) {
    throw new ModelError("The model's answer can't be read: it holds something other than JSON.", {
      cause: error,
    });
  }
}

function usageOf(usage: NonNullable<Frame["usage"]>): Usage {
  return {
    input: usage.prompt_tokens ?? 0,
    output: usage.completion_tokens ?? 0,
    reasoning: usage.reasoning_tokens ?? usage.completion_tokens_details?.reasoning_tokens ?? 0,
    cached: usage.prompt_tokens_details?.cached_tokens ?? 0,
  };
}
