import { groupedCount } from "@ombrelay/foundation/values/amounts";
import type { SkippedFile } from "@ombrelay/types/artifacts";

export const MAX_NAMED_SKIPPED = 20;

/**
 * For the model: a line for each of the first `named` files that a publish left out, and a last line
 * that counts the others. `total` is for a list that has been shortened already.
 */
export function describeSkipped(
  skipped: readonly SkippedFile[],
  { named = MAX_NAMED_SKIPPED, total = skipped.length } = {},
): string[] {
  const lines = skipped.slice(0, named).map(({ path, reason }) => `${path}: ${reason}`);
  const others = total - lines.length;
  return others > 0 ? [...lines, `and ${groupedCount(others)} more`] : lines;
}
