import type { OtherModel } from "./model/other-model.ts";

/** A setting that can't be used; the message says what to do. */
export class UsageError extends Error {}

/** The real model that answers in place of the rules, when the environment names one. */
export function readOtherModel(environment: NodeJS.ProcessEnv): OtherModel | undefined {
  const url = environment["STAND_IN_MODEL_URL"]?.trim();
  const model = environment["STAND_IN_MODEL"]?.trim();
  const key = environment["STAND_IN_MODEL_KEY"]?.trim();
  if (!url) return undefined;
  if (!/^https?:$/.test(URL.parse(url)?.protocol ?? "")) {
    throw new UsageError(`STAND_IN_MODEL_URL is no web address: "${url}".`);
  }
  if (!model) throw new UsageError("Set STAND_IN_MODEL to a model that STAND_IN_MODEL_URL has.");
  return { url, model, ...(key && { key }) };
}

/** How long an access token lives, when the environment says so. */
export function readTokenSeconds(environment: NodeJS.ProcessEnv): number | undefined {
  const seconds = environment["STAND_IN_TOKEN_SECONDS"]?.trim();
  if (!seconds) return undefined;
  if (/^[1-9]\d*$/.test(seconds)) return Number(seconds);
  throw new UsageError(`STAND_IN_TOKEN_SECONDS takes a whole number above 0, not "${seconds}".`);
}
