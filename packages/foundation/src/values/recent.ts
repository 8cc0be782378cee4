/** A cache that keeps the `limit` most recently used values. */
export function createRecent<Value>(limit: number) {
  const values = new Map<string, Value>();
  function set(key: string, value: Value): Value {
    values.delete(key);
    values.set(key, value);
    if (values.size > limit) values.delete(values.keys().next().value!);
    return value;
  }
  return {
    set,
    get(key: string): Value | undefined {
      const value = values.get(key);
      return value === undefined ? undefined : set(key, value);
    },
  };
}
