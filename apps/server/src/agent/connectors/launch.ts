// How a local MCP server's command is started: as the engine's own MCP client starts it, so that a
// server that runs here runs there too.
import { existsSync } from "node:fs";
import { win32 } from "node:path";
import type { Environment } from "@ombrelay/foundation/process/environment-values";

export type Launch = {
  file: string;
  args: string[];
  /** The arguments are already one quoted command line. */
  verbatim: boolean;
};

/**
 * Windows can start a script (and package runners are scripts) only through its command
 * interpreter.
 */
export function launchOf(
  program: string,
  args: string[],
  env: Environment = process.env,
  platform: NodeJS.Platform = process.platform,
  exists: (path: string) => boolean = existsSync,
): Launch {
  if (platform !== "win32") return { file: program, args, verbatim: false };
  // The command interpreter takes what follows a "/" for a switch.
  const file = (findOnWindows(program, env, exists) ?? program).replaceAll("/", "\\");
  if (/\.(exe|com)$/i.test(file)) return { file, args, verbatim: false };

  // A package's shim script parses its arguments a second time, so they are escaped twice.
  const times = /node_modules[\\/]\.bin[\\/][^\\/]+\.cmd$/i.test(file) ? 2 : 1;
  const line = [escaped(file), ...args.map((arg) => escaped(quoted(arg), times))].join(" ");
  return {
    file: variablesOf(env).get("COMSPEC") || "cmd.exe",
    args: ["/d", "/s", "/c", `"${line}"`],
    verbatim: true,
  };
}

/** A copy of the environment has case-sensitive names, unlike the environment on Windows. */
const variablesOf = (env: Environment) =>
  new Map(Object.entries(env).map(([name, value]) => [name.toUpperCase(), value]));

/**
 * The file of an installed program. Windows itself would look in the current folder first, which may
 * hold a program of that name from anyone.
 */
export function findOnWindows(
  program: string,
  env: Environment,
  exists: (path: string) => boolean = existsSync,
): string | undefined {
  const variables = variablesOf(env);
  const listed = (name: string, usual = "") =>
    (variables.get(name) || usual).split(";").filter(Boolean);
  const names = win32.extname(program)
    ? [program]
    : listed("PATHEXT", ".COM;.EXE;.BAT;.CMD").map((extension) => program + extension);
  const folders = /[\\/]/.test(program) ? [""] : listed("PATH");
  const files = folders.flatMap((folder) =>
    names.map((name) => (folder ? win32.join(folder, name) : name)),
  );
  return files.find(exists);
}

const quoted = (arg: string) => `"${arg.replace(/(\\*)"/g, '$1$1\\"').replace(/(\\*)$/, "$1$1")}"`;

const escaped = (text: string, times = 1): string =>
  times === 0 ? text : escaped(text.replace(/[()[\]%!^"`<>&|;, *?]/g, "^$&"), times - 1);
