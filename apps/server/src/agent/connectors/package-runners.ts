// Package runners such as npx: they install a connector's program when it is started.

/**
 * `flags` are the options that name the package, `valued` the usual others whose value is an argument
 * of its own; `registry` are the variables that select a registry.
 */
export const RUNNERS = {
  npx: {
    index: "npm",
    flags: ["-p", "--package"],
    valued: ["--registry"],
    registry: ["npm_config_registry", "NPM_CONFIG_REGISTRY"],
  },
  uvx: {
    index: "pypi",
    flags: ["--from"],
    valued: ["-p", "--python", "--with", "--index-url", "--extra-index-url"],
    registry: ["UV_DEFAULT_INDEX", "UV_INDEX_URL", "PIP_INDEX_URL"],
  },
} as const;

type Runner = keyof typeof RUNNERS;
export type AddonPackage = { index: "npm" | "pypi"; name: string };

/** What the command downloads from a registry; null for one that downloads nothing there. */
export function addonPackageOf(command: readonly string[]): AddonPackage | null {
  const runner = runnerOf(command);
  if (!runner) return null;
  const { index } = RUNNERS[runner];
  const spec = packageIn(runner, command.slice(1)) ?? "";
  // Strip the version, but keep the "@" that starts a scope.
  const name =
    index === "npm" ? spec.replace(/(?<=.)@.*$/s, "") : spec.replace(/[=<>!~[@;\s].*$/s, "");
  // A runner also accepts folders and URLs, which are not registry packages.
  return /^(@[\w.~-]+\/)?[\w.~-]+$/.test(name) ? { index, name } : null;
}

/** Whether the command may install its program first. On Windows "cmd /c" often comes before. */
export const isPackageRunner = (command: readonly string[]): boolean =>
  command.some((part) => runnerOf([part]) !== undefined);

export function runnerOf([program = ""]: readonly string[]): Runner | undefined {
  const name = program.split(/[\\/]/).at(-1)?.toLowerCase() ?? "";
  const runner = name.replace(/\.(cmd|exe|bat|ps1)$/, "");
  return Object.hasOwn(RUNNERS, runner) ? (runner as Runner) : undefined;
}

function packageIn(runner: Runner, args: readonly string[]): string | undefined {
  const flags: readonly string[] = RUNNERS[runner].flags;
  const valued: readonly string[] = RUNNERS[runner].valued;
  for (let at = 0; at < args.length; at += 1) {
    const [flag = "", value] = args[at]!.split(/=(.*)/s);
    if (flags.includes(flag)) return value ?? args[at + 1];
    // What follows the program belongs to it: "-p" there is often its port.
    if (!flag.startsWith("-")) return args[at];
    if (valued.includes(flag) && value === undefined) at += 1;
  }
  return undefined;
}
