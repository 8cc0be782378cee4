// The variables that a connector's entry names as "{env:NAME}", such as a saved key.
import { isReservedEnvKey } from "@ombrelay/foundation/process/reserved-variables";
import { memberSavedCredentialEnv } from "../environment/inherited-environment.ts";
import { engineProcessEnv } from "../environment/process-environment.ts";

const REFERENCE = /\{env:([^}]+)\}/g;

/**
 * Looks a variable up as the engine does. The app's own variables are for no connector, nor are
 * credentials that the engine doesn't inherit.
 */
async function engineVariables(): Promise<(name: string) => string> {
  const env = engineProcessEnv({
    inherited: process.env,
    allowedProviderEnvNames: undefined,
    memberEnv: await memberSavedCredentialEnv(),
    env: {},
  });
  return (name) => (isReservedEnvKey(name) ? "" : (env[name] ?? ""));
}

/** The entry as the engine reads it, with the variables' values. */
export async function withVariables(
  entry: Record<string, unknown>,
): Promise<Record<string, unknown>> {
  const lookUp = await engineVariables();
  return JSON.parse(JSON.stringify(entry), (_key, value) =>
    typeof value === "string" ? value.replace(REFERENCE, (_all, name) => lookUp(name)) : value,
  );
}

/** The named variables that have no value. */
export async function variablesWithoutValue(entry: unknown): Promise<string[]> {
  const names = [...(JSON.stringify(entry) ?? "").matchAll(REFERENCE)].map(([, name = ""]) => name);
  if (names.length === 0) return [];
  const lookUp = await engineVariables();
  return [...new Set(names)].filter((name) => !lookUp(name));
}
