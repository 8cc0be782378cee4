// Counts and sizes as they are written in English sentences.

export const KIB = 1024;
export const MIB = 1024 * KIB;

/** "10,000". */
export const groupedCount = (count: number): string => count.toLocaleString("en-US");

/** "1 byte", "1.5 KiB". The unit is chosen after rounding, so "1024.0 KiB" never appears. */
export function readableSize(bytes: number): string {
  if (bytes < KIB) return `${bytes} ${bytes === 1 ? "byte" : "bytes"}`;
  const inUnit = (power: number) => Math.round((bytes / KIB ** power) * 10) / 10;
  const power = [1, 2].find((power) => inUnit(power) < KIB) ?? 3;
  return `${inUnit(power).toFixed(1)} ${["KiB", "MiB", "GiB"][power - 1]}`;
}
