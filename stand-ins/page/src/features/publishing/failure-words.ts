// A failed publish, withdraw or read in the member's words. The server's sentences are for the model.
import { type ArtifactFailureCode, isArtifactFailureCode } from "@ombrelay/types/artifact-failures";
import { createFailure, toFailure } from "../../clients/failure.ts";

/**
 * Shared by the codes for a changed file and a changed folder, which need the same advice.
 */
const CHANGED = "It changed while it was being read. Try again.";

/**
 * The Record type makes the compiler demand words for each artifact code, so a new code can't be
 * left without a sentence. Each entry ends with a full stop, because wordsFor may add another
 * sentence after it.
 */
const WORDS: Record<ArtifactFailureCode, string> = {
  invalid_path: "That is not a path to a page.",
  outside_workspace: "Only what lies in a project's folders can be published.",
  not_html: "Only a web page, a component or a folder with a page can be published.",
  file_not_found: "The file is not there.",
  not_a_file: "That is not an ordinary file.",
  hard_linked: "The file has a second name somewhere. Publish a copy of it.",
  file_unreadable: "The file can't be opened.",
  file_changed: CHANGED,
  folder_changed: CHANGED,
  empty_file: "The page is empty.",
  title_too_long: "The title is too long.",
  no_html_in_folder: "The folder has no page to open.",
  no_index_html: "The folder has several pages, and none is named index.html.",
  folder_not_movable: "The folder must lie in the project before it can be published.",
  destination_taken: "The project has another file of that name.",
  artifact_too_large: "It is too large to publish.",
  too_many_files: "The folder has too many files.",
  org_artifact_storage_full: "Your organisation has no room left for it.",
  artifact_exists: "It is published already, and your organisation's server can't update it.",
  unsupported_type: "Your organisation's server doesn't take this kind of file.",
  invalid_artifact: "Your organisation's server didn't accept it.",
  invalid_data_rules: "The page's rules for its records are not valid.",
  private_cannot_loosen: "What people saved in private must stay private.",
  unsafe_html_write: "What one person types into the page could run as code for the others.",
  compile_failed: "The page has an error in it. Ask the agent to fix it.",
  publish_denied: "Your organisation doesn't allow publishing.",
  publish_denied_by_policy: "Your organisation doesn't allow the agent to publish.",
  publish_not_approved: "You haven't approved this publish.",
  withdraw_needs_approval: "You haven't approved deleting the page's records.",
  withdraw_denied: "Only whoever published it, or an administrator, can withdraw it.",
  artifact_not_found: "No such page is published.",
  invalid_artifact_link: "That is not a link to an artifact.",
  other_console: "The link belongs to another organisation's console.",
  artifact_forbidden: "It isn't shared with you.",
  artifact_withdrawn: "It has been withdrawn.",
  not_signed_in: "Sign in first.",
  missing_org: "Choose an organisation first.",
  rate_limited: "Too many requests just now.",
  artifacts_not_offered: "Your organisation doesn't have artifacts.",
  artifacts_unavailable: "Your organisation's server doesn't answer. Try again in a moment.",
  cannot_ask: "You couldn't be asked, so nothing was done.",
  permission_rejected: "Nothing was done.",
  permission_denied: "The agent isn't allowed to do this.",
  publish_failed: "It couldn't be published. Try again.",
  withdraw_failed: "It couldn't be withdrawn. Try again.",
  read_failed: "It couldn't be read. Try again.",
};

/**
 * Writes a number of bytes in short form, counted in thousands and not in 1024s: 25000000 becomes
 * "25MB".
 */
const SIZE = new Intl.NumberFormat("en", {
  notation: "compact",
  style: "unit",
  unit: "byte",
  unitDisplay: "narrow",
});

/**
 * Adds at most one number to the sentence, and a wait goes before a limit. "rate_limited" with
 * retryAfter 30 gives "Too many requests just now. Try again in 30 s." Values that aren't numbers
 * are ignored, because the details come untyped.
 */
function wordsFor(code: ArtifactFailureCode, { limit, retryAfter }: Record<string, unknown> = {}) {
  if (typeof retryAfter === "number") return `${WORDS[code]} Try again in ${retryAfter} s.`;
  if (typeof limit !== "number") return WORDS[code];
  // For these two codes the limit is a size in bytes. For others it is printed as it is:
  // "too_many_files" with limit 500 ends in "The limit is 500."
  const isSize = code === "artifact_too_large" || code === "org_artifact_storage_full";
  return `${WORDS[code]} The limit is ${isSize ? SIZE.format(limit) : limit}.`;
}

/** Throws a route's error again, reworded when it has one of the artifact codes. */
export function reworded(error: unknown): never {
  // Only the message changes; the failure's other fields are carried over, so code that looks at
  // them goes on working. An error without an artifact code is thrown as it came, not in its
  // converted form.
  const failure = toFailure(error);
  const { code, details } = failure;
  throw isArtifactFailureCode(code)
    ? createFailure({ ...failure, message: wordsFor(code, details) })
    : error;
}

/** The words for a tool's result that ends in a failure's code line. */
export function toolFailureWords(result = ""): string | undefined {
  // Takes the code line only if it is the very end of the text and fills its line: compact JSON
  // with "code" first and nothing but numbers after it. A result that ends in
  // {"code":"artifact_too_large","limit":25000000} gives "It is too large to publish. The limit is
  // 25MB." JSON in the middle of an output, or with text behind it, is not taken for a failure.
  const line = /(?:^|\n)(\{"code":"\w+"(?:,"\w+":[\d.]+)*\})$/.exec(result)?.[1];
  // Without a match an empty object is parsed, so code is undefined and there are no words. With
  // one, the remaining fields are the numbers that wordsFor looks through for a wait or a limit.
  const { code, ...numbers } = JSON.parse(line ?? "{}");
  // A code that isn't an artifact code also gives undefined, and FailureLine then shows nothing.
  return isArtifactFailureCode(code) ? wordsFor(code, numbers) : undefined;
}
