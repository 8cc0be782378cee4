// The engine tells its settings to whoever asks, and among them are this server's own token and the keys
// of connectors. A viewer may ask, and so may the agent's shell.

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
  const { value } = text ? redactConfigSecretsDeep({ value: JSON.parse(text) }) : {};
  headers.delete("content-length");
  return new Response(JSON.stringify(value), { status, headers });
}
