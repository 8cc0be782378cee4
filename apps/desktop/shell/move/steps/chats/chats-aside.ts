// An old chat database that can't be moved is set aside, and the chat list says so once.
import { existsSync } from "node:fs";
import { copyFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { ensurePrivateDir, ensurePrivateFile } from "@ombrelay/foundation/files/private-files";
import { readChatsState } from "@ombrelay/foundation/move/chats-state";
import type { Cause } from "@ombrelay/types/desktop/move";
import { changeChatsState } from "../../records.ts";
import type { MoveStepContext, MoveStepResult } from "../../step.ts";

/** Starts in a row without a whole copy, after which the database counts as damaged. */
const DAMAGED_STARTS = 3;

/**
 * Counts the starts that failed in a row, and sets the database aside when the limit is reached.
 * With 0 stored, the first two starts write 1 and 2 and end "partly done"; the third writes 3 and
 * goes on to keepAside.
 */
export async function endAsDamaged(
  context: MoveStepContext,
  source: string,
  { broken, raw }: { broken: string; raw: string },
): Promise<MoveStepResult> {
  const { chatsFile } = context.roots.owner;
  const note = `the old chat database could not be copied whole (${broken}); tried again at the next start`;
  // A run that the member asks for is no start, so it leaves the count alone.
  if (context.mode !== "first") return { status: "partly done", note };
  // The beta edition's copy has no next start.
  const starts = context.copy ? DAMAGED_STARTS : readChatsState(chatsFile).damagedStarts + 1;
  changeChatsState(chatsFile, (state) => {
    state.damagedStarts = starts;
  });
  if (starts < DAMAGED_STARTS) return { status: "partly done", note };
  await keepAside(context, source, raw, `the old chat database is damaged (${broken})`, "damaged");
  return endedAs("is damaged", context);
}

/**
 * This database could be read whole, so another start would find the same migrations; it is set
 * aside without counting.
 */
export async function endAsNewer(
  context: MoveStepContext,
  source: string,
  whole: string,
  unknownMigrations: number,
): Promise<MoveStepResult> {
  const reason = `the old chat database comes from a newer engine (${unknownMigrations} migration(s) this one does not know)`;
  await keepAside(context, source, whole, reason, "newer");
  return endedAs("is from a newer engine", context);
}

export async function endAsTooLate(context: MoveStepContext, source: string, whole: string) {
  const reason =
    "new chats were begun before the old ones could be moved, and the two are not merged";
  await keepAside(context, source, whole, reason);
  return endedAs("could not be merged with the new chats", context);
}

/**
 * "done" although no chats came: a step that waits for all others, such as the cleanup, would
 * otherwise be held up for good.
 */
const endedAs = (state: string, { copy }: MoveStepContext): MoveStepResult => ({
  status: "done",
  note: copy
    ? `the chat database ${state} and was left out`
    : `the old chat database ${state} and was kept aside`,
});

async function keepAside(
  context: MoveStepContext,
  source: string,
  file: string,
  reason: string,
  cause?: Cause,
) {
  // The copy returns before it makes a folder or changes the chats state.
  if (context.copy) return context.skipped(source, `${reason}; left out of the copy`, cause);
  const folder = join(context.roots.machineRoot, "chats-kept-aside");
  const name = basename(source);
  // The folder is filled under its staging name, so it appears under its final name complete or
  // not at all.
  const staged = await context.stagePathFor(folder);
  // The database is unfiltered, so it still holds the member's logins.
  await ensurePrivateDir(staged);
  // SQLite looks for the log under the database's name plus "-wal", so both files take the
  // source's name. The "-shm" file is left out because SQLite can rebuild it from the log.
  for (const suffix of ["", "-wal"].filter((one) => existsSync(file + one))) {
    await copyFile(file + suffix, join(staged, name + suffix));
    await ensurePrivateFile(join(staged, name + suffix));
  }
  // If the folder exists already, place removes the staged copy. A run that was cut off after the
  // rename thus still gets its state written by the next one.
  await context.place(staged, folder);
  changeChatsState(context.roots.owner.chatsFile, (state) => {
    state.keptAside = { reason, file: join(folder, name) };
  });
  context.skipped(
    folder,
    `${reason}; the old chats are kept here, untouched, and the app starts without them`,
  );
}
