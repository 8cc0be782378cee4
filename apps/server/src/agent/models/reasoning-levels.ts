// The words for how hard a model reasons. A model may publish others: they are kept as they are.

/** Weakest first. "none" switches reasoning off and is no step of this: only a choice selects it. */
const DEPTHS = ["minimal", "low", "medium", "high", "max"];

/** The nearest to "medium" first, and of two equally near the stronger. */
const DEFAULTS = ["medium", "high", "low", "max", "minimal"];

/** The model API runs a call that names no level at its most expensive: this is sent instead. */
export const REASONING_SPENDING_FLOOR = "high";

/** A level's name as it is stored and compared. */
export function normalizeReasoningLevelText(value: unknown): string | undefined {
  return typeof value === "string" ? value.trim().toLowerCase() || undefined : undefined;
}

/** The levels by their depth, then the others as they were published; each once. */
export function orderReasoningLevels(published: readonly string[]): string[] {
  const known = new Set<string>();
  const others = new Set<string>();
  for (const text of published) {
    const level = normalizeReasoningLevelText(text);
    if (level && DEPTHS.includes(level)) known.add(level);
    else if (level) others.add(text.trim());
  }
  return [...DEPTHS.filter((level) => known.has(level)), ...others];
}

/** What a call runs at when nobody chose; none when no level is one of depth. */
export function derivedDefaultLevel(levels: readonly string[]): string | undefined {
  const known = levels.map(normalizeReasoningLevelText);
  return DEFAULTS.find((level) => known.includes(level));
}
