// The engine's own rules change only when it reloads, which waits until no chat runs. This guard makes
// a tool that the organisation has switched off unusable from the next call on.
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { wildcardMatches } from "../../core/engine-client/wildcards.ts";
import type { BeforeToolCall } from "../folder-guards/tool-calls.ts";
import { callLocalServer } from "../loopback-call.ts";

const LIMIT_MS = 3000;

type Refusal = { tools: readonly string[]; sentence: string };

/** What the member is told of a tool that is switched off; undefined for any other. */
export const refusalOf = (refusals: readonly Refusal[], tool: string): string | undefined =>
  refusals.find(({ tools }) => tools.some((name) => wildcardMatches(tool, name)))?.sentence;

export function createOrgControlsGuard(env: Environment): BeforeToolCall {
  let known: Refusal[] = [];
  return async ({ tool }) => {
    try {
      const signal = AbortSignal.timeout(LIMIT_MS);
      const { refusals } = await callLocalServer("/app/org-controls", { env, signal });
      if (Array.isArray(refusals)) known = refusals;
    } catch (error) {
      // The last known switches stay in force, beside the engine's own rules.
      console.warn("[org-controls] could not be read:", messageOf(error));
    }
    const refusal = refusalOf(known, tool);
    if (refusal) throw new Error(refusal);
  };
}
