// What one line of the table says.

export type Aim = { atLeast: number } | { atMost: number };

export type Line = {
  what: string;
  against: string;
  value: number;
  /** Empty for a ratio. */
  unit?: "ms" | "MB";
  aim: Aim;
  /** The figures behind a ratio. */
  from?: string;
};

const isMet = ({ value, aim }: Line): boolean =>
  "atLeast" in aim ? value >= aim.atLeast : value <= aim.atMost;

export function cellsOf(line: Line): string[] {
  const { what, against, value, unit = "", aim, from } = line;
  const word = "atLeast" in aim ? "at least" : "at most";
  const limit = "atLeast" in aim ? aim.atLeast : aim.atMost;
  const measured = `${value.toFixed(unit === "MB" ? 0 : 2)} ${unit}`.trim();
  return [
    what,
    against,
    from ? `${measured} (${from})` : measured,
    `${word} ${limit} ${unit}`.trim(),
    isMet(line) ? "met" : "NOT MET",
  ];
}
