// For small files of the app's own that are read at every request and seldom change.
import { statSync } from "node:fs";

/** Keeps what `read` returns for a path for as long as the file there is unchanged. */
export function createFileCache<Value>(read: (path: string) => Promise<Value>) {
  const kept = new Map<string, { version: string; value: Value }>();
  return {
    async read(path: string): Promise<Value> {
      // Synchronous, since the trip through the thread pool takes far longer than the call.
      const { ino, size, ctimeNs } = statSync(path, { bigint: true });
      const version = `${ino} ${size} ${ctimeNs}`;
      const known = kept.get(path);
      if (known?.version === version) return known.value;
      const value = await read(path);
      kept.set(path, { version, value });
      return value;
    },
    /** For whoever writes the file: two writes in one tick of the clock may look alike. */
    forget: (path: string) => void kept.delete(path),
  };
}
