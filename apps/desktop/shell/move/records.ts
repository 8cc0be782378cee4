// The move's three files. Each change reads the file, edits it and replaces it in one synchronous
// stretch, so that no writer undoes another's change and the last one before a quit is whole.
import { readJsonObject } from "@ombrelay/foundation/files/json-object";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import { type ChatsState, readChatsState } from "@ombrelay/foundation/move/chats-state";
import { jsonText } from "@ombrelay/foundation/values/json-text";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import type { Cause, StepStatus } from "@ombrelay/types/desktop/move";
import { replaceFileNow } from "../runtime/replace-file-now.ts";
import type { MoveMode } from "./step.ts";

export const OWNER_MARK_FORMAT_VERSION = 1;

export type StepEntry = {
  status: StepStatus;
  startedAt?: string;
  finishedAt?: string;
  version?: string;
  note?: string;
  cause?: Cause;
  /** What the member can do about a failure. */
  advice?: string;
  /** Why a step that was cut off is tried again or skipped. */
  reason?: string;
  /** How often in a row it was cut off by a crash, and how often by a quit. */
  interrupted?: number;
  quits?: number;
  /** The app quit while the step ran. */
  quit?: true;
  /** Work that the step began was still going on. At a later start, it has been cut off. */
  inBackground?: true;
  /** An earlier run ended "done". */
  wasDone?: true;
};

export type MoveRecord = {
  startedAt: string;
  /** The window's setup must run once more. */
  setupAfterMove: boolean;
  steps: Record<string, StepEntry>;
  // The rest belongs to the beta edition's copy.
  copiedFrom?: string;
  carried?: { locale?: string };
  copyDone?: true;
  noticeShown?: true;
};

export type OwnerMark = {
  app: string;
  identity: string;
  formatVersion: number;
  lastWriterVersion: string;
  /** Null for a fresh install, which never moves. */
  move: MoveRecord | null;
};

export type SkippedItem = { item: string; reason: string; cause?: Cause };

export type ReportEntry = {
  status: StepStatus;
  copied?: string[];
  removed?: string[];
  skipped?: SkippedItem[];
  note?: string;
};

export type MoveReport = {
  steps: Record<string, ReportEntry>;
  lastRun?: { mode: MoveMode; startedAt: string; version: string };
};

export type MoveRecords = ReturnType<typeof createMoveRecords>;

/** A file that is damaged counts as absent. */
export function createMoveRecords({ markFile, moveReportFile }: Roots["owner"]) {
  function readMark(): OwnerMark | undefined {
    const mark = readJsonObject(markFile);
    if (!mark) return undefined;
    const { move } = mark;
    return { ...mark, move: isRecord(move) ? withSteps(move) : null } as OwnerMark;
  }

  const writeMark = (mark: OwnerMark) => replaceFileNow(markFile, jsonText(mark));
  const readReport = () => withSteps(readJsonObject(moveReportFile) ?? {}) as MoveReport;

  return {
    readMark,
    writeMark,
    readReport,
    readMove: () => readMark()?.move ?? undefined,
    /** Does nothing without a move record: a Reset may have removed it while work was going on. */
    changeMove(change: (move: MoveRecord) => void): void {
      const mark = readMark();
      if (!mark?.move) return;
      change(mark.move);
      writeMark(mark);
    },
    changeReport(change: (report: MoveReport) => void): void {
      const report = readReport();
      change(report);
      replaceFileNow(moveReportFile, jsonText(report));
    },
  };
}

function withSteps(record: Record<string, unknown>): object {
  const entries = Object.entries(fieldsOf(record.steps));
  return {
    ...record,
    steps: Object.fromEntries(entries.filter(([, entry]) => isRecord(entry))),
  };
}

export function changeChatsState(file: string, change: (state: ChatsState) => void): void {
  const state = readChatsState(file);
  change(state);
  replaceFileNow(file, jsonText({ version: 1, ...state }));
}

/** Why the old chats were set aside; null when they weren't, and from the second call on. */
export function takeChatsNotice(file: string): { reason: string } | null {
  const { keptAside, noticeShown } = readChatsState(file);
  if (!keptAside || noticeShown) return null;
  changeChatsState(file, (state) => {
    state.noticeShown = true;
  });
  return { reason: keptAside.reason };
}
