// What the server wrote as the engine's configuration. Its file may change while an engine that has
// read it is asked what it holds: every version the engine can have read is the app's own.
import { resolve } from "node:path";

/** An engine that is asked without having been started or disposed of may hold one of these. */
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

/** Takes each text before it lands in the file, since the engine may read it at that moment. */
export function noteWrittenEngineConfig(file: string, text: string): void {
  const written = writtenTo(file);
  written.texts.delete(text);
  written.texts.add(text);
  forgetOldest(written);
}

/**
 * Forgets no version until the answered function is called. Whoever starts an engine or disposes of
 * one calls this first, and ends it once the engine has said what it loaded: that may take minutes.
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
