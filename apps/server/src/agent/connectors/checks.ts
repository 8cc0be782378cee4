// Diagnoses a local MCP server that doesn't start. A package runner downloads the server each time,
// and when a firewall blocks that, the engine only reports that the server exited. So we query the
// same registry ourselves.

import type { Environment } from "@ombrelay/foundation/process/environment-values";
import { withoutTrailingSlashes } from "@ombrelay/foundation/values/addresses";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { basicCredentials } from "../../core/engine-client/addresses.ts";
import { layEnvironments } from "../environment/lay-environments.ts";

const CHECK_TIMEOUT_MS = 10_000;

/**
 * `flags` are the options that name the package, `valued` the usual others whose value is an argument
 * of its own; `registry` are the variables that select a registry.
 */
const RUNNERS = {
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
type AddonPackage = { index: "npm" | "pypi"; name: string };
export type DownloadFailure = { package: string; host: string; reason: string };

/** The registries a runner uses by default. Empty when the build doesn't configure one. */
export type PublicRegistries = Readonly<Record<AddonPackage["index"], string>>;

type Fetch = (address: URL, options: RequestInit) => Promise<Response>;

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

function runnerOf([program = ""]: readonly string[]): Runner | undefined {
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

/**
 * Why the command's package can't be fetched; null when it can, or when that can't be determined.
 */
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
  const registry = withoutTrailingSlashes(chosen ?? publicRegistries[index]);
  if (!registry) return null;
  const path = index === "npm" ? name.replace("/", "%2f") : `${name}/`;
  const address = URL.parse(`${registry}/${path}`);
  // Not the URL parser's own error, which would quote any credentials in the address.
  if (!address) throw new Error(`The registry set for ${runner} is not an address.`);
  const failure = (reason: string) => ({ package: name, host: address.host, reason });
  try {
    const { ok, status } = await fetch(withoutLogin(address), {
      method: "HEAD",
      headers: loginHeader(address),
      signal: AbortSignal.timeout(CHECK_TIMEOUT_MS),
    });
    // 405: some registries reject the method, which still proves that they are reachable.
    return ok || status === 405 ? null : failure(`HTTP ${status}`);
  } catch (error) {
    return failure(reasonOf(error));
  }
}

// A company's registry URL often contains credentials. `fetch` rejects such a URL with an error
// that quotes it.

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

/**
 * Runs the download check for an MCP server's entry, with the environment that the server starts
 * in.
 */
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
