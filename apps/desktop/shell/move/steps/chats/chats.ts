// Brings the app's own chats out of the database that it once shared with other programs.
import { existsSync } from "node:fs";
import { copyFile, open } from "node:fs/promises";
import { dirname } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { BUSY_TIMEOUT_MS } from "@ombrelay/foundation/database/open-runtime-file";
import { firstExisting } from "@ombrelay/foundation/files/first-existing";
import { ensurePrivateFile } from "@ombrelay/foundation/files/private-files";
import { readChatsState } from "@ombrelay/foundation/move/chats-state";
import { changeChatsState } from "../../records.ts";
import { remove, removeSidecars } from "../../staging.ts";
import { counted, DONE, type MoveStepContext, type MoveStepResult } from "../../step.ts";
import { hasTable } from "../rows.ts";
import { endAsDamaged, endAsNewer, endAsTooLate } from "./chats-aside.ts";
import { consistentCopy, type RunJob, sizeOf, withDatabaseThread } from "./database-thread.ts";
import { startUndoHistory } from "./undo-history.ts";

const HOLDS_CHATS = "the engine's database already holds chats, not replaced";

export async function moveChats(context: MoveStepContext): Promise<MoveStepResult> {
  const { roots, old, skipped } = context;
  const source = firstExisting(old.engine.dbCandidates);
  if (!source) {
    // The history of chats that came at an earlier start may still be owed.
    const cameEarlier = context.wasPlaced(roots.engine.db);
    return cameEarlier ? startUndoHistory(context, old.engine.data) : DONE;
  }
  if ((await sizeOf(source)) === 0 && !existsSync(`${source}-wal`)) {
    skipped(source, "the old chat database is an empty file, nothing to move");
    return DONE;
  }
  // Only a move that has not yet brought the chats may replace the engine's database. A step that
  // found no old database is done, too, but has no state.
  const cameToAnEnd = context.wasDone && existsSync(roots.owner.chatsFile);
  const isSettled = cameToAnEnd || context.copy || context.wasPlaced(roots.engine.db);
  if (existsSync(roots.engine.db) && isSettled) skipped(source, HOLDS_CHATS);
  else {
    const ended = await withDatabaseThread((run) => moveDatabase(context, run, source));
    if (ended) return ended;
  }
  return startUndoHistory(context, dirname(source));
}

/** Resolves to a result when the step ends here, without the undo history. */
async function moveDatabase(
  context: MoveStepContext,
  run: RunJob,
  source: string,
): Promise<MoveStepResult | undefined> {
  const { roots, skipped } = context;
  const { chatsFile } = roots.owner;
  const { sessions, keptAside, damagedStarts } = readChatsState(chatsFile);
  const present = existsSync(roots.engine.db) ? await run("chatIdsIn", roots.engine.db) : [];
  if (present.some((id) => keptAside || Object.hasOwn(sessions, id))) {
    skipped(source, HOLDS_CHATS);
    return undefined;
  }
  // The running engine holds its database open. Ending "done" here would leave the chats behind
  // for good, since no start runs a finished step.
  if (context.mode !== "first" && existsSync(roots.engine.db)) {
    return { status: "partly done", note: "the old chats are taken at the next start" };
  }

  const whole = await consistentCopy(context, run, source);
  if ("broken" in whole) return endAsDamaged(context, source, whole);
  if (damagedStarts > 0) {
    changeChatsState(chatsFile, (state) => {
      state.damagedStarts = 0;
    });
  }
  const unknown = await run("countUnknownMigrations", whole.file);
  if (unknown > 0) return endAsNewer(context, source, whole.file, unknown);

  if (present.length === 0) await placeChats(context, run, whole.file);
  // An earlier start could not move them, and the member has begun new chats since.
  else if (await run("countOwnChats", whole.file)) return endAsTooLate(context, source, whole.file);
  else skipped(source, HOLDS_CHATS);
  return undefined;
}

async function placeChats(context: MoveStepContext, run: RunJob, whole: string) {
  const { roots, skipped } = context;
  const target = roots.engine.db;
  const staged = await context.stagePathFor(target);
  await remove(`${staged}-journal`);
  const { sessions, total, empty } = await run("filterChats", whole, staged, context.copy);
  await finishFile(staged);

  const others = total - Object.keys(sessions).length - empty;
  if (empty > 0) skipped(counted(empty, "empty chat"), "no message in it, nothing to move");
  if (others > 0) {
    skipped(
      `${others} of ${total} chats`,
      "not Plenvo's (a terminal OpenCode, another app or a test), left in the old database",
    );
  }
  // Before the database is placed: after a crash, the next start must know which history to copy.
  changeChatsState(roots.owner.chatsFile, (state) => {
    state.sessions = sessions;
    for (const project of Object.values(sessions)) state.snapshots[project] ??= "pending";
  });
  forgetChatLists(roots.server.runtimeDb);
  if (context.mode === "first" && !context.copy) {
    // A log left beside the target would be applied to the new file.
    await removeSidecars(target);
    await remove(target);
  }
  await context.place(staged, target);
}

/** After an earlier start without these chats, the server has empty lists on record as whole. */
function forgetChatLists(runtimeDb: string) {
  if (!existsSync(runtimeDb)) return;
  using database = new DatabaseSync(runtimeDb, { timeout: BUSY_TIMEOUT_MS });
  if (hasTable(database, "chat_lists")) database.exec("DELETE FROM chat_lists");
}

/** The other engine's chats are all the member's, and its store holds no login: it comes whole. */
export async function copyHarnessChats(context: MoveStepContext): Promise<MoveStepResult> {
  const { engine } = context.old;
  if (!("harnessDb" in engine) || !existsSync(engine.harnessDb)) return DONE;
  const whole = await withDatabaseThread((run) => consistentCopy(context, run, engine.harnessDb));
  if ("broken" in whole) {
    const reason = `the harness's chat store could not be copied whole (${whole.broken}); left out of the copy`;
    context.skipped(engine.harnessDb, reason, "damaged");
    return { status: "done", note: "the harness's chat store is damaged and was left out" };
  }
  const target = context.roots.engine.harnessDb;
  const staged = await context.stagePathFor(target);
  await copyFile(whole.file, staged);
  await finishFile(staged);
  await context.place(staged, target);
  return DONE;
}

/** Makes a database private, and has it on the disk before its name says that it is whole. */
async function finishFile(file: string) {
  await ensurePrivateFile(file);
  const handle = await open(file, "r+");
  await handle.sync().finally(() => handle.close());
}
