// Linux desktop entries: the ".desktop" files that name an application and its command line.

/** The entry's name, and its command line without the placeholders for files and addresses. */
export function readDesktopEntry(text: string): { name: string; command: string } | undefined {
  const name = /^Name=(.+)$/m.exec(text)?.[1]?.trim();
  const command = /^Exec=(.+)$/m
    .exec(text)?.[1]
    ?.replace(/%%|"%[fFuU]"|%[fFuU]/g, (code) => (code === "%%" ? code : ""))
    .trim();
  return name && command ? { name, command } : undefined;
}

const VALUE_ESCAPES: Record<string, string> = { s: " ", n: "\n", t: "\t", r: "\r", "\\": "\\" };
// Single quotes are not in the standard, but many entries use them and desktops accept them.
const QUOTED = /"((?:[^"\\]|\\.)*)"|'([^']*)'|\\(.)/gs;
const WORD = new RegExp(`(?:${QUOTED.source}|[^\\s"'\\\\])+`, "gs");

/**
 * Splits an entry's command line into program and arguments, without field codes. Nothing is
 * expanded, since no shell is involved. Throws when a quote is left open.
 */
export function splitCommandLine(line: string): string[] {
  // Every value of the file has these escapes; the quoting rules apply to what they leave.
  const text = line.replace(/\\([sntr\\])/g, (_, letter: string) => VALUE_ESCAPES[letter]!);
  if (text.replace(WORD, "").trim()) {
    throw new Error("The application's command line has a quote that is never closed.");
  }
  return (text.match(WORD) ?? [])
    .map(unquote)
    .filter((word) => !/^%[a-zA-Z]$/.test(word))
    .map((word) => word.replace(/%([%fFuUdDnNickvm])/g, (_, code) => (code === "%" ? "%" : "")));
}

const unquote = (word: string) =>
  word.replace(
    QUOTED,
    (_, double?: string, single?: string, escaped?: string) =>
      double?.replace(/\\(["`$\\])/g, "$1") ?? single ?? escaped ?? "",
  );
