// A tool call in the member's words.
import {
  ADDED_FOLDER_KEPT_REFUSAL_TAG,
  FOLDER_BOUNDARY_REFUSAL_TAG,
} from "@ombrelay/types/refusal-tags";
import type { ToolPart } from "../../clients/engine-types.ts";

/** For each known tool: what it does, and the argument that says to what. */
const TOOLS = new Map([
  ["read", { verb: "Read", argument: "filePath" }],
  ["write", { verb: "Write", argument: "filePath" }],
  ["edit", { verb: "Edit", argument: "filePath" }],
  ["apply_patch", { verb: "Change files", argument: "" }],
  ["bash", { verb: "Run", argument: "command" }],
  ["glob", { verb: "Find files", argument: "pattern" }],
  ["grep", { verb: "Search for", argument: "pattern" }],
  ["webfetch", { verb: "Fetch", argument: "url" }],
  ["web_open", { verb: "Open", argument: "url" }],
  ["web_navigate", { verb: "Go to", argument: "url" }],
  ["web_snapshot", { verb: "Read the page", argument: "" }],
  ["web_click", { verb: "Click in the page", argument: "" }],
  ["web_fill", { verb: "Fill in a field", argument: "" }],
  ["web_screenshot", { verb: "Take a picture of the page", argument: "" }],
  ["web_act", { verb: "In the browser:", argument: "action" }],
  ["skill", { verb: "Use the skill", argument: "name" }],
  ["task", { verb: "Delegate", argument: "description" }],
  ["present", { verb: "Present", argument: "path" }],
  ["publish", { verb: "Publish", argument: "path" }],
  ["withdraw", { verb: "Withdraw", argument: "path" }],
  ["read_artifact", { verb: "Read the published page", argument: "link" }],
  ["pdf", { verb: "Print", argument: "html" }],
  ["create_skill", { verb: "Show the skill", argument: "path" }],
  ["goal", { verb: "Goal:", argument: "action" }],
  ["offer_report", { verb: "Offer to write a report", argument: "" }],
  ["unpack", { verb: "Unpack", argument: "path" }],
  ["run_attached_file", { verb: "Run", argument: "path" }],
  ["look_at_image", { verb: "Look at an image", argument: "question" }],
  ["brivane-cloud_search_capabilities", { verb: "Search the organisation for", argument: "query" }],
  ["execute_capability", { verb: "Use", argument: "name" }],
  ["ombrelay_context", { verb: "Look at the app", argument: "" }],
  ["ombrelay_docs_search", { verb: "Search the app's guide for", argument: "query" }],
  ["ombrelay_query", { verb: "Ask the app", argument: "id" }],
  ["ombrelay_execute", { verb: "Have the app do", argument: "id" }],
  ["question", { verb: "Ask you", argument: "" }],
]);

/**
 * Each pair holds how a refusal's text begins and the badge for it. The match is by exact prefix,
 * upper and lower case included, and the first pair that fits wins. The same words further on in a
 * result don't count, so a file that merely quotes them isn't taken for a refusal.
 */
const REFUSALS = [
  [FOLDER_BOUNDARY_REFUSAL_TAG, "Outside this chat's folders"],
  [ADDED_FOLDER_KEPT_REFUSAL_TAG, "Kept in the added folder"],
  ["The user rejected permission", "Denied"],
  ["The user has specified a rule", "Not allowed"],
] as const;

/**
 * Turns a call's raw state into what `ToolCall` shows. An error goes before the output. A call
 * that has neither yet gives an empty result, which the card leaves out.
 */
export function describeCall({ tool, state }: ToolPart) {
  // A tool that isn't in the map goes by its own name: `my_tool` reads "my_tool".
  const { verb, argument } = TOOLS.get(tool) ?? { verb: tool, argument: "" };
  // The input's values can be of any type, or be absent, so only a string is passed on as the
  // subject.
  const subject = state.input[argument];
  // With the turn going on after a refusal, its text is the call's result.
  const result = state.error ?? state.output ?? "";
  // Without a match the empty array leaves `start` as "" and `refusal` undefined, and the result
  // below stays whole.
  const [start = "", refusal] = REFUSALS.find(([words]) => result.startsWith(words)) ?? [];
  // A bracketed tag is meant for programs and is cut off: "[tag] Not here" becomes "Not here". The
  // sentences among the prefixes can be read as they are, so they stay in the result.
  return {
    verb,
    subject: typeof subject === "string" ? subject : undefined,
    refusal,
    result: start.startsWith("[") ? result.slice(start.length).trimStart() : result,
  };
}

/** A line has no room for a long path, whose end says the most. Anything else is left as it is. */
export function shortened(subject: string) {
  // A slash or a drive letter must come first and no whitespace may follow, so a long command such
  // as `/bin/ls -l …` keeps its full text.
  const isLongPath = subject.length > 48 && /^(?:[a-z]:)?[\\/]\S+$/i.test(subject);
  // The greedy match runs up to the last separator, which the lookahead keeps:
  // `/home/me/projects/garden/notes/2024/spring/planting-plan.md` has 59 characters and becomes
  // `…/planting-plan.md`.
  return isLongPath ? subject.replace(/^.*(?=[\\/])/, "…") : subject;
}
