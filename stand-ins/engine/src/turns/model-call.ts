/** Calls a provider's model, and retries as long as that can help. */
import { setTimeout as pause } from "node:timers/promises";
import type { Provider } from "../setup/providers.ts";
import { type Ending, type Piece, readAnswer } from "./model-answer.ts";
import { ModelError, refusalOf } from "./model-error.ts";
import type { RequestMessage } from "./request-messages.ts";
import type { Status } from "./runs.ts";

const MAX_RETRIES = 5;
const LONGEST_PAUSE_MS = 30_000;
/**
 * Both the default and the ceiling: a request for 8,000 tokens keeps 8,000, while a model limit of
 * 64,000 is lowered to 32,000.
 */
export const MAX_OUTPUT_TOKENS = 32_000;

export type ModelRequest = {
  provider: Provider;
  model: Provider["models"][string];
  messages: RequestMessage[];
  tools?: { name: string; description: string; parameters: Record<string, unknown> }[];
  maxTokens?: number;
  temperature?: number;
  top_p?: number;
  headers: Record<string, string>;
  signal: AbortSignal;
  /** Reports when the next attempt comes, and when one got a response. */
  onStatus?(status: Status): void;
};

export function createModelCalls({ retryDelayMs = 2_000 }: { retryDelayMs?: number }) {
  // Retries cover only the way to a successful response. Once readAnswer has begun to yield, a
  // failure goes to the caller, since a second attempt would repeat pieces already passed on.
  async function open(request: ModelRequest) {
    for (let attempt = 1; ; attempt++) {
      try {
        const response = await send(request);
        if (attempt > 1) request.onStatus?.({ type: "busy" });
        return response;
      } catch (error) {
        // This must come before the test for a retry: send wraps an aborted fetch in a ModelError
        // that can be retried, so a stop would otherwise be reported as another attempt.
        request.signal.throwIfAborted();
        // Attempts count from 1, so the sixth failure is final: one first call and five retries.
        if (!(error instanceof ModelError && error.canRetry) || attempt > MAX_RETRIES) throw error;
        // With the default delay the pauses are 2, 4, 8 and 16 seconds, and then 30 instead of 32.
        const usual = Math.min(retryDelayMs * 2 ** (attempt - 1), LONGEST_PAUSE_MS);
        // A wait named by the service replaces the usual one, even when it is 0, and the cap above
        // doesn't apply to it.
        const wait = error.retryAfterMs ?? usual;
        const { message } = error;
        request.onStatus?.({ type: "retry", attempt, message, next: Date.now() + wait });
        // A stop during the pause rejects here, which leaves the loop at once.
        await pause(wait, undefined, { signal: request.signal });
      }
    }
  }

  return {
    async *stream(request: ModelRequest): AsyncGenerator<Piece, Ending> {
      // Delegating with a return hands on the ending as well as the pieces.
      return yield* readAnswer(await open(request));
    },
    /** The text of a response that isn't streamed to anyone. */
    async text(request: ModelRequest) {
      let text = "";
      for await (const piece of readAnswer(await open(request))) {
        if (piece.type === "text") text += piece.text;
      }
      return text;
    },
  };
}
export type ModelCalls = ReturnType<typeof createModelCalls>;

async function send(request: ModelRequest) {
  const { provider, model, tools = [], signal, temperature, top_p } = request;
  const { baseURL, apiKey, headers } = provider.options;
  // Not marked for a retry, because waiting doesn't change the setup.
  if (!baseURL) throw new ModelError(`The provider ${provider.id} has no address.`);
  const body = {
    model: model.id,
    messages: request.messages,
    ...(tools.length > 0 && {
      tools: tools.map((definition) => ({ type: "function", function: definition })),
    }),
    max_tokens: Math.min(
      request.maxTokens ?? model.limit?.output ?? MAX_OUTPUT_TOKENS,
      MAX_OUTPUT_TOKENS,
    ),
    temperature,
    top_p,
    stream: true,
    stream_options: { include_usage: true },
  };
  // Slashes at the end of the base are dropped, so a base ending in `/v1/` doesn't give a double
  // slash. Of headers spelled alike the later wins: the request's over the provider's, and the
  // content type and key over both.
  const response = await fetch(`${baseURL.replace(/\/+$/, "")}/chat/completions`, {
    method: "POST",
    headers: {
      ...headers,
      ...request.headers,
      "content-type": "application/json",
      ...(apiKey && { authorization: `Bearer ${apiKey}` }),
    },
    body: JSON.stringify(body),
    signal,
  }).catch((error) => {
    // Node's fetch reports a network failure as a general TypeError and keeps the telling code,
    // such as ECONNREFUSED, in its cause.
    const { code, message } = error.cause ?? error;
    const text = `The model service can't be reached: ${code ?? message}`;
    throw new ModelError(text, { cause: error, canRetry: true });
  });
  if (response.ok) return response;
  const refusal = { status: response.status, body: await response.text() };
  throw refusalOf({ ...refusal, retryAfter: response.headers.get("retry-after") });
}
