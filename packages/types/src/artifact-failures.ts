// How the artifact tools and routes name a failure. The model gets an English sentence; the window
// reads the code and its numbers, and words the failure in the member's language.

export const ARTIFACT_FAILURE_CODES = [
  // What the agent named
  "invalid_path",
  "outside_workspace",
  "not_html",
  "file_not_found",
  "not_a_file",
  "hard_linked",
  "file_unreadable",
  "file_changed",
  "folder_changed",
  "empty_file",
  "title_too_long",
  "no_html_in_folder",
  "no_index_html",
  "folder_not_movable",
  "destination_taken",
  // The caps
  "artifact_too_large",
  "too_many_files",
  "org_artifact_storage_full",
  // What is wrong with the page
  "artifact_exists",
  "unsupported_type",
  "invalid_artifact",
  "invalid_data_rules",
  "private_cannot_loosen",
  "unsafe_html_write",
  "compile_failed",
  // Who may
  "publish_denied",
  "publish_denied_by_policy",
  "publish_not_approved",
  "withdraw_needs_approval",
  "withdraw_denied",
  "artifact_not_found",
  "invalid_artifact_link",
  "other_console",
  "artifact_forbidden",
  "artifact_withdrawn",
  // The member's sign-in and the cloud
  "not_signed_in",
  "missing_org",
  "rate_limited",
  "artifacts_not_offered",
  "artifacts_unavailable",
  "cannot_ask",
  "permission_rejected",
  "permission_denied",
  // Anything else, by tool
  "publish_failed",
  "withdraw_failed",
  "read_failed",
] as const;

export type ArtifactFailureCode = (typeof ARTIFACT_FAILURE_CODES)[number];

const CODES: ReadonlySet<unknown> = new Set(ARTIFACT_FAILURE_CODES);

export const isArtifactFailureCode = (value: unknown): value is ArtifactFailureCode =>
  CODES.has(value);

/** The numbers that a code carries when they are known, in the order of the code line. */
export const ARTIFACT_FAILURE_NUMBERS: {
  readonly [Code in ArtifactFailureCode]?: readonly string[];
} = {
  artifact_too_large: ["limit", "size"],
  org_artifact_storage_full: ["limit", "used", "size"],
  too_many_files: ["limit", "count"],
  title_too_long: ["limit", "length"],
  rate_limited: ["retryAfter"],
};

/** How the engine's own errors begin when it refuses a tool call. */
export const ENGINE_REFUSAL_PREFIXES = {
  rejected: "The user rejected permission to use this specific tool call",
  forbiddenByRule:
    "The user has specified a rule which prevents you from using this specific tool call",
} as const;

/** Those of the code's numbers that the fields hold. A missing one is left out, never made up. */
export function failureNumbers(
  code: ArtifactFailureCode,
  fields: Record<string, unknown>,
): Record<string, number> {
  const names = ARTIFACT_FAILURE_NUMBERS[code] ?? [];
  return Object.fromEntries(
    names.flatMap((name) => (Number.isFinite(fields[name]) ? [[name, Number(fields[name])]] : [])),
  );
}

/** The last line of a failed tool call's text. */
export const failureCodeLine = (code: ArtifactFailureCode, details: Record<string, unknown> = {}) =>
  JSON.stringify({ code, ...failureNumbers(code, details) });
