// The only words that usage counting sends. The window and the local server share these lists, so a
// count can hold nothing that a member wrote or named.

/** Sent with every batch. Raise it when a word changes its meaning. */
export const USAGE_LIST_VERSION = 1;
/** The most counts in one batch. */
export const USAGE_BATCH_MAX = 200;

/** The member's department. */
export const USAGE_ROLE_IDS = [
  "leadership",
  "operations",
  "administration",
  "finance",
  "sales",
  "support",
  "marketing",
  "people",
  "legal",
  "consulting",
  "engineering",
  "product",
  "research",
  "other",
] as const;

/** What the member hopes to use the app for, and the kind of the first task they picked. */
export const USAGE_HOPE_IDS = [
  "write",
  "slides",
  "data",
  "research",
  "review",
  "email",
  "files",
  "automate",
  "code",
] as const;

/** The jobs that the labelling model may name. */
export const USAGE_NAMED_JOB_IDS = [
  "write_document",
  "edit_text",
  "translate",
  "create_presentation",
  "create_visual",
  "data",
  "company_question",
  "research_topic",
  "explain_concept",
  "how_to",
  "brainstorm",
  "summarise",
  "review_document",
  "draft_email",
  "inbox",
  "calendar",
  "meeting_notes",
  "convert_files",
  "organise_files",
  "find_files",
  "automation",
  "code",
] as const;

/** "unclassified" is counted for a chat in which the model found no job. */
export const USAGE_JOB_IDS = [...USAGE_NAMED_JOB_IDS, "unclassified"] as const;

/** These are sent without an account. */
export const USAGE_BEFORE_SIGN_IN_STEP_IDS = [
  "app_opened",
  "sign_in_pressed",
  "create_account_pressed",
] as const;

/** The steps of the onboarding. */
export const USAGE_STEP_IDS = [
  ...USAGE_BEFORE_SIGN_IN_STEP_IDS,
  "signed_in",
  "role_answered",
  "role_skipped",
  "hopes_answered",
  "hopes_skipped",
  "task_picked",
  "looked_around",
  "documents_added",
  "documents_not_now",
  "first_task_sent",
] as const;

export const USAGE_RATING_IDS = ["up", "down"] as const;

/** Why an answer was rated down. */
export const USAGE_RATING_REASON_IDS = [
  "wrong",
  "not_what_i_asked",
  "did_not_finish",
  "too_slow",
  "other",
] as const;

const TIME_SAVED_BANDS = ["none", "under_15m", "15m_to_30m", "30m_to_1h", "1h_to_3h", "over_3h"];

/** The member's estimate of the time that a job saved, as "job:band". */
export const USAGE_TIME_SAVED_WORDS: readonly string[] = USAGE_NAMED_JOB_IDS.flatMap((job) =>
  TIME_SAVED_BANDS.map((band) => `${job}:${band}`),
);

export const USAGE_FEATURE_IDS = [
  "skill",
  "connector",
  "file_made",
  "starter",
  "scheduled_task_created",
  "scheduled_run",
] as const;

export type UsageRole = (typeof USAGE_ROLE_IDS)[number];
export type UsageJob = (typeof USAGE_JOB_IDS)[number];
export type UsageFeature = (typeof USAGE_FEATURE_IDS)[number];

/** One thing that happened once. */
export type UsageRecord = { kind: string; value: string };

/** What the window may report, by kind. The server counts everything else itself. */
export const WINDOW_USAGE_WORDS: ReadonlyMap<string, readonly string[]> = new Map<
  string,
  readonly string[]
>([
  ["hope", USAGE_HOPE_IDS],
  ["first_task", USAGE_HOPE_IDS],
  ["role_answer", [...USAGE_ROLE_IDS, "skipped"]],
  ["step", USAGE_STEP_IDS],
  ["rating", USAGE_RATING_IDS],
  ["rating_reason", USAGE_RATING_REASON_IDS],
  ["time_saved", USAGE_TIME_SAVED_WORDS],
  ["feature", ["starter"]],
]);

export const isWordOf = <Word extends string>(
  list: readonly Word[],
  value: unknown,
): value is Word => list.some((word) => word === value);

export const isUsageRole = (value: unknown): value is UsageRole => isWordOf(USAGE_ROLE_IDS, value);
