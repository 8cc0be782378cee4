// The writes that the server has acknowledged.

/** Undefined means that the thing doesn't exist. */
type Value = string | undefined;

export type Ledger = ReturnType<typeof createLedger>;

export function createLedger() {
  /** The values that each key may have now: one, unless a write of it got no response. */
  const entries = new Map<string, readonly Value[]>();

  return {
    /** Does a write, or several at once, after which the key has one of the values. */
    async write(key: string, values: readonly Value[], write: () => Promise<unknown>) {
      entries.set(key, [...(entries.get(key) ?? [undefined]), ...values]);
      await write();
      entries.set(key, values);
    },

    /**
     * The keys that can be written again. After an unacknowledged write the key's value is unknown.
     */
    settled: (): string[] =>
      [...entries].flatMap(([key, [value, ...others]]) =>
        value !== undefined && others.length === 0 ? [key] : [],
      ),

    /** Stops following the keys that `kept` holds as they were written. */
    forgetFoundIn(kept: ReadonlyMap<string, string>): void {
      for (const [key, value] of kept) if (entries.get(key)?.includes(value)) entries.delete(key);
    },

    /** What is missing, has another value, or came back. */
    compare(kept: ReadonlyMap<string, string>): string[] {
      return [...entries].flatMap(([key, values]) => {
        const value = kept.get(key);
        if (values.includes(value)) return [];
        const expected = values.map((one) => one ?? "nothing").join(" or ");
        return [`${key} is ${value ?? "gone"} in place of ${expected}`];
      });
    },
  };
}
