// Every desktop command, as a function type whose result is written without `Promise`. The shell's
// table and the page's `invokeDesktop` both take their types from this map.
import type { AppCommands, EvalProbeCommands } from "./app.ts";
import type { WindowCommands } from "./windows.ts";

// biome-ignore format: one subject a line
export type DesktopCommandMap =
  & AppCommands
  & WindowCommands;

/** What the page may call: the table's commands and, in a test build, the probes. */
export type CallableCommands = DesktopCommandMap & EvalProbeCommands;
