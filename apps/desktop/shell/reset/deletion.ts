// Deletes planned paths, sparing what lies inside them, and never follows a link in there. The
// runtime's recursive removal isn't used: on Windows it may pass through a junction.
//
// A start must delete without yielding, and the running app must keep drawing its windows. So the
// work is a generator of pauses, which `runBlocking` and `runYielding` drive.
import {
  chmodSync,
  lstatSync,
  readdirSync,
  renameSync,
  rmdirSync,
  rmSync,
  unlinkSync,
} from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { asideNameOf } from "@ombrelay/foundation/files/make-anew";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";
import { blockFor } from "@ombrelay/foundation/files/private-files";
import { isRefusedAccess } from "@ombrelay/foundation/files/refused-access";
import { errorCodeOf, messageOf } from "@ombrelay/foundation/values/errors";
import type { NukeError, NukeReceipt } from "@ombrelay/types/desktop/reset";
import { realPathOf, realPlaceOf } from "./real-path.ts";

export const RETRIES = 3;
export const RETRY_PAUSE_MS = 250;
/** How long the running app's main thread may be held at a stretch. */
const STRETCH_MS = 20;

/** Yields the milliseconds to pause for; 0 where it may be interrupted. */
export type Work<Result = void> = Generator<number, Result>;

export function runBlocking<Result>(work: Work<Result>): Result {
  for (;;) {
    const next = work.next();
    if (next.done) return next.value;
    if (next.value > 0) blockFor(next.value);
  }
}

export async function runYielding<Result>(work: Work<Result>): Promise<Result> {
  for (let since = performance.now(); ; ) {
    const next = work.next();
    if (next.done) return next.value;
    if (next.value === 0 && performance.now() - since < STRETCH_MS) continue;
    await wait(next.value);
    since = performance.now();
  }
}

export function nukeErrorOf(path: string, error: unknown): NukeError {
  const code = errorCodeOf(error);
  return { path, message: messageOf(error), ...(code && { code }) };
}

export type DeletionOptions = {
  spared: string[];
  /**
   * Retries for a file that can't be deleted. Once one file has used them up, no other gets any.
   */
  fileRetries?: number;
  /** Whether the failure of a planned path is worth trying all of that path again. */
  isTransient?(error: unknown): boolean;
  unlink?(file: string): void;
  /** Gets each entry that stays, by the name that it has now. */
  onLeftover?(path: string): void;
};

/** One path's failure stops no other. */
export function* deletePaths(
  paths: string[],
  options: DeletionOptions,
): Work<Omit<NukeReceipt, "preservedBootstrap">> {
  const deleter = createDeleter(options);
  const errors: NukeError[] = [];
  for (const path of paths) {
    try {
      yield* deleter.removePlanned(path);
    } catch (error) {
      errors.push(nukeErrorOf(path, error));
    }
  }
  const pendingRetry = paths.filter((path) => !deleter.isDeleted(path));
  for (const path of pendingRetry) {
    if (errors.some((error) => error.path === path)) continue;
    errors.push({ path, message: "Path still exists after deletion" });
  }
  return { deleted: paths.filter((path) => !pendingRetry.includes(path)), pendingRetry, errors };
}

const lookAt = (path: string) => lstatSync(path, { throwIfNoEntry: false });

export function createDeleter(options: DeletionOptions) {
  const { unlink = unlinkSync, isTransient = () => false } = options;
  let retries = options.fileRetries ?? 0;
  // Real paths are compared, since a variable may spell a spared path through other links.
  const spared = options.spared.flatMap((path) => [realPlaceOf(path), realPathOf(path)]);
  const isSpared = (path: string) => spared.some((kept) => isOrLiesIn(kept, path));
  const holdsSpared = (path: string) => spared.some((kept) => isOrLiesIn(path, kept));

  /** A planned folder that is itself a link is emptied in place when something in it is spared. */
  const startOf = (path: string) => [realPathOf(path)].find(holdsSpared) ?? realPlaceOf(path);

  function* removeFile(file: string): Work {
    for (let tried = 0; ; tried += 1) {
      try {
        return unlink(file);
      } catch (error) {
        if (errorCodeOf(error) === "ENOENT") return;
        if (tried > retries) {
          retries = 0;
          throw error;
        }
      }
      if (tried === 0) allowWriting(file);
      else yield RETRY_PAUSE_MS;
    }
  }

  /** Goes on after a failure, so that only what can't be deleted and the folders above it stay. */
  function* empty(folder: string, removeOne: (path: string) => Work): Work {
    // Nothing can be removed from a read-only folder, such as the copy of an organisation's skill.
    allowWriting(folder);
    const failures: unknown[] = [];
    for (const name of readdirSync(folder)) {
      try {
        yield* removeOne(join(folder, name));
      } catch (error) {
        failures.push(error);
      }
    }
    if (failures.length > 0) throw failures[0];
  }

  function* removeWhole(path: string): Work {
    yield 0;
    if (!lookAt(path)?.isDirectory()) return yield* removeFile(path);
    yield* empty(path, removeWhole);
    try {
      rmdirSync(path);
    } catch (error) {
      // What is left on Linux has a name that is no UTF-8, as an unpacked archive may bring.
      if (process.platform !== "linux" || errorCodeOf(error) !== "ENOTEMPTY") throw error;
      rmSync(path, { recursive: true });
    }
  }

  function* removeSparing(path: string): Work {
    if (isSpared(path)) return;
    if (holdsSpared(path)) {
      if (lookAt(path)?.isDirectory()) yield* empty(path, removeSparing);
      return;
    }
    try {
      yield* removeWhole(path);
    } catch (error) {
      options.onLeftover?.(isRefusedAccess(error) ? setAside(path) : path);
      throw error;
    }
  }

  function holdsOnlySpared(path: string): boolean {
    const found = lookAt(path);
    if (!found || isSpared(path)) return true;
    if (!holdsSpared(path) || !found.isDirectory()) return false;
    return readdirSync(path).every((name) => holdsOnlySpared(join(path, name)));
  }

  return {
    removeFile,
    *removePlanned(path: string): Work {
      const start = startOf(path);
      for (let tried = 0; ; tried += 1) {
        try {
          return yield* removeSparing(start);
        } catch (error) {
          if (tried === RETRIES || !isTransient(error)) throw error;
        }
        yield RETRY_PAUSE_MS;
      }
    },
    isDeleted(path: string): boolean {
      try {
        return holdsOnlySpared(startOf(path));
      } catch {
        return false; // what can't be looked into is not known to be gone
      }
    },
  };
}

/** Makes room for a new entry where one belongs to root, say. Returns the name that it has then. */
function setAside(path: string): string {
  const aside = asideNameOf(path);
  try {
    renameSync(path, aside);
    return aside;
  } catch {
    return path;
  }
}

/** Windows refuses to delete a read-only file. A failure here is left to the removal to report. */
function allowWriting(path: string) {
  try {
    const found = lstatSync(path);
    const wanted = found.mode | (found.isDirectory() ? 0o700 : 0o200);
    if (!found.isSymbolicLink() && wanted !== found.mode) chmodSync(path, wanted);
  } catch {}
}
