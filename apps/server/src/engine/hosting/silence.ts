import { setTimeout as wait } from "node:timers/promises";
import { basicCredentials, engineAddress } from "../../core/engine-client/addresses.ts";
import { loopbackFetch } from "../../core/http/outbound.ts";
import type { ManagedOpencodeServer } from "./process.ts";

/** Also how long each question waits for its answer. */
const ASK_EVERY_MS = 20_000;

// Five minutes. Counted in questions and not by the clock: a computer that slept, or was too busy for
// this process, too, then counts as one question missed.
const HANGS_AFTER = 15;

type Engine = Pick<ManagedOpencodeServer, "url" | "username" | "password" | "isAlive">;

/**
 * Resolves to true once the engine still runs but has answered nothing for long, as in an endless loop,
 * and to false once it has ended. A model that thinks for long, or a long command, doesn't keep an
 * engine from answering.
 */
export async function waitUntilItHangs(
  engine: Engine,
  askEveryMs = ASK_EVERY_MS,
): Promise<boolean> {
  for (let unanswered = 0; unanswered < HANGS_AFTER; ) {
    const [answers] = await Promise.all([
      isAnswering(engine, askEveryMs),
      wait(askEveryMs, undefined, { ref: false }),
    ]);
    if (!engine.isAlive()) return false;
    unanswered = answers ? 0 : unanswered + 1;
  }
  return true;
}

async function isAnswering({ url, username, password }: Engine, limitMs: number): Promise<boolean> {
  const authorization = basicCredentials(username, password) ?? "";
  const signal = AbortSignal.timeout(limitMs);
  try {
    const address = engineAddress(url, "/global/health");
    const answer = await loopbackFetch(address, { headers: { authorization }, signal });
    await answer.body?.cancel();
    return true;
  } catch {
    return false;
  }
}
