// How a plugin calls the local server that started the engine.
import {
  type Environment,
  environmentValue,
} from "@ombrelay/foundation/process/environment-values";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { nonBlank } from "@ombrelay/foundation/values/texts";

/** Posts JSON and returns the response's fields. Throws with the server's sentence for a refusal. */
export async function postToServer(
  path: string,
  body: object,
  { env, signal }: { env: Environment; signal: AbortSignal },
): Promise<Record<string, unknown>> {
  const address = environmentValue(env, "OMBRELAY_SERVER_URL");
  if (!address) throw new Error("The engine was started without the app's address.");
  const response = await fetch(address + path, {
    method: "POST",
    headers: {
      Authorization: `Bearer ${environmentValue(env, "OMBRELAY_SERVER_TOKEN")}`,
      "Content-Type": "application/json",
    },
    body: JSON.stringify(body),
    signal,
  });
  const fields = fieldsOf(await response.json().catch(() => undefined));
  if (response.ok) return fields;
  // The model proxy passes on the model API's errors, which have the message one level down.
  const message = nonBlank(fields["message"]) ?? nonBlank(fieldsOf(fields["error"])["message"]);
  throw new Error(message ?? `The app responded with status ${response.status}.`);
}
