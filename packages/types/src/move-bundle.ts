// A move bundle is a zip with the pages, stored documents and skills that a member made in another
// assistant. The window sends it whole: to the server for the pages, to the shell for the skills.

/** Why a page can't be published as it is. */
export type MovePageProblem = "empty" | "no_index_html" | "too_many_files" | "too_large";

export type MovePageFacts = {
  sourceId: string;
  title: string;
  updatedAt: string | null;
  audience: "only_me" | "organization" | "people" | "unknown";
  peopleCount: number | null;
  /** The capabilities of the other assistant's page runtime that the page uses, sorted. */
  uses: string[];
  bytes: number;
  problem: MovePageProblem | null;
};

export type MoveBundleFacts = {
  source: "claude";
  format: number;
  skill: string | null;
  skills: string[];
  /** What was left out when the bundle was packed. */
  skipped: {
    sourceId: string | null;
    title: string | null;
    reason: string | null;
    kind: "page" | "skill" | "plugin";
  }[];
};

export type MovePagePreview = MovePageFacts & {
  fileCount: number;
  recordCount: number;
  /** The page keeps data, but the bundle was packed before data could be. */
  dataStaysInClaude: boolean;
  /** Some of its records are each person's own. */
  perPerson: boolean;
  movedBefore: boolean;
  /** Moving it again would replace a change that the member made here. */
  changedInBrivane: boolean;
};

export type MovePreview = MoveBundleFacts & { pages: MovePagePreview[] };

export type MovePlacement = {
  /** `path` is the full path of the page's folder. */
  placed: { sourceId: string; title: string; path: string }[];
  failed: { sourceId: string; title: string; code: MovePageProblem | "write_failed" }[];
};

export type MoveImportStop = "import_failed" | "owner_only" | "data_disabled" | "rate_limited";

/** Counts of records. An import that stopped can be run again: the cloud keeps what it has. */
export type MoveImportResult = {
  created: number;
  kept: number;
  refused: number;
  unmapped: number;
  unsent: number;
  reasons: Record<string, number>;
  stopped: MoveImportStop | null;
  complete: boolean;
};
