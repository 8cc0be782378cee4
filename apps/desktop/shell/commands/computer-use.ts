/*
 * Hands the page's computer-use commands to the helper, three of them directly and the two setup
 * commands through one shared function.
 */
import type { ComputerUseCommands } from "@ombrelay/types/desktop/computer-use";
import type { Handlers } from "../bridge/handlers.ts";
import type { ComputerUse } from "../system/computer-use.ts";

export function createComputerUseCommands(
  helper: ComputerUse,
): Handlers<ComputerUseCommands, unknown> {
  async function openSetupAndCheck() {
    // Must come first: the permissions returned are those read after the setup app was opened, and
    // a failed opening skips the check.
    await helper.openComputerUseSetupApp();
    return helper.checkComputerUsePermissions();
  }
  // The helper's functions are passed on without their object, so they must not rely on `this`.
  return {
    getComputerUseMcpCommand: helper.getComputerUseMcpCommand,
    checkComputerUsePermissions: helper.checkComputerUsePermissions,
    listRunningApps: helper.listRunningApps,
    openComputerUsePermissionSetup: openSetupAndCheck,
    openComputerUsePermissionSettings: openSetupAndCheck,
  };
}
