// What a Reset has not deleted, since it failed or was cut off, is noted in a file, and deleted by
// the next start alone.
import { readFileSync, rmSync } from "node:fs";
import { blockFor, RENAME_RETRY_CODES } from "@ombrelay/foundation/files/private-files";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { jsonText } from "@ombrelay/foundation/values/json-text";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textsIn } from "@ombrelay/foundation/values/texts";
import type { NukeOptions, NukeReceipt } from "@ombrelay/types/desktop/reset";
import { type Language, shippedLanguage } from "@ombrelay/types/languages";
import { replaceFileNow } from "../runtime/replace-file-now.ts";
import {
  createDeleter,
  type DeletionOptions,
  deletePaths,
  RETRIES,
  RETRY_PAUSE_MS,
  runBlocking,
} from "./deletion.ts";
import { type NukeInput, type NukePlan, pathsInPlan, resolveNukePlan } from "./plan.ts";

const READS = 3;

export type PendingCleanupResult = Omit<NukeReceipt, "preservedBootstrap"> & {
  ran: boolean;
  /** There was a pending file, but it could not be read. */
  invalid: boolean;
  language?: Language | undefined;
};

export type ResetChoices = Required<NukeOptions> & {
  /** In which the next start tells the member what it could not delete. The setting is gone then. */
  language?: Language | undefined;
};

/** The choices in a record or in what a page sent. Only the exact values delete more. */
export function choicesIn(value: unknown): ResetChoices {
  const { preserveBootstrap, deleteContent, language } = fieldsOf(value);
  return {
    preserveBootstrap: preserveBootstrap !== false,
    deleteContent: deleteContent === true,
    language: shippedLanguage(language),
  };
}

/** What the next start is to delete. Without any path there is no file. */
export function writePendingNukeFile(file: string, paths: string[], choices: ResetChoices) {
  if (paths.length === 0) return rmSync(file, { force: true });
  const { preserveBootstrap, language } = choices;
  const deleteContent = choices.deleteContent || undefined;
  const createdAt = new Date().toISOString();
  const choice = { preserveBootstrap, deleteContent, language };
  replaceFileNow(file, jsonText({ paths, ...choice, createdAt, attemptedAt: createdAt }));
}

type Options = Pick<DeletionOptions, "unlink" | "onLeftover"> & {
  /** The start's command line asks for a Reset, and the member speaks this language. */
  reset?: boolean;
  language?: Language | undefined;
};

/** Synchronous, because it must end before the web view opens the files again. */
export function runPendingNukeCleanup(
  input: NukeInput,
  { reset = false, language, unlink, onLeftover }: Options = {},
): PendingCleanupResult {
  const { pendingPath, manifest } = resolveNukePlan(input);
  if (reset) {
    // An earlier Reset that is still pending keeps its choices.
    const earlier = readPending(pendingPath)?.record;
    writePendingNukeFile(pendingPath, manifest.deletePaths, choicesIn({ language, ...earlier }));
  }
  const nothing = { ran: false, invalid: false, deleted: [], pendingRetry: [], errors: [] };
  const pending = readPending(pendingPath);
  if (!pending) return nothing;

  const removePending = () =>
    runBlocking(
      createDeleter({ spared: [], fileRetries: RETRIES, unlink }).removeFile(pendingPath),
    );
  const { record, error } = pending;
  if (!record) {
    console.warn("[nuke] the pending file could not be read; the reset is not finished:", error);
    removePending();
    return { ...nothing, invalid: true };
  }
  const choices = choicesIn(record);
  const plan = resolveNukePlan({ ...input, ...choices });
  const paths = pathsToFinish(record, plan);
  if (paths.length === 0) {
    removePending();
    return nothing;
  }

  const spared = [...plan.preservePaths, ...plan.instanceLockPaths];
  const outcome = runBlocking(
    deletePaths(paths, { spared, fileRetries: RETRIES, unlink, onLeftover }),
  );
  if (outcome.pendingRetry.length > 0) {
    console.warn("[nuke] the reset leaves what it could not delete:", outcome.errors);
  }
  // Also when something stays: a later start would delete what the member has made since.
  try {
    removePending();
  } catch (failure) {
    console.warn(
      "[nuke] the pending file could not be taken away, so the next start does the reset again:",
      failure,
    );
  }
  return { ran: true, invalid: false, ...outcome, language: choices.language };
}

function pathsToFinish(record: Record<string, unknown>, plan: NukePlan): string[] {
  const listed = textsIn(record.paths).map((path) => path.trim());
  for (const path of listed) {
    if (pathsInPlan([path], plan).length > 0) continue;
    console.warn("[nuke] ignoring a pending path the reset does not delete:", path);
  }
  const paths = pathsInPlan(listed, plan);
  // An earlier version kept the file after a start, and the member has used the app since.
  const { createdAt, attemptedAt } = record;
  if (typeof attemptedAt !== "string" || attemptedAt === createdAt) return paths;
  console.warn(
    "[nuke] a pending reset that an earlier start wrote again is dropped; nothing is deleted:",
    paths,
  );
  return [];
}

/** Undefined when there is no file. */
function readPending(
  file: string,
): { record?: Record<string, unknown>; error?: unknown } | undefined {
  for (let read = 1; ; read += 1) {
    try {
      // The decoder drops a byte-order mark.
      return { record: fieldsOf(JSON.parse(new TextDecoder().decode(readFileSync(file)))) };
    } catch (error) {
      const code = errorCodeOf(error) ?? "";
      if (code === "ENOENT") return undefined;
      if (read === READS || !RENAME_RETRY_CODES.includes(code)) return { error };
    }
    blockFor(RETRY_PAUSE_MS);
  }
}
