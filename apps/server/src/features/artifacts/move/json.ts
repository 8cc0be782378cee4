// JSON from a bundle, where a file that isn't what it should be counts as missing.
import { KIB } from "@ombrelay/foundation/values/amounts";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import type * as z from "zod";

const MAX_JSON_BYTES = 256 * KIB;

/** Undefined when the bytes aren't JSON. A byte-order mark is skipped. */
export const jsonInBytes = (bytes: Uint8Array): unknown => jsonIn(new TextDecoder().decode(bytes));

/** One of the files that describe the bundle; undefined unless it is small and of this shape. */
export const readSmallJson = <Value>(bytes: Buffer | undefined, shape: z.ZodType<Value>) =>
  bytes && bytes.length <= MAX_JSON_BYTES ? shape.safeParse(jsonInBytes(bytes)).data : undefined;
