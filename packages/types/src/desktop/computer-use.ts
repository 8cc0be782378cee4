// The macOS helper through which the agent sees and operates other applications.

export type ComputerUsePermissions = {
  ok: boolean;
  accessibility: boolean;
  screenRecording: boolean;
  /** Present only when the helper could not be asked. */
  error?: string;
};

export type RunningApps = { ok: boolean; apps: string[] };

export type ComputerUseCommands = {
  getComputerUseMcpCommand(): string[] | null;
  checkComputerUsePermissions(): ComputerUsePermissions;
  listRunningApps(): RunningApps;
  openComputerUsePermissionSetup(): ComputerUsePermissions;
  openComputerUsePermissionSettings(): ComputerUsePermissions;
};
