import { readFileSync } from "node:fs";
import { jsonIn } from "../values/json-text.ts";
import { isRecord } from "../values/plain-object.ts";

/** The object in a JSON text; undefined for any other value, and for what isn't JSON. */
export function parseJsonObject(text: unknown): Record<string, unknown> | undefined {
  const value = typeof text === "string" && jsonIn(text);
  return isRecord(value) ? value : undefined;
}

/** The object in a small JSON file; undefined when it is missing, unreadable or anything else. */
export function readJsonObject(file: string): Record<string, unknown> | undefined {
  try {
    return parseJsonObject(readFileSync(file, "utf8"));
  } catch {
    return undefined;
  }
}
