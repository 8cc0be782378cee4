// The contract of a step of the move, which is also a step of the beta edition's copy.
import { join } from "node:path";
import type { CopySource, Roots } from "@ombrelay/foundation/layout/folder-layout";
import type { TelemetryLevel } from "@ombrelay/telemetry";
import type { Cause } from "@ombrelay/types/desktop/move";

/** A step only adds what is missing, so it may be cut off and run again at any time. */
export type MoveStep = {
  /** Its key in the Owner mark and the report. */
  id: string;
  /** Runs only when every other step is done. */
  afterAll?: boolean;
  /** Once done or skipped it never runs again, even when the member asks for the move again. */
  once?: boolean;
  /** The old files and folders that it reads. While one is closed to the member, the step waits. */
  sources?(old: MoveStepContext["old"]): readonly string[];
  run(context: MoveStepContext): Promise<MoveStepResult>;
};

export type MoveStepResult = {
  status: "done" | "partly done" | "failed";
  note?: string;
  cause?: Cause;
  /** What the member can do about a failure. */
  advice?: string;
};

/** "first" at a start of the app, before the engine runs; "again" when the member asks. */
export type MoveMode = "first" | "again";

export type MoveStepContext = {
  roots: Roots;
  /** Where the step reads: the older layout, or in the copy the normal edition's folders. */
  old: Roots["old"] | CopySource;
  mode: MoveMode;
  /** An earlier run of the step ended "done", so everything that it copies has arrived once. */
  wasDone: boolean;
  /** Whether an earlier run of the step placed it. If it is gone now, the member deleted it. */
  wasPlaced(target: string): boolean;
  /** True in the beta edition's copy. */
  copy: boolean;
  copied(item: string): void;
  removed(item: string): void;
  skipped(item: string, reason: string, cause?: Cause): void;
  rememberLocale(locale: string): void;
  lowerTelemetry(level: TelemetryLevel): void;
  /** Starts work that outlives the step. Its result, if it has one, replaces the step's. */
  background(work: () => Promise<MoveStepResult | undefined>): void;
  /** Copies a file and its write-ahead log into staging. An old database is opened only there. */
  stageCopy(source: string): Promise<string>;
  /** An unused name beside the target, so that the rename into place stays on one volume. */
  stagePathFor(target: string): Promise<string>;
  /** Renames what was staged to the target, unless that exists. Resolves to whether it did. */
  place(staged: string, target: string): Promise<boolean>;
  /** Throws "ENOSPC" unless the disk has space for the bytes and a margin. */
  ensureFreeSpace(bytes: number, atPath: string): Promise<void>;
};

/** The member's old folders of one kind, such as "skills". The engine also reads the singular. */
export const oldFolders = ({ member }: MoveStepContext["old"], kind: "skills" | "commands") =>
  member.configDirs.flatMap((folder) => [join(folder, kind), join(folder, kind.slice(0, -1))]);

export const DONE: MoveStepResult = Object.freeze({ status: "done" });

export const ALREADY_THERE = "already there, not replaced";

/** "1 row", "2 rows". */
export const counted = (count: number, one: string, many = `${one}s`) =>
  `${count} ${count === 1 ? one : many}`;
