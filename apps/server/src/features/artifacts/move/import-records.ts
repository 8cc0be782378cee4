// Sends a moved page's stored documents into the artifact that it was published as.
import { setTimeout as wait } from "node:timers/promises";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { MoveImportResult, MoveImportStop } from "@ombrelay/types/move-bundle";
import * as z from "zod";
import type { ArtifactsPort, CloudAnswer } from "../../../core/desktop-slots/artifacts-port.ts";
import { ApiError } from "../../../core/http/errors.ts";
import { askCloud, retrySecondsOf } from "../cloud-answers.ts";
import type { MovePage } from "./bundle-page.ts";
import { type MoveRecord, planMoveImport } from "./import-plan.ts";

/**
 * Counts the sends of one batch, so there are at most three waits between them.
 */
const IMPORT_TRIES = 4;
/** A move's allowance is hundreds of requests an hour, so a longer wait means that it is spent. */
const LONGEST_WAIT_SECONDS = 60;

const Counts = z.object({
  created: z.number(),
  kept: z.number(),
  refused: z.number(),
  refusedKeys: z.array(z.object({ key: z.string(), reason: z.string() })),
});
const BatchTaken = z.object({ collections: z.record(z.string(), Counts) });

type Sleep = (ms: number) => Promise<unknown>;

/**
 * Plans the batches, then sends them one after another until one fails for good. A refusal by the
 * cloud doesn't throw: it ends up in `stopped`, beside the counts of what had already been taken.
 * Only a port that can't import and a missing member throw.
 */
export async function importMovedRecords(
  port: Pick<ArtifactsPort, "importRecords" | "memberId"> | null,
  page: MovePage,
  artifactId: string,
  sleep: Sleep = wait,
): Promise<MoveImportResult> {
  const { importRecords, memberId } = port ?? {};
  if (!importRecords || !memberId) {
    throw new ApiError(
      503,
      "import_unavailable",
      "This version of the app cannot bring a page's records.",
    );
  }
  // Promise.try also catches an error that memberId throws before it gives a promise. Each such
  // failure counts as not being signed in.
  const ownerId = await Promise.try(memberId).catch(() => null);
  if (!ownerId)
    throw new ApiError(401, "not_signed_in", "Sign in to Brivane to move a page's records.");

  const { batches, unmapped, tooLarge } = planMoveImport(page, ownerId);
  // Documents too large to send count as refused from the start, and `reasons` begins with the
  // same number.
  const totals = { created: 0, kept: 0, refused: tooLarge, unmapped, unsent: 0 };
  const reasons = new Map(tooLarge > 0 ? [["too_large", tooLarge]] : []);
  let stopped: MoveImportStop | null = null;
  for (const batch of batches) {
    // Once `stopped` is set it is the outcome of each later batch, so nothing more is sent and
    // their records are added to `unsent`.
    const outcome: Outcome =
      stopped ?? (await sendBatch(() => importRecords(artifactId, bodyOf(batch)), sleep));
    if (typeof outcome === "string") {
      stopped = outcome;
      totals.unsent += batch.length;
      continue;
    }
    for (const counts of outcome) {
      for (const name of ["created", "kept", "refused"] as const) totals[name] += counts[name];
      for (const { reason } of counts.refusedKeys)
        reasons.set(reason, (reasons.get(reason) ?? 0) + 1);
    }
  }
  // `complete` says only that no batch stopped the import. It can be true while some records were
  // refused or unmapped.
  return { ...totals, reasons: Object.fromEntries(reasons), stopped, complete: stopped === null };
}

/**
 * Groups the records by collection, so the name is written once: two records of "notes" become {
 * notes: [{ key, data }, { key, data }] }.
 */
function bodyOf(batch: MoveRecord[]) {
  const lists = [...Map.groupBy(batch, ({ collection }) => collection)].map(
    ([name, records]) => [name, records.map(({ key, data }) => ({ key, data }))] as const,
  );
  return { collections: Object.fromEntries(lists) };
}

/** Each collection's counts, or why the import stops. */
type Outcome = z.infer<typeof Counts>[] | MoveImportStop;

/**
 * Sends one batch until it is taken or there is a reason to stop. Only a 429 leads to another try.
 */
async function sendBatch(send: () => Promise<CloudAnswer>, sleep: Sleep): Promise<Outcome> {
  for (let tries = 1; ; tries++) {
    const { status, json } = await askCloud(send);
    const body = fieldsOf(json);
    // A 200 whose body lacks the counts isn't taken as success; it falls through to
    // "import_failed".
    const taken = status === 200 && BatchTaken.safeParse(body).data;
    if (taken) return Object.values(taken.collections);
    if (status === 403 && (body.error === "owner_only" || body.error === "data_disabled"))
      return body.error;
    if (status !== 429) return "import_failed";
    const seconds = retrySecondsOf(body);
    // The tries are checked before the sleep, so the last one isn't followed by a useless wait. An
    // answer that gives no seconds stops the import too.
    if (!seconds || seconds > LONGEST_WAIT_SECONDS || tries === IMPORT_TRIES) return "rate_limited";
    await sleep(seconds * 1000);
  }
}
