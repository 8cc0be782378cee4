/** Publishes the events of a folder, or of all folders, to listeners. */

export type EngineEvent = { type: string; properties: Record<string, unknown> };
/** The text is the event as JSON, made once for all listeners. */
type EventListener = (event: EngineEvent, text: string) => void;
export type Events = ReturnType<typeof createEvents>;

export function createEvents() {
  const byFolder = new Map<string, Set<EventListener>>();
  const everywhere = new Set<EventListener>();

  return {
    publish(directory: string, type: string, properties: Record<string, unknown>) {
      const listeners = [...(byFolder.get(directory) ?? []), ...everywhere];
      if (listeners.length === 0) return;
      const event = { type, properties };
      const text = JSON.stringify(event);
      for (const listener of listeners) listener(event, text);
    },
    /** Returns a function that stops listening. */
    listen(directory: string | "everywhere", listener: EventListener) {
      if (directory === "everywhere") {
        everywhere.add(listener);
        return () => void everywhere.delete(listener);
      }
      const listeners = byFolder.get(directory) ?? new Set();
      byFolder.set(directory, listeners.add(listener));
      return () => {
        listeners.delete(listener);
        if (listeners.size === 0 && byFolder.get(directory) === listeners)
          byFolder.delete(directory);
      };
    },
  };
}
