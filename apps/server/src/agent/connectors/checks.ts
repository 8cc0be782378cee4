// Diagnoses a local MCP server that doesn't start. A package runner downloads the server each time,
// and when a firewall blocks that, the engine only reports that the server exited. So we query the
// same registry ourselves.

import type { Environment } from "@ombrelay/foundation/process/environment-values";
import { withoutTrailingSlashes } from "@ombrelay/foundation/values/addresses";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { basicCredentials } from "../../core/engine-client/addresses.ts";
import { layEnvironments } from "../environment/lay-environments.ts";
import { type AddonPackage, addonPackageOf, RUNNERS, runnerOf } from "./package-runners.ts";

const CHECK_TIMEOUT_MS = 10_000;

export type DownloadFailure = { package: string; host: string; reason: string };

/** The registries a runner uses by default. Empty when the build doesn't configure one. */
export type PublicRegistries = Readonly<Record<AddonPackage["index"], string>>;

type Fetch = (address: URL, options: RequestInit) => Promise<Response>;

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
