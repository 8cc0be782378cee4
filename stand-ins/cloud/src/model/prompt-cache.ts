import { createHash } from "node:crypto";

const BLOCK = 1024;
const KEPT_BLOCKS = 20_000;

/** Remembers how requests began: only what is equal from the first character on counts as cached. */
export function createPromptCache() {
  const seen = new Set<string>();
  return {
    /** The length of the prefix that this prompt shares with an earlier one. */
    cachedPart(prompt: string) {
      const beginning = createHash("sha256");
      let cached = 0;
      for (let end = BLOCK; end <= prompt.length; end += BLOCK) {
        beginning.update(prompt.slice(end - BLOCK, end));
        const key = beginning.copy().digest("base64");
        if (seen.has(key)) cached = end;
        seen.add(key);
      }
      for (const key of seen) {
        if (seen.size <= KEPT_BLOCKS) break;
        seen.delete(key);
      }
      return prompt.slice(0, cached);
    },
  };
}
