// The one-time move of an older installation's data, and the beta edition's first-start copy.

export type StepStatus = "running" | "done" | "partly done" | "failed" | "skipped";

/** Why the beta edition's copy left something out. */
export const CAUSES = ["newer", "damaged", "crashes", "space", "secret"] as const;
export type Cause = (typeof CAUSES)[number];

export type LeftOut = {
  what: "chats" | "undo" | "settings" | "skills" | "other";
  why: Cause | "other";
};

export type MoveAgainResult = {
  ran: boolean;
  /** `note` says why a step isn't done. */
  steps: { id: string; status: StepStatus; note?: string }[];
};

export type MoveChannels = {
  "ombrelay:move:run-again"(): MoveAgainResult;
  /** Why the old chats were set aside. Like the copy's notice, it is given once. */
  "ombrelay:move:chats-notice"(): { reason: string } | null;
  "ombrelay:move:copy-notice"(): { items: LeftOut[] } | null;
  /** The language that the normal edition had. */
  "ombrelay:move:copied-locale"(): string | null;
};

export type MoveReads = {
  /** Whether "Run the move again" means anything on this computer. */
  "ombrelay:move-sync": { available: boolean };
};

/** What the previous release's shell left for the window. */
export type MigrationChannels = {
  "ombrelay:migration:read"(): Record<string, unknown> | null;
  "ombrelay:migration:ack"(): { ok: boolean; moved: boolean };
};
