// Calls OpenAI with the member's own key.
import { withBoundedBody } from "@ombrelay/foundation/async/bounded-read";
import {
  type Environment,
  environmentValue,
} from "@ombrelay/foundation/process/environment-values";
import type { EnvService } from "@ombrelay/foundation/process/saved-variables";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { ApiError } from "../../core/http/errors.ts";
import { externalFetch } from "../../core/http/outbound.ts";

/** Not configurable: another host would receive the key and what the member says. */
const OPENAI_ORIGIN = "https://api.openai.com";
/** The time limit for the response's headers. */
const OPENAI_TIMEOUT_MS = 60_000;
const UNREACHABLE = "OpenAI can't be reached. Check your internet connection and try again.";

export type SavedVariables = Pick<EnvService, "list">;

/**
 * The first variable that has a value. Saved variables take precedence over the server's
 * environment.
 */
export async function findOpenAiKey(
  env: SavedVariables,
  names: { saved: readonly string[]; inherited: readonly string[] },
): Promise<string | undefined> {
  const saved = Object.fromEntries((await env.list()).map(({ key, value }) => [key, value]));
  return firstValue(saved, names.saved) ?? firstValue(process.env, names.inherited);
}

const firstValue = (variables: Environment, names: readonly string[]) =>
  names.map((name) => environmentValue(variables, name)).find((value) => value !== undefined);

type Answer = Record<string, unknown>;

type Question = {
  key: string;
  path: string;
  body: object;
  failure: {
    code: string;
    timedOut: string;
    /** Fallback messages for an error response without one. The first string is used. */
    messages(answer: Answer, response: Response): unknown[];
  };
};

/** Returns the response's JSON object, or an empty one. An error keeps OpenAI's status. */
export async function askOpenAi({ key, path, body, failure }: Question): Promise<Answer> {
  // An error about such a header would quote the key in the log.
  if (!/^[\x21-\x7e]+$/.test(key)) {
    const message = "The OpenAI API key holds a character that no key has. Save it once more.";
    throw new ApiError(400, "openai_api_key_invalid", message);
  }
  const limit = new AbortController();
  const timer = setTimeout(() => limit.abort(), OPENAI_TIMEOUT_MS);
  const response = await externalFetch(OPENAI_ORIGIN + path, {
    method: "POST",
    headers: { Authorization: `Bearer ${key}`, "Content-Type": "application/json" },
    body: JSON.stringify(body),
    signal: limit.signal,
  })
    .catch((cause) => {
      const [status, message] = limit.signal.aborted ? [504, failure.timedOut] : [502, UNREACHABLE];
      throw new ApiError(status, failure.code, message, undefined, { cause });
    })
    .finally(() => clearTimeout(timer));

  const answer = fieldsOf(jsonIn(await withBoundedBody(response).text()));
  if (response.ok) return answer;
  const { message } = fieldsOf(answer["error"]);
  const said = [message, ...failure.messages(answer, response)].find(
    (text) => typeof text === "string" && text !== "",
  );
  throw new ApiError(response.status, failure.code, String(said).replaceAll(key, "<redacted>"));
}
