// Every channel between a window's page and the shell, by kind. The shell's registrations and the
// bridge script both take their types from these maps.

import type { AppChannels, AppReads, MemberKeyChannels, ShellChannels } from "./app.ts";
import type {
  ArtifactViewChannels,
  ArtifactViewPushes,
  PreviewChannels,
} from "./artifact-views.ts";
import type { BootstrapReads } from "./bootstrap.ts";
import type { BrowserChannels, BrowserPushes } from "./browser.ts";
import type { CloudChannels } from "./cloud.ts";
import type { MenuPushes } from "./menu.ts";
import type { MigrationChannels, MoveChannels, MoveReads } from "./move.ts";
import type { RuntimePushes } from "./runtime.ts";
import type { SetupChannels, SetupMessages, SetupPushes } from "./setup.ts";
import type { SignInChannels, SignInPushes } from "./sign-in.ts";
import type { SupportChannels } from "./support.ts";
import type { TerminalChannels, TerminalPushes } from "./terminal.ts";
import type { ArchitectureChannels, UpdaterChannels, UpdaterPushes } from "./updater.ts";
import type { MicrophoneChannels, WindowPushes } from "./windows.ts";

/** Carries a command of `commands.ts` and its arguments. */
export type CommandChannel = { "ombrelay:desktop"(command: string, ...args: unknown[]): unknown };

/** Requests: the page waits for the result, which is written here without `Promise`. */
// biome-ignore format: one subject a line
export type DesktopChannels =
  & CommandChannel
  & AppChannels
  & ArchitectureChannels
  & ArtifactViewChannels
  & BrowserChannels
  & CloudChannels
  & MemberKeyChannels
  & MicrophoneChannels
  & MigrationChannels
  & MoveChannels
  & PreviewChannels
  & SetupChannels
  & ShellChannels
  & SignInChannels
  & SupportChannels
  & TerminalChannels
  & UpdaterChannels;

/** Values that the bridge script reads synchronously at every load of a page. */
// biome-ignore format: one subject a line
export type DesktopReads =
  & AppReads
  & BootstrapReads
  & MoveReads;

/** One-way messages from the page, each with its payload. */
// biome-ignore format: one subject a line
export type DesktopMessages =
  & { "ombrelay:menu-overlay:dismiss": undefined }
  & SetupMessages;

/** Pushes from the shell, each with its payload. */
// biome-ignore format: one subject a line
export type DesktopPushes =
  & ArtifactViewPushes
  & BrowserPushes
  & MenuPushes
  & RuntimePushes
  & SetupPushes
  & SignInPushes
  & TerminalPushes
  & UpdaterPushes
  & WindowPushes;
