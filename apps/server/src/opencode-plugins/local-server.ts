// How a plugin calls the local server that started the engine.
import {
  type Environment,
  environmentValue,
} from "@ombrelay/foundation/process/environment-values";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { nonBlank } from "@ombrelay/foundation/values/texts";

type Options = { env: Environment; signal: AbortSignal };

/**
 * Posts JSON and returns the response's fields. For a refusal it throws an error with the server's
 * sentence, `code` and `details`.
 */
export const postToServer = (path: string, body: object, options: Options) =>
  callServer(path, { method: "POST", body: JSON.stringify(body) }, options);

export const getFromServer = (path: string, options: Options) => callServer(path, {}, options);

async function callServer(
  path: string,
  request: RequestInit,
  { env, signal }: Options,
): Promise<Record<string, unknown>> {
  const address = environmentValue(env, "OMBRELAY_SERVER_URL");
  if (!address) throw new Error("The engine was started without the app's address.");
  const response = await fetch(address + path, {
    ...request,
    headers: {
      Authorization: `Bearer ${environmentValue(env, "OMBRELAY_SERVER_TOKEN")}`,
      "Content-Type": "application/json",
    },
    signal,
  });
  const fields = fieldsOf(await response.json().catch(() => undefined));
  if (response.ok) return fields;
  // The model proxy passes on the model API's errors, which have the message one level down.
  const message = nonBlank(fields["message"]) ?? nonBlank(fieldsOf(fields["error"])["message"]);
  const error = new Error(message ?? `The app responded with status ${response.status}.`);
  throw Object.assign(error, { code: fields["code"], details: fields["details"] });
}
