// The environment of the engine's process, and its masked form for display.
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import {
  trimProviderCredentialEnv,
  withoutMemberTelemetryEnv,
  withoutOpencodeEnv,
} from "./inherited-environment.ts";
import { layEnvironments } from "./lay-environments.ts";

type Variables = Record<string, string | undefined>;

type Layers = {
  inherited: Environment;
  /** Provider credentials that the engine may inherit. */
  allowedProviderEnvNames: readonly string[] | undefined;
  memberEnv: Variables | undefined;
  /** What the app sets, which overrides everything else. */
  env: Variables;
};

/** The server's own tokens, which the engine doesn't need. */
const SERVER_TOKENS = ["OMBRELAY_HOST_TOKEN", "OMBRELAY_TOKEN"];

export function engineProcessEnv(
  { inherited, allowedProviderEnvNames = [], memberEnv = {}, env }: Layers,
  platform: NodeJS.Platform = process.platform,
): Record<string, string> {
  const trimmed = trimProviderCredentialEnv(inherited, allowedProviderEnvNames);
  const kept = without(withoutOpencodeEnv(withoutMemberTelemetryEnv(trimmed)), SERVER_TOKENS);
  const whole = layEnvironments([kept, memberEnv, env], platform);
  // An app that was started from a Unix-like shell would have the agent's commands run in that shell,
  // while the skills' commands are written for PowerShell.
  return platform === "win32" ? without(whole, ["SHELL"]) : whole;
}

/** Ignores the case of the names, as Windows does. */
const without = <Env extends Environment>(env: Env, names: readonly string[]): Env =>
  Object.fromEntries(
    Object.entries(env).filter(([name]) => !names.includes(name.toUpperCase())),
  ) as Env;

export const SECRET_ENV_PATTERN = /TOKEN|PASSWORD|USERNAME|AUTH|SECRET|KEY|CREDENTIAL/i;

export type ShownVariable = { name: string; value: string; redacted: boolean };

/** Variables by name, with "<redacted>" in place of a secret. */
export function shownEnvironment(env: Variables): ShownVariable[] {
  const given = Object.entries(env).filter((entry): entry is [string, string] => {
    return typeof entry[1] === "string";
  });
  return given
    .map(([name, value]) => {
      const redacted = SECRET_ENV_PATTERN.test(name);
      return { name, value: redacted ? "<redacted>" : value, redacted };
    })
    .sort((a, b) => a.name.localeCompare(b.name));
}
