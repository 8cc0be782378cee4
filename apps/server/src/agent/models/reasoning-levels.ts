// The names of reasoning levels. A model may publish others, which are kept as they are.

/**
 * Weakest first. "none" switches reasoning off and isn't on this scale: it is only used when
 * chosen.
 */
const DEPTHS = ["minimal", "low", "medium", "high", "max"];

/** The nearest to "medium" first, and of two equally near the stronger. */
const DEFAULTS = ["medium", "high", "low", "max", "minimal"];

/** The model API runs a call without a level at its most expensive one, so this is sent instead. */
export const REASONING_SPENDING_FLOOR = "high";

/** A level's name as it is stored and compared. */
export function normalizeReasoningLevelText(value: unknown): string | undefined {
  return typeof value === "string" ? value.trim().toLowerCase() || undefined : undefined;
}

/** Orders the known levels by depth, followed by the others as published, without duplicates. */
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

/** The level used when nobody chose one; undefined when none of the levels is a known depth. */
export function derivedDefaultLevel(levels: readonly string[]): string | undefined {
  const known = levels.map(normalizeReasoningLevelText);
  return DEFAULTS.find((level) => known.includes(level));
}
