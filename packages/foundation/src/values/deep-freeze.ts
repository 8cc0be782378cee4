/** A value whose every nested record and list is read-only. */
export type Frozen<Value> = { readonly [Key in keyof Value]: Frozen<Value[Key]> };

/** Freezes the value and everything in it. */
export function deepFreeze<Value>(value: Value): Frozen<Value> {
  if (typeof value === "object" && value !== null) {
    Object.freeze(value);
    for (const nested of Object.values(value)) deepFreeze(nested);
  }
  return value as Frozen<Value>;
}
