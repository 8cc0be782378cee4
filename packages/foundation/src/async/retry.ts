import { setTimeout as wait } from "node:timers/promises";
import { errorCodeOf } from "../values/errors.ts";

export type Sleep = (ms: number) => Promise<unknown>;

type Retries = {
  /** The error codes that are worth another try. */
  codes: readonly string[];
  /** The wait before each further try. */
  delaysMs: readonly number[];
  sleep?: Sleep;
};

/** Runs the operation until it succeeds, fails with another code, or has used up its delays. */
export async function retryOnCodes<Result>(
  operation: () => Promise<Result>,
  { codes, delaysMs, sleep = wait }: Retries,
): Promise<Result> {
  for (const ms of delaysMs) {
    try {
      return await operation();
    } catch (error) {
      if (!codes.includes(errorCodeOf(error) ?? "")) throw error;
    }
    await sleep(ms);
  }
  return operation();
}
