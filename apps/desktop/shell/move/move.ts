// Brings an older installation's data into the app's own folders: once, without a question, and
// resuming across starts. Given the normal edition's folders as its source, it is the beta's copy.
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { APP_IDENTITY, IDENTITIES } from "@ombrelay/foundation/build/build-identity";
import { firstExisting } from "@ombrelay/foundation/files/first-existing";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import { readChatsState } from "@ombrelay/foundation/move/chats-state";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { textOf } from "@ombrelay/foundation/values/texts";
import type { LeftOut, MoveAgainResult } from "@ombrelay/types/desktop/move";
import { copyLeftOut } from "./copy-notice.ts";
import { type GateFacts, moveAllowed } from "./gate.ts";
import { createMoveRecords, OWNER_MARK_FORMAT_VERSION, type OwnerMark } from "./records.ts";
import type { StepNeeds } from "./run-step.ts";
import { allDone, createRunner, isOwedToCopy, isSettled, type MoveRun } from "./runner.ts";
import type { MoveStep } from "./step.ts";
import { COPY_STEPS, MOVE_STEPS } from "./step-lists.ts";
import { namesOwnAgent } from "./steps/chats/own-agent.ts";

export type MoveOptions = Omit<GateFacts, "roots"> &
  Pick<StepNeeds, "roots" | "appVersion" | "copySource" | "freeBytes" | "lowerTelemetry"> & {
    steps?: readonly MoveStep[];
    log?(line: string): void;
    report?(run: MoveRun): void;
  };

export type Move = ReturnType<typeof createMove>;

/** What makes the move the beta edition's copy; nothing where there is no edition to copy from. */
export const copyOptions = ({ copySource }: Roots) =>
  copySource ? { steps: COPY_STEPS, copySource } : {};

/** Make it before the first window, whose files would make a fresh install look like an upgrade. */
export function createMove(options: MoveOptions) {
  const { roots, copySource, steps = MOVE_STEPS, log = (line) => console.info(line) } = options;
  const records = createMoveRecords(roots.owner);
  const markAtStart = records.readMark();
  const { lastRunVersionFile, authFile, workspacesFile } = roots.desktop;
  const signsOfUse = copySource?.seenFiles ?? [lastRunVersionFile, authFile, workspacesFile];
  const hasOldData = firstExisting(signsOfUse) !== undefined;
  const mayBegin =
    hasOldData && moveAllowed(options, IDENTITIES[copySource ? "beta" : "normal"].appId);

  const runs = createJobQueue();
  const booted = Promise.withResolvers<void>();
  const background = new Set<Promise<void>>();
  let boot: Promise<void> | undefined;

  const newMark = (): OwnerMark => ({
    app: APP_IDENTITY.appId,
    identity: options.identity,
    formatVersion: OWNER_MARK_FORMAT_VERSION,
    lastWriterVersion: options.appVersion,
    move: null,
  });

  function trackBackground(ended: Promise<void>) {
    background.add(ended);
    void ended.then(() => background.delete(ended));
  }

  const runner = createRunner({ ...options, records, steps, log, newMark, trackBackground });

  function shouldRun(): boolean {
    if (!markAtStart) return mayBegin;
    const { move } = markAtStart;
    if (!move) return false;
    return steps.some(({ id }) =>
      copySource ? isOwedToCopy(move, id) : !isSettled(move.steps[id]?.status),
    );
  }

  async function bootOnce() {
    if (shouldRun()) return await runs.run(() => runner.run("first"));
    // Without a mark, a build that may not move leaves the old data to one that may.
    if (markAtStart || (hasOldData && !copySource)) return;
    try {
      if (!records.readMark()) records.writeMark(newMark());
    } catch (error) {
      log(`[move] could not write the Owner mark: ${messageOf(error)}`);
    }
  }

  async function backgroundSettled() {
    while (background.size > 0) await Promise.all(background);
  }

  /** The move record, once the boot and the run under way have ended. */
  const settledMove = () => booted.promise.then(() => runs.run(records.readMove));

  return {
    shouldRun,
    backgroundSettled,
    quitting: runner.quitting,
    /** Runs once in a process, and never rejects. */
    runAtBoot: () => (boot ??= bootOnce().finally(booted.resolve)),

    done(): boolean {
      const mark = records.readMark();
      return mark !== undefined && (!mark.move || allDone(steps, mark.move));
    },

    /**
     * Set while a later start may still bring the older version's chats: to what the member can do about it,
     * or to an empty text.
     */
    async whyChatsAreOwed(): Promise<string | undefined> {
      const { status, advice = "" } = records.readMove()?.steps.chats ?? {};
      if (copySource || !status || isSettled(status)) return undefined;
      const { sessions, keptAside } = readChatsState(roots.owner.chatsFile);
      // Only their undo history may be on its way.
      const haveCome = Object.keys(sessions).length > 0;
      if (haveCome || keptAside) return undefined;
      const source = firstExisting(roots.old.engine.dbCandidates);
      // One that can't be read may hold some.
      const holdsSome = source && (await namesOwnAgent(source).catch(() => true));
      return holdsSome ? advice : undefined;
    },

    available: () => !copySource && Boolean(markAtStart?.move || mayBegin || records.readMove()),

    async runAgain(): Promise<MoveAgainResult> {
      if (copySource || !(mayBegin || records.readMove())) return { ran: false, steps: [] };
      // A step that ran beside its own background work would write to the same staging names.
      await runs.run(() => backgroundSettled().then(() => runner.run("again")));
      const entries = Object.entries(records.readMove()?.steps ?? {});
      const steps = entries.map(([id, { status, note }]) => ({
        id,
        status,
        ...(note && { note }),
      }));
      return { ran: true, steps };
    },

    setupPending: async () => (await settledMove())?.setupAfterMove === true,

    setupRan(): void {
      if (records.readMove()?.setupAfterMove !== true) return;
      records.changeMove((move) => {
        move.setupAfterMove = false;
      });
    },

    copiedLocale: async () =>
      (copySource && textOf((await settledMove())?.carried?.locale)) ?? null,

    /** What the copy left out; null when that is nothing, and from the second call on. */
    async copyNotice(): Promise<{ items: LeftOut[] } | null> {
      if (!copySource) return null;
      await settledMove().then(backgroundSettled);
      const move = records.readMove();
      if (!move || move.noticeShown) return null;
      const chats = readChatsState(roots.owner.chatsFile);
      const items = copyLeftOut({ steps: move.steps, report: records.readReport().steps, chats });
      if (items.length === 0) return null;
      records.changeMove((stored) => {
        stored.noticeShown = true;
      });
      return { items };
    },
  };
}

/** "will-quit" is the one event that a quit which is held or called off never reaches. */
export function noteQuitOf(
  app: { on(event: "will-quit", listener: () => void): unknown },
  move: Pick<Move, "quitting">,
): void {
  app.on("will-quit", move.quitting);
}
