// Looks at folders of which some may lie on a slow or silent drive. The runtime has four threads for
// all files and host names, and a look at a silent drive holds one for minutes. So few looks run at a
// time, and a drive that many folders lie on is asked once, by the first folder on the way to them
// that is silent.
import { lstat, readlink } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { firstOf } from "../async/first-of.ts";
import { CANT_BE_REACHED } from "./drive-away.ts";

/** How long a drive may take for one answer. */
const PATIENCE_MS = 1500;
/** For work that can wait: an unused share is connected again first, and a disk that slept starts. */
export const WAKING_MS = 5000;
/** A look that gets no turn for this long finds every other waiting for a silent drive. */
const TURN_LIMIT_MS = 1000;
const AT_ONCE = 3;
/** The system's own limit. */
const MAX_LINKS = 40;

/** The drive is silent, or others are silent and left no thread to ask it. */
export class NoAnswer extends Error {
  readonly code = "ETIMEDOUT";
  readonly wasAsked: boolean;

  constructor(path: string, wasAsked: boolean) {
    super(`${path} ${CANT_BE_REACHED}.`);
    this.wasAsked = wasAsked;
  }
}

/** Where a link leads; undefined for anything else, also when nothing is there. */
async function targetOf(path: string): Promise<string | undefined> {
  try {
    return (await lstat(path)).isSymbolicLink() ? await readlink(path) : undefined;
  } catch {
    return undefined;
  }
}

/** A look, and when it had its turn: before that, it doesn't wait for the drive. */
type Look<Found> = { begun: Promise<number>; found: Promise<Found> };

export function createPatientLooks(readTarget = targetOf) {
  const looks = new Map<string, Look<string | undefined> & { tookMs: number }>();
  const waiting: { rank: number; begin(): void }[] = [];
  let running = 0;

  function beginNext(): void {
    if (running < AT_ONCE)
      waiting
        .sort((a, b) => a.rank - b.rank)
        .shift()
        ?.begin();
  }

  /** Those with the lowest rank go first. */
  async function takeTurn(path: string, rank: number): Promise<number> {
    const turn = Promise.withResolvers<void>();
    const own = {
      rank,
      begin() {
        running += 1;
        turn.resolve();
      },
    };
    waiting.push(own);
    beginNext();
    await firstOf(turn.promise, { ms: TURN_LIMIT_MS });
    if (waiting.includes(own)) {
      waiting.splice(waiting.indexOf(own), 1);
      throw new NoAnswer(path, false);
    }
    return performance.now();
  }

  function inTurn<Found>(path: string, rank: number, look: () => Promise<Found>): Look<Found> {
    const begun = takeTurn(path, rank);
    const found = begun.then(async () => {
      try {
        return await look();
      } finally {
        running -= 1;
        // On the next turn, when whoever waited for this look has asked for the one after it.
        setImmediate(beginNext);
      }
    });
    // Nobody waits for it any more when it had no turn.
    found.catch(() => {});
    return { begun, found };
  }

  function begin(path: string, rank: number) {
    const readInTurn = inTurn(path, rank, async () => {
      const since = performance.now();
      const target = await readTarget(path);
      look.tookMs = performance.now() - since;
      return target;
    });
    const look = { ...readInTurn, tookMs: 0 };
    looks.set(path, look);
    const forget = () => looks.delete(path);
    look.found.then(forget, forget);
    return look;
  }

  /** Returns once every folder on the way has answered, with how long the last one took. */
  async function walkTo(
    path: string,
    patienceMs: number,
    links = { left: MAX_LINKS },
  ): Promise<number> {
    const running = looks.get(path);
    // Whoever asks again about a silent drive needs no turn, and doesn't wait as long again.
    if (running) await answerOf(path, running, patienceMs);
    const parent = dirname(path);
    const rank = parent === path ? 0 : await walkTo(parent, patienceMs, links);
    const look = looks.get(path) ?? begin(path, rank);
    const target = await answerOf(path, look, patienceMs);
    if (target === undefined || links.left === 0) return look.tookMs;
    links.left -= 1;
    return walkTo(resolve(parent, target), patienceMs, links);
  }

  /** Runs `look` once the path's drive has answered. Throws `NoAnswer` when that takes too long. */
  return async <Found>(
    path: string,
    look: () => Promise<Found>,
    patienceMs = PATIENCE_MS,
  ): Promise<Found> => {
    const rank = await walkTo(resolve(path), patienceMs);
    return answerOf(path, inTurn(path, rank, look), patienceMs);
  };
}

async function answerOf<Found>(
  path: string,
  { begun, found }: Look<Found>,
  patienceMs: number,
): Promise<Found> {
  const since = await begun;
  return firstOf(found, {
    ms: Math.max(0, since + patienceMs - performance.now()),
    async onTimeout(): Promise<never> {
      // While this thread was busy, the answer may have come.
      await nextTurn();
      throw new NoAnswer(path, true);
    },
  });
}

/** One for the process, like the threads that it is careful with. */
export const lookPatiently = createPatientLooks();

/**
 * For before other work on a folder that the member named: each look of that work at a silent drive
 * would hold a thread.
 */
export const assertDriveAnswers = (folder: string, patienceMs?: number): Promise<void> =>
  lookPatiently(folder, async () => {}, patienceMs).catch((error: unknown) => {
    if (!(error instanceof NoAnswer) || error.wasAsked) throw error;
  });
