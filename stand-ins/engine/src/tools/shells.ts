/** Which shell runs the agent's commands. */
import { existsSync } from "node:fs";
import { basename } from "node:path";

const WINDOWS_SHELL = ["powershell.exe", "-NoLogo", "-NoProfile", "-NonInteractive", "-Command"];

/** Shells that read the commands a model writes; others, such as fish, have a language of their own. */
const KNOWN_SHELLS = new Set(["sh", "bash", "zsh", "dash", "ksh"]);

/** The program and the arguments that stand before the command. */
export function shellFor(environment: NodeJS.ProcessEnv): [string, ...string[]] {
  const own = environment.SHELL;
  if (own && KNOWN_SHELLS.has(basename(own, ".exe")) && existsSync(own)) return [own, "-c"];
  if (process.platform === "win32") return WINDOWS_SHELL as [string, ...string[]];
  return [existsSync("/bin/bash") ? "/bin/bash" : "/bin/sh", "-c"];
}
