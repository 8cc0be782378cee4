// How a plugin calls the local server, or another of the app's listeners on this computer.
import { once } from "node:events";
import { type IncomingMessage, request } from "node:http";
import { text } from "node:stream/consumers";
import {
  type Environment,
  environmentValue,
} from "@ombrelay/foundation/process/environment-values";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { nonBlank, textFieldsOf } from "@ombrelay/foundation/values/texts";
import { findProjectOfFolder } from "@ombrelay/foundation/workspaces/ids";
import { isProject } from "../core/config/workspace-info.ts";

export type Listener = { baseUrl: string; token: string };

/** A call with a body is a POST. */
type Call = { body?: object; signal?: AbortSignal };

/**
 * Returns the response's JSON, or throws the sentence, `code` and `details` of an error response.
 * Only the signal ends a call: `fetch` would give up after five minutes, while a capability may
 * still run.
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
  const fail = (error: unknown): never => {
    signal?.throwIfAborted(); // only the signal's reason says that a time limit passed
    throw error;
  };
  sent.end(JSON.stringify(body));
  const [response] = (await once(sent, "response").catch(fail)) as [IncomingMessage];
  // From here on a failure also ends the response, where it is reported.
  sent.on("error", () => {});
  const value = jsonIn(await text(response).catch(fail));
  const { statusCode = 500 } = response;
  if (statusCode < 300) return value;
  const { code, details, message, error } = fieldsOf(value);
  // The window's bridge has its sentence in `error`, and the model API one level below that.
  const sentence = nonBlank(message) ?? nonBlank(error) ?? nonBlank(fieldsOf(error).message);
  const thrown = new Error(sentence ?? `The app responded with status ${statusCode}.`);
  throw Object.assign(thrown, { code, details });
}

type ServerCall = Call & { env?: Environment };

/** Calls the local server that started the engine, and returns the response's fields. */
export async function callLocalServer(
  path: string,
  { env = process.env, ...call }: ServerCall = {},
): Promise<Record<string, unknown>> {
  const baseUrl = environmentValue(env, "OMBRELAY_SERVER_URL");
  if (!baseUrl) throw new Error("The engine was started without the app's address.");
  const token = environmentValue(env, "OMBRELAY_SERVER_TOKEN") ?? "";
  return fieldsOf(await callListener({ baseUrl, token }, path, call));
}

/** The id by which the local server's routes name the project in the folder. */
export async function projectIdOf(
  directory: string,
  call?: Omit<ServerCall, "body">,
): Promise<string> {
  const { items } = await callLocalServer("/workspaces", call);
  const listed = Array.isArray(items) ? items : [];
  const workspaces = listed.flatMap(
    (one) => textFieldsOf(one, "id", "path", "workspaceType") ?? [],
  );
  const own = await findProjectOfFolder(workspaces.filter(isProject), directory);
  if (!own) throw new Error("This chat's folder is none of the app's projects.");
  return own.id;
}
