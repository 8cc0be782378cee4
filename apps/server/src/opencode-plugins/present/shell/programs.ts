// Finds the program that a statement of a shell command runs, and reads its words.

/** A short option with a path joined to it, such as "-I../include". */
export const SHORT_OPTION_PATH = /^-[A-Za-z](?:~|\.{0,2}[\\/]|[A-Za-z]:[\\/])/;

/** Programs that run another, with those of their options that take the next word. */
const WRAPPERS = new Map<string, readonly string[]>([
  ["command", []],
  ["env", ["-u", "-C", "-S"]],
  ["sudo", ["-u", "-g", "-h", "-p", "-C", "-D", "-r", "-t", "-U"]],
  ["doas", ["-u", "-C"]],
  ["xargs", ["-I", "-n", "-P", "-L", "-d", "-E", "-s", "-a", "-J"]],
  ["nohup", []],
  ["time", []],
  ["exec", []],
  ["builtin", []],
  ["nice", ["-n"]],
  ["ionice", ["-c", "-n", "-p"]],
  ["stdbuf", ["-i", "-o", "-e"]],
  ["setsid", []],
  ["coproc", []],
  ["caffeinate", []],
  ["timeout", ["-s", "-k"]],
  ["call", []],
  ["start", []],
  ["busybox", []],
  // Shell keywords that may precede a command.
  ...["do", "then", "else", "elif", "if", "while", "until", "{", "!"].map(
    (word) => [word, []] as const,
  ),
]);

const MAX_WRAPPERS = 6;

const ASSIGNMENT = /^[A-Za-z_]\w*=/;
const SWITCH = /^\/[A-Za-z?]$/;

/** A lone "-" stands for the standard input, and is no option. */
export const isOption = (word: string): boolean => word.length > 1 && word.startsWith("-");

export const isOperand = (word: string): boolean => !isOption(word) && !SWITCH.test(word);

/** What a word runs: "C:\Windows\System32\CMD.EXE" runs "cmd". */
export const programOf = (word: string): string =>
  word
    .slice(Math.max(word.lastIndexOf("/"), word.lastIndexOf("\\")) + 1)
    .toLowerCase()
    .replace(/\.(?:exe|cmd|bat|com|ps1)$/, "");

/** The program behind wrappers such as "sudo", with its words; none when the statement runs nothing. */
export function peeled(words: readonly string[]): { program: string; rest: string[] } | undefined {
  let left = [...words];
  for (let pass = 0; pass < MAX_WRAPPERS; pass += 1) {
    while (ASSIGNMENT.test(left[0] ?? "")) left.shift();
    const program = programOf(left.shift() ?? "");
    if (!program) return undefined;
    const withValue = WRAPPERS.get(program);
    if (!withValue) return { program, rest: left };
    // "command -v" only looks the program up.
    if (program === "command" && left.some((word) => /^-[vV]+$/.test(word))) return undefined;
    left = left.slice(optionsEnd(left, withValue, program === "env"));
    if (program === "timeout") left.shift(); // the duration
  }
  return undefined;
}

function optionsEnd(words: readonly string[], withValue: readonly string[], assigns: boolean) {
  let at = 0;
  for (let word = words[at]; word !== undefined; word = words[at]) {
    if (word === "--") return at + 1;
    if (isOption(word)) at += withValue.includes(word) ? 2 : 1;
    else if (assigns && ASSIGNMENT.test(word)) at += 1;
    else break;
  }
  return at;
}

export type Operands = ReturnType<typeof operandsOf>;

/** A program's words: its operands, the values of its options by their names, and the other options. */
export function operandsOf(
  words: readonly string[],
  withValue: readonly string[] = [],
  switches = SWITCH,
) {
  const positional: string[] = [];
  const named = new Map<string, string[]>();
  const flags = new Set<string>();
  const name = (key: string, value: string) => {
    const values = named.get(key) ?? [];
    values.push(value);
    named.set(key, values);
  };
  for (let at = 0; at < words.length; at += 1) {
    const word = words[at] ?? "";
    if (word === "--") {
      positional.push(...words.slice(at + 1));
      break;
    }
    if (!isOption(word)) {
      if (switches.test(word)) flags.add(word.toLowerCase());
      else positional.push(word);
      continue;
    }
    const cut = word.search(/[:=]/);
    const key = (cut < 0 ? word : word.slice(0, cut)).replace(/^--?/, "").toLowerCase();
    if (SHORT_OPTION_PATH.test(word)) name(word.charAt(1).toLowerCase(), word.slice(2));
    else if (cut >= 0) name(key, word.slice(cut + 1));
    else if (withValue.includes(key)) name(key, words[(at += 1)] ?? "");
    else flags.add(key);
  }
  return { positional, named, flags };
}

/** The values of the options of these names, in the order of the names. */
export const valuesOf = ({ named }: Operands, names: readonly string[]): string[] =>
  names.flatMap((name) => named.get(name) ?? []);

/** An option that names the folder a program works in, with or without the name joined to it. */
const WORKS_IN = /^(?:-C|--(?:chdir|cwd|directory)(?:=|$))/;

/** The working folder that an option such as "-C" gives its program; "" for any other word. */
export function workFolder(word: string, before = ""): string {
  if (WORKS_IN.test(before) && !before.replace(WORKS_IN, "")) return word;
  return WORKS_IN.test(word) ? word.replace(WORKS_IN, "") : "";
}
