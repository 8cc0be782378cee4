/*
 * Turns a call that may throw into a plain result object, so that a failure keeps its message and
 * chosen fields where a thrown error would lose them.
 */
import { explainFailure } from "@ombrelay/foundation/files/explain-failure";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { ErrorFields, TaggedResult } from "@ombrelay/types/desktop/tagged-result";

/**
 * `satisfies` makes a field of `ErrorFields` without an entry here a compile error.
 */
const FIELD_TYPES = {
  kind: "string",
  host: "string",
  code: "string",
  status: "number",
  reference: "string",
  network: "object",
} satisfies Record<keyof ErrorFields, string>;

/** Makes the call. A failure is returned with its message and those of `fields` that it has. */
export async function toTaggedResult<Value, Field extends keyof ErrorFields>(
  fields: readonly Field[],
  call: () => Promise<Value>,
): Promise<TaggedResult<Value, Field>> {
  try {
    return { ok: true, value: await call() };
  } catch (error) {
    const found = fieldsOf(error);
    // Fields of another type are dropped: a `status` of "404" is text and is left out, while 404
    // is kept.
    const present = fields.filter((field) => typeof found[field] === FIELD_TYPES[field]);
    const kept = Object.fromEntries(present.map((field) => [field, found[field]]));
    return {
      ok: false,
      error: { message: explainFailure(error), ...(kept as Partial<Pick<ErrorFields, Field>>) },
    };
  }
}
