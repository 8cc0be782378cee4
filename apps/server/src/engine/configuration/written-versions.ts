// Remembers the versions of the engine's configuration that the server wrote. The file may change
// while an engine that read it is being checked, so every version that the engine can have read
// counts as ours.
import { resolve } from "node:path";

/**
 * An engine that is checked without a start or a reload may still hold one of this many versions.
 */
const KEPT_VERSIONS = 8;

type Written = {
  /** The newest last. */
  texts: Set<string>;
  keepers: number;
};

const byFile = new Map<string, Written>();

function writtenTo(file: string): Written {
  const key = resolve(file);
  const written = byFile.get(key) ?? { texts: new Set(), keepers: 0 };
  byFile.set(key, written);
  return written;
}

function forgetOldest({ texts, keepers }: Written) {
  if (keepers > 0) return;
  for (const text of texts) {
    if (texts.size <= KEPT_VERSIONS) return;
    texts.delete(text);
  }
}

/** Call this before the text is written, since the engine may read the file at that moment. */
export function noteWrittenEngineConfig(file: string, text: string): void {
  const written = writtenTo(file);
  written.texts.delete(text);
  written.texts.add(text);
  forgetOldest(written);
}

/**
 * Keeps all versions until the returned function is called. Call this before starting or reloading
 * an engine, and release it once the engine has said what it loaded, which may take minutes.
 */
export function keepWrittenEngineConfigs(...files: string[]): () => void {
  const kept = files.map(writtenTo);
  for (const written of kept) written.keepers += 1;
  return () => {
    for (const written of kept.splice(0)) {
      written.keepers -= 1;
      forgetOldest(written);
    }
  };
}

/** The texts an engine may have read, the oldest first. */
export const writtenEngineConfigs = (file: string): string[] => [...writtenTo(file).texts];
