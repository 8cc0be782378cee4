// JSON from a bundle, where a file that isn't what it should be counts as missing.
import { KIB } from "@ombrelay/foundation/values/amounts";
import type * as z from "zod";

const MAX_JSON_BYTES = 256 * KIB;

/** Undefined when the bytes aren't JSON. A byte-order mark is skipped. */
export function parseJsonBytes(bytes: Uint8Array): unknown {
  try {
    return JSON.parse(new TextDecoder().decode(bytes));
  } catch {
    return undefined;
  }
}

/** One of the files that describe the bundle; undefined unless it is small and of this shape. */
export const readSmallJson = <Value>(bytes: Buffer | undefined, shape: z.ZodType<Value>) =>
  bytes && bytes.length <= MAX_JSON_BYTES ? shape.safeParse(parseJsonBytes(bytes)).data : undefined;
