// Every desktop command, as a function type whose result is written without `Promise`. The shell's
// table and the page's `invokeDesktop` both take their types from this map.

import type { AppCommands, RelaunchProbeCommands } from "./app.ts";
import type { BootstrapCommands } from "./bootstrap.ts";
import type { BrowserCommands } from "./browser.ts";
import type { CommandFileCommands } from "./command-files.ts";
import type { ComputerUseCommands } from "./computer-use.ts";
import type { EngineConfigCommands, InstructionCommands } from "./member-files.ts";
import type { MenuCommands } from "./menu.ts";
import type { MoveSkillCommands } from "./move-skills.ts";
import type { NotificationCommands } from "./notifications.ts";
import type { PickerCommands, SurfaceProbeCommands } from "./pickers.ts";
import type { ResetCommands } from "./reset.ts";
import type { RuntimeCommands } from "./runtime.ts";
import type { SetupCommands } from "./setup.ts";
import type { SecureStorageProbeCommands } from "./sign-in.ts";
import type { SkillCommands } from "./skills.ts";
import type { AppSurfaceCommands, FetchCommands, LocalFileCommands } from "./system.ts";
import type { UiControlCommands } from "./ui-control.ts";
import type { WindowCommands } from "./windows.ts";
import type { WorkspaceCommands } from "./workspaces.ts";

// biome-ignore format: one subject a line
export type DesktopCommandMap =
  & AppCommands
  & AppSurfaceCommands
  & BootstrapCommands
  & BrowserCommands
  & CommandFileCommands
  & ComputerUseCommands
  & EngineConfigCommands
  & FetchCommands
  & InstructionCommands
  & LocalFileCommands
  & MenuCommands
  & MoveSkillCommands
  & NotificationCommands
  & PickerCommands
  & ResetCommands
  & RuntimeCommands
  & SetupCommands
  & SkillCommands
  & UiControlCommands
  & WindowCommands
  & WorkspaceCommands;

/** What the page may call: the table's commands and, in a test build, the probes. */
export type CallableCommands = DesktopCommandMap &
  SurfaceProbeCommands &
  RelaunchProbeCommands &
  SecureStorageProbeCommands;
