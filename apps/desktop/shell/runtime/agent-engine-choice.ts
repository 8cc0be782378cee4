// Which engine the organisation chose for its members. Its last choice is stored, so that the
// engine starts as chosen before the cloud has been asked and while it can't be.
import { join } from "node:path";
import { readJsonObject } from "@ombrelay/foundation/files/json-object";
import { replaceFileNow } from "./replace-file-now.ts";

export const AGENT_ENGINE_FILE = "agent-engine.json";

export type AgentEngineStore = ReturnType<typeof createAgentEngineStore>;

export function createAgentEngineStore({ userDataPath }: { userDataPath: string }) {
  const file = join(userDataPath, AGENT_ENGINE_FILE);

  /** Whether the maker's own harness was chosen; false while no choice is stored. */
  const harness = () => readJsonObject(file)?.plenvoHarness === true;

  return {
    harness,

    /**
     * Returns whether the choice changed. The window passes the cloud's value unchecked: only
     * `true` counts.
     */
    setHarness(next: unknown): boolean {
      const plenvoHarness = next === true;
      if (plenvoHarness === harness()) return false;
      replaceFileNow(file, `${JSON.stringify({ plenvoHarness })}\n`);
      return true;
    },
  };
}
