import type { ComputerUseCommands } from "@ombrelay/types/desktop/computer-use";
import type { Handlers } from "../bridge/handlers.ts";
import type { ComputerUse } from "../system/computer-use.ts";

export function createComputerUseCommands(
  helper: ComputerUse,
): Handlers<ComputerUseCommands, unknown> {
  async function openSetupAndCheck() {
    await helper.openSetupApp();
    return helper.checkPermissions();
  }
  return {
    getComputerUseMcpCommand: helper.mcpCommand,
    checkComputerUsePermissions: helper.checkPermissions,
    listRunningApps: helper.listRunningApps,
    openComputerUsePermissionSetup: openSetupAndCheck,
    openComputerUsePermissionSettings: openSetupAndCheck,
  };
}
