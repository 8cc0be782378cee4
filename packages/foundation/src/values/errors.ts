// Reads what was thrown, whatever its type.
import { isRecord } from "./plain-object.ts";

/** The string `code` of any error that has one, such as an API or a file system error. */
export function errorCodeOf(error: unknown): string | undefined {
  const isObject = isRecord(error) || error instanceof Error;
  const code = isObject ? (error as { code?: unknown }).code : undefined;
  return typeof code === "string" ? code : undefined;
}

/** The error's message, whatever was thrown. */
export const messageOf = (error: unknown): string =>
  error instanceof Error ? error.message : String(error);

const MAX_LINKS = 8;

/** The failure and its causes, outermost first. A long or circular chain is cut off. */
export function causeChainOf(failure: unknown): unknown[] {
  const chain: unknown[] = [];
  let link = failure;
  while (link != null && chain.length < MAX_LINKS && !chain.includes(link)) {
    chain.push(link);
    link = fieldOf(link, "cause");
  }
  return chain;
}

/** Never throws: anything can be thrown, also an object whose getters throw. */
export function fieldOf(error: unknown, name: string): unknown {
  try {
    return (error as Record<string, unknown>)[name];
  } catch {
    return undefined;
  }
}
