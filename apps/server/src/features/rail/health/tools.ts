// The tools that a working rail needs, and the time limit of every check.
import { appVariable } from "@ombrelay/foundation/process/app-variables";
import { REQUIRED_CLOUD_AGENT_TOOL_IDS } from "../../../agent/connectors/tool-denies.ts";

/** As the rail itself lists them. */
export const OMBRELAY_CLOUD_DIRECT_TOOL_NAMES = ["search_capabilities", "execute_capability"];

/** As the engine offers them. */
export const OMBRELAY_CLOUD_EXPECTED_TOOLS = REQUIRED_CLOUD_AGENT_TOOL_IDS;

/** When the engine has these tools, it has loaded the app's plugins. */
export const OMBRELAY_CLOUD_PLUGIN_CANARIES = ["ombrelay_docs_search", "ombrelay_query"];

export type PresentMissingSplit = { expected: string[]; present: string[]; missing: string[] };

export const splitPresentMissing = (
  ids: readonly unknown[],
  expected: string[],
): PresentMissingSplit => ({
  expected,
  present: expected.filter((id) => ids.includes(id)),
  missing: expected.filter((id) => !ids.includes(id)),
});

/** For tools that weren't looked for. */
export const unknownSplit = (expected: string[]): PresentMissingSplit => ({
  expected,
  present: [],
  missing: [],
});

export const engineProbeTimeoutMs = (): number =>
  Number(appVariable("OMBRELAY_CLOUD_MCP_PROBE_TIMEOUT_MS")) || 5000;
