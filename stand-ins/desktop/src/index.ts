export { findChromium } from "./chromium/find.ts";
export type { FaultName } from "./faults.ts";
export { type Control, connectControl, waitFor, waitLimitMs } from "./launch/control-client.ts";
export { type LaunchedApp, type LaunchOptions, launchApp } from "./launch/launch.ts";
export { patient } from "./patience.ts";
export type { Answer, MenuEntry, Shown, ShownOf, WindowState } from "./remote/messages.ts";
export type { Report } from "./settings.ts";
