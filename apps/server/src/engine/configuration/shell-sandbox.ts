import { join } from "node:path";
import { SERVER_MODULES, shippedFolder } from "./plugin-files.ts";

/** Whether the agent's commands run in a sandbox. A decision of the build, never a setting. */
export const SHELL_SANDBOX_ON: boolean = false;

/** Named like the shell that each system starts. */
const WRAPPERS: Partial<Record<NodeJS.Platform, string>> = { darwin: "zsh", linux: "bash" };

/** What the engine starts in place of the system's shell. */
export function shellSandboxWrapperPath(
  platform: NodeJS.Platform = process.platform,
  here: string = SERVER_MODULES,
  isOn: boolean = SHELL_SANDBOX_ON,
): string | undefined {
  const wrapper = WRAPPERS[platform];
  return isOn && wrapper ? join(shippedFolder("shell-sandbox", here), wrapper) : undefined;
}
