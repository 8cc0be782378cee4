// Masks the settings that the engine returns, which include this server's own token and connectors'
// keys. A viewer may request them, and so may the agent's shell.

import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import type { HttpResponse } from "../../core/http/messages.ts";
import { redactConfigSecretsDeep } from "../configuration/secret-masking.ts";

/** Whether the engine's response for a path, given as its segments, contains settings. */
export const tellsSettings = ([first]: readonly string[]) =>
  first === "config" || first === "provider";

/**
 * The response with its secrets masked. Throws when it isn't JSON, since it then can't be masked.
 */
export async function withMaskedSecrets(answer: HttpResponse): Promise<HttpResponse> {
  const { status, headers } = answer;
  const text = await answer.text();
  // The response to HEAD is empty.
  const value = text ? masked(JSON.parse(text)) : undefined;
  headers.delete("content-length");
  return new Response(JSON.stringify(value), { status, headers });
}

function masked(settings: unknown): unknown {
  const { value } = redactConfigSecretsDeep({ value: settings });
  // A provider's `env` lists the names of variables, not their values.
  const shown = providersIn(value);
  for (const [at, { env }] of providersIn(settings).entries()) {
    if (Array.isArray(env)) Object.assign(shown[at] ?? {}, { env });
  }
  return value;
}

/** The providers in a response of "/config", "/config/providers" or "/provider". */
function providersIn(settings: unknown) {
  const { provider, providers, all } = fieldsOf(settings);
  return [Object.values(fieldsOf(provider)), providers, all].flat().filter(isRecord);
}
