// The engine tells its settings to whoever asks, and among them are this server's own token and the keys
// of connectors. A viewer may ask, and so may the agent's shell.

import { fieldsOf, isPlainObject } from "@ombrelay/foundation/values/plain-object";
import type { HttpResponse } from "../../core/http/messages.ts";
import { redactConfigSecretsDeep } from "../configuration/secret-masking.ts";

/** Whether the engine answers a path, given as its segments, with settings. */
export const tellsSettings = ([first]: readonly string[]) =>
  first === "config" || first === "provider";

/** The answer with its secrets masked. Fails when it isn't JSON, which nobody could look through. */
export async function withMaskedSecrets(answer: HttpResponse): Promise<HttpResponse> {
  const { status, headers } = answer;
  const text = await answer.text();
  // An empty answer belongs to "HEAD".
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
  return [Object.values(fieldsOf(provider)), providers, all].flat().filter(isPlainObject);
}
