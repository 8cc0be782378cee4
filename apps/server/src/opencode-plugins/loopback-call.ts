// How a plugin calls the local server, or another of the app's listeners on this computer.
import { once } from "node:events";
import { type IncomingMessage, request } from "node:http";
import { text } from "node:stream/consumers";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { nonBlank } from "@ombrelay/foundation/values/texts";

export type Listener = { baseUrl: string; token: string };

/** A call with a body is a POST. */
type Call = { body?: object; signal?: AbortSignal };

/**
 * Returns the response's JSON, or throws the sentence of an error response. Only the signal ends a
 * call: `fetch` would give up after five minutes, while a capability may still be running.
 */
export async function callListener(
  { baseUrl, token }: Listener,
  path: string,
  { body, signal }: Call = {},
): Promise<unknown> {
  const sent = request(`${baseUrl}${path}`, {
    method: body ? "POST" : "GET",
    headers: { authorization: `Bearer ${token}`, "content-type": "application/json" },
    signal,
  });
  const [response] = (await once(sent.end(JSON.stringify(body)), "response")) as [IncomingMessage];
  // From here on a failure also ends the response, where it is reported.
  sent.on("error", () => {});
  const value: unknown = JSON.parse(await text(response));
  const { statusCode = 500 } = response;
  if (statusCode < 300) return value;
  const { message, error } = fieldsOf(value);
  throw new Error(nonBlank(message) ?? nonBlank(error) ?? `The app answered ${statusCode}.`);
}

export async function callLocalServer(path: string, call?: Call): Promise<unknown> {
  const { OMBRELAY_SERVER_URL: baseUrl, OMBRELAY_SERVER_TOKEN: token } = process.env;
  if (!baseUrl || !token) throw new Error("The agent's engine was started without the app.");
  return callListener({ baseUrl, token }, path, call);
}
