// Why a local MCP server may not start: a package runner downloads it each time, and where a firewall
// blocks that, the engine can only say that the server is gone. The same registry is asked here.

import type { Environment } from "@ombrelay/foundation/process/environment-values";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { basicCredentials } from "../../core/engine-client/addresses.ts";
import { layEnvironments } from "../environment/lay-environments.ts";

const CHECK_TIMEOUT_MS = 10_000;

/** `flags` name a package apart from the program in it; `registry` are the variables for another one. */
const RUNNERS = {
  npx: {
    index: "npm",
    flags: ["-p", "--package"],
    registry: ["npm_config_registry", "NPM_CONFIG_REGISTRY"],
  },
  uvx: {
    index: "pypi",
    flags: ["--from"],
    registry: ["UV_DEFAULT_INDEX", "UV_INDEX_URL", "PIP_INDEX_URL"],
  },
} as const;

type Runner = keyof typeof RUNNERS;
type AddonPackage = { index: "npm" | "pypi"; name: string };
export type DownloadFailure = { package: string; host: string; reason: string };

/** The registries of a runner that is told of no other one. Empty where the build knows none. */
export type PublicRegistries = Readonly<Record<AddonPackage["index"], string>>;

type Fetch = (address: URL, options: RequestInit) => Promise<Response>;

/** What the command downloads from a registry; null for one that downloads nothing there. */
export function addonPackageOf(command: readonly string[]): AddonPackage | null {
  const runner = runnerOf(command);
  if (!runner) return null;
  const { index } = RUNNERS[runner];
  const spec = packageIn(runner, command.slice(1)) ?? "";
  // The version goes, and a scope's own "@" stays.
  const name =
    index === "npm" ? spec.replace(/(?<=.)@.*$/s, "") : spec.replace(/[=<>!~[@;\s].*$/s, "");
  // Folders and addresses can be given too.
  return /^(@[\w.~-]+\/)?[\w.~-]+$/.test(name) ? { index, name } : null;
}

function runnerOf([program = ""]: readonly string[]): Runner | undefined {
  const name = program.split(/[\\/]/).at(-1)?.toLowerCase() ?? "";
  const runner = name.replace(/\.(cmd|exe|bat|ps1)$/, "");
  return Object.hasOwn(RUNNERS, runner) ? (runner as Runner) : undefined;
}

function packageIn(runner: Runner, args: readonly string[]): string | undefined {
  const program = args.findIndex((arg) => !arg.startsWith("-"));
  for (const [at, arg] of args.entries()) {
    // What follows the program is the program's own: "-p" is often its port.
    if (runner === "npx" && at === program) break;
    for (const flag of RUNNERS[runner].flags) {
      if (arg.startsWith(`${flag}=`)) return arg.slice(flag.length + 1);
      if (arg === flag && args[at + 1]) return args[at + 1];
    }
  }
  return args[program];
}

/** Why the command's package can't be fetched; null when it can, or when nobody can tell. */
export async function checkAddonDownload(
  command: readonly string[],
  env: Environment,
  fetch: Fetch,
  publicRegistries: PublicRegistries,
): Promise<DownloadFailure | null> {
  const runner = runnerOf(command);
  const addon = addonPackageOf(command);
  if (!runner || !addon) return null;
  const { index, name } = addon;
  const chosen = RUNNERS[runner].registry.map((variable) => env[variable]).find(Boolean);
  const registry = (chosen ?? publicRegistries[index]).replace(/\/+$/, "");
  if (!registry) return null;
  const path = index === "npm" ? name.replace("/", "%2f") : `${name}/`;
  const address = URL.parse(`${registry}/${path}`);
  // The parser's own error would quote a login in the address.
  if (!address) throw new Error(`The registry set for ${runner} is not an address.`);
  const failure = (reason: string) => ({ package: name, host: address.host, reason });
  try {
    const { ok, status } = await fetch(withoutLogin(address), {
      method: "HEAD",
      headers: loginHeader(address),
      signal: AbortSignal.timeout(CHECK_TIMEOUT_MS),
    });
    // Some registries refuse the method, and are reached all the same.
    return ok || status === 405 ? null : failure(`HTTP ${status}`);
  } catch (error) {
    return failure(reasonOf(error));
  }
}

// A company's registry often has its login in the address. A request refuses such an address, in a
// message that quotes it.

function withoutLogin(address: URL): URL {
  const plain = new URL(address);
  plain.username = "";
  plain.password = "";
  return plain;
}

function loginHeader({ username, password }: URL): Record<string, string> {
  const login = basicCredentials(decodeURIComponent(username), decodeURIComponent(password));
  return login ? { authorization: login } : {};
}

function reasonOf(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  if (error.name === "TimeoutError") return `no answer in ${CHECK_TIMEOUT_MS / 1000} s`;
  return errorCodeOf(error.cause) ?? errorCodeOf(error) ?? error.message;
}

/** The same for an MCP server's entry, which is asked about with the environment that it starts in. */
export async function checkEntryDownload(
  entry: unknown,
  fetch: Fetch,
  publicRegistries: PublicRegistries,
): Promise<DownloadFailure | null> {
  const { type, command, environment, env } = fieldsOf(entry);
  if (type !== "local" || !Array.isArray(command)) return null;
  if (!command.every((part) => typeof part === "string")) return null;
  const whole = layEnvironments([process.env, fieldsOf(environment ?? env)]);
  return checkAddonDownload(command, whole, fetch, publicRegistries);
}
