/** Runs `load` once and shares its result. A failure is forgotten, so the next caller tries again. */
export function shareResult<Value>(load: () => Promise<Value>) {
  let shared: Promise<Value> | undefined;
  function reload() {
    const loading = load();
    shared = loading;
    loading.catch(() => {
      if (shared === loading) shared = undefined;
    });
    return loading;
  }
  return { get: () => shared ?? reload(), reload };
}
