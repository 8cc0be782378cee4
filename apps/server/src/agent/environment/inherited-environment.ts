// What the engine may inherit from the server's environment. The engine connects every provider
// whose key it finds there, and a key on this computer must not give a member a provider that the
// organisation didn't grant.
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import { readForInjection } from "@ombrelay/foundation/process/saved-variables";
import { type RuntimeOpencodeConfig, runtimeProviderMap } from "../../core/state/engine-record.ts";
import { withBrivanePinned } from "../../core/state/model-provider.ts";

/** Matches by suffix, since the engine's catalogue of providers changes. */
export const CREDENTIAL_ENV_PATTERN =
  /_(API_KEY|API_TOKEN|ACCESS_KEY|ACCESS_TOKEN|AUTH_TOKEN|SECRET_KEY|CREDENTIALS)$/;

/** Credential variables that don't match the pattern. */
export const CREDENTIAL_ENV_NAMES: ReadonlySet<string> = new Set([
  "AWS_ACCESS_KEY_ID",
  "AWS_SESSION_TOKEN",
  "AWS_PROFILE",
  "AWS_BEARER_TOKEN_BEDROCK",
  "AZURE_RESOURCE_NAME",
  "GOOGLE_VERTEX_PROJECT",
  "GOOGLE_VERTEX_LOCATION",
  "HF_TOKEN",
  "HUGGINGFACE_TOKEN",
  "OLLAMA_HOST",
  "LMSTUDIO_HOST",
  "VERTEXAI_PROJECT",
  "VERTEXAI_LOCATION",
]);

/** Whether the variable could connect a model provider. The app's own variables never count. */
export function isProviderCredentialEnvName(name: string): boolean {
  const upper = name.toUpperCase();
  if (/^(OMBRELAY|OPENCODE)_/.test(upper)) return false;
  return CREDENTIAL_ENV_NAMES.has(upper) || CREDENTIAL_ENV_PATTERN.test(upper);
}

const without = (env: Environment, isDropped: (name: string) => boolean): Environment =>
  Object.fromEntries(Object.entries(env).filter(([name]) => !isDropped(name)));

/** Keeps the credentials that the organisation's providers ask for by name. */
export function trimProviderCredentialEnv(
  env: Environment,
  allowedNames: readonly string[],
): Environment {
  const allowed = new Set(allowedNames.map((name) => name.trim().toUpperCase()));
  return without(
    env,
    (name) => isProviderCredentialEnvName(name) && !allowed.has(name.toUpperCase()),
  );
}

/** A collector that the member set up for another tool would get the engine's logs. */
export const withoutMemberTelemetryEnv = (env: Environment): Environment =>
  without(env, (name) => /^OTEL_/i.test(name));

/** Drops the settings of an engine that the member installed for their own use. */
export const withoutOpencodeEnv = (env: Environment): Environment =>
  without(env, (name) => /^OPENCODE_/i.test(name));

/** The credentials that the record's providers ask for. The app's own provider asks for none. */
export function provisionedProviderEnvNames(record: RuntimeOpencodeConfig): string[] {
  const providers = withBrivanePinned<Record<string, { env?: unknown }>>(
    runtimeProviderMap(record),
  );
  const names = Object.values(providers)
    .flatMap(({ env }): unknown[] => (Array.isArray(env) ? env : []))
    .flatMap((name) => (typeof name === "string" ? name.trim() || [] : []));
  return [...new Set(names)].sort();
}

/** The credentials that the member saved in the app for their own tools. These are passed on. */
export async function memberSavedCredentialEnv(file?: string): Promise<Record<string, string>> {
  const saved = Object.entries(await readForInjection(file));
  return Object.fromEntries(saved.filter(([name]) => isProviderCredentialEnvName(name)));
}
