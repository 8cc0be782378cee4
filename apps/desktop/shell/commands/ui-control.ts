// Tells the page how a program reaches the UI-control bridge.
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { trustSwitch } from "@ombrelay/foundation/build/trust-switches";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import type { UiControlCommands } from "@ombrelay/types/desktop/ui-control";
import type { Handlers } from "../bridge/handlers.ts";

type Needs = { discoveryFile: string; env: Environment; repoRoot: string };

export const createUiControlCommands = ({
  discoveryFile,
  env,
  repoRoot,
}: Needs): Handlers<UiControlCommands, unknown> => ({
  getUiControlBridgeInfo: () =>
    readFile(discoveryFile, "utf8")
      .then(JSON.parse)
      .catch(() => null),
  // The MCP server is a tool for developers and is never shipped.
  getOmbrelayUiMcpCommand: () =>
    trustSwitch.devMode(env)
      ? ["node", join(repoRoot, "packages", "ombrelay-ui-mcp", "index.ts")]
      : null,
  getOmbrelayUiMcpEnvironment: () => ({ OMBRELAY_UI_CONTROL_DISCOVERY: discoveryFile }),
});
