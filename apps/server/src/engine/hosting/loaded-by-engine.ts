// Asks a running engine where its home is and what it has loaded.
import { setTimeout as wait } from "node:timers/promises";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { engineAddress } from "../../core/engine-client/addresses.ts";
import { loopbackFetch } from "../../core/http/outbound.ts";

/** The time limit of one request. The client has none, and a hung engine would block it forever. */
export const ENGINE_ANSWER_WAIT_MS = 5 * 60_000;
const ASK_AGAIN_MS = 1000;
/** Statuses from a gateway, or from an engine that is still starting. */
const NOT_READY_STATUSES: readonly number[] = [502, 503, 504];

export type EngineQuestions = {
  baseUrl: string;
  /** The engine's Authorization header. */
  authorization?: string;
  /** The folder the engine is asked about. */
  directory?: string;
  /** Whether the engine is still running. Without it, no request is retried. */
  isAlive?: () => boolean;
  /** How long to keep retrying an engine that doesn't respond. */
  waitMs?: number;
  /** The time limit of a single request. */
  answerWaitMs?: number;
  signal?: AbortSignal;
};

export type LoadedByEngine = {
  home: string | undefined;
  config: Record<string, unknown>;
  skills: unknown[];
};

/** A failure that is worth retrying. */
class NotAnswered extends Error {}

/** Throws when the engine doesn't respond in time, or its response is unusable. */
export async function askWhatIsLoaded(questions: EngineQuestions): Promise<LoadedByEngine> {
  const { isAlive, waitMs = 0, signal } = questions;
  const { answerWaitMs = Math.min(ENGINE_ANSWER_WAIT_MS, waitMs || ENGINE_ANSWER_WAIT_MS) } =
    questions;
  for (const end = performance.now() + waitMs; ; await wait(ASK_AGAIN_MS, undefined, { signal })) {
    const attempt = new AbortController();
    const limit = setTimeout(() => attempt.abort(new Error("no answer in time")), answerWaitMs);
    const signals = [attempt.signal, ...(signal ? [signal] : [])];
    const ask = (path: string) => askEngine(questions, path, AbortSignal.any(signals));
    try {
      const [place, config, skills] = await Promise.all(["/path", "/config", "/skill"].map(ask));
      if (!isRecord(config)) throw new Error("GET /config answered no settings");
      if (!Array.isArray(skills)) throw new Error("GET /skill answered no list");
      const home = isRecord(place) ? place["home"] : undefined;
      return { home: typeof home === "string" ? home : undefined, config, skills };
    } catch (error) {
      const mayAnswer = error instanceof NotAnswered && isAlive?.() && performance.now() < end;
      if (!mayAnswer) throw error;
    } finally {
      clearTimeout(limit);
      attempt.abort();
    }
  }
}

async function askEngine(
  { baseUrl, authorization, directory }: EngineQuestions,
  path: string,
  signal: AbortSignal,
): Promise<unknown> {
  const headers = authorization ? { authorization } : undefined;
  const address = engineAddress(baseUrl, path, directory);
  const { ok, status, text } = await loopbackFetch(address, { headers, signal })
    .then(async (answer) => ({ ok: answer.ok, status: answer.status, text: await answer.text() }))
    .catch((error) => {
      throw new NotAnswered(failureText(error), { cause: error });
    });
  const answered = `GET ${path} answered`;
  if (NOT_READY_STATUSES.includes(status)) throw new NotAnswered(`${answered} ${status}`);
  if (!ok) throw new Error(`${answered} ${status}`);
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new Error(`${answered} no JSON`, { cause: error });
  }
}

/** The HTTP client's own message only says that it failed; the real reason is in the cause. */
function failureText(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const { message, cause } = error;
  if (!(cause instanceof Error)) return message;
  const code = errorCodeOf(cause);
  const isNamed = code === undefined || cause.message.includes(code);
  return `${message}: ${cause.message}${isNamed ? "" : ` (${code})`}`;
}
