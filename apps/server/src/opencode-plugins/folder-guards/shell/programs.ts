// Which program a statement of a shell command runs, behind whatever starts it, and its words.
import { isCode, isInterpreter } from "./code-strings.ts";
import { BEGINS_AS_PATH, LONGEST_PATH, lastName, PATH_START } from "./values.ts";

/** An empty text names none. */
export const named = (names: string) => new Set(names.split(/\s+/).filter(Boolean));

/**
 * Programs that run the command behind them: how many operands of their own stand before it, and which
 * of their options take the next word.
 */
const WRAPPERS = new Map<string, { operands: number; values: Set<string> }>();
for (const [programs, operands, values] of [
  ["command builtin exec eval trap nohup time setsid coproc caffeinate call start busybox", 0, ""],
  ["env", 0, "-u -C -S"],
  ["sudo", 0, "-u -g -h -p -C -D -r -t -U"],
  ["doas", 0, "-u -C"],
  ["xargs parallel", 0, "-I -n -P -L -d -E -s -a -J -j"],
  ["nice ionice", 0, "-n -c -p"],
  ["stdbuf", 0, "-i -o -e"],
  ["watch strace xvfb-run chronic npx bunx", 0, "-n -p"],
  ["uv poetry pipenv pnpm", 1, ""], // as in "uv run"
  ["timeout", 1, "-s -k"],
  ["flock", 1, "-w -E"],
  ["sh bash zsh dash ksh fish source .", 0, "-o -O"],
  ["cmd powershell pwsh", 0, "-ExecutionPolicy -ep"],
  ["invoke-expression iex invoke-command icm", 0, ""],
  ["start-process saps invoke-item ii explorer", 0, "-Verb -WindowStyle -WorkingDirectory"],
  ["wscript cscript mshta msiexec rundll32 regsvr32 regedit", 0, ""],
  ["forfiles", 0, "/p /m /d /P /M /D"],
  ["not", 0, ""], // as in "if not exist x mkdir x"
  ["exist defined errorlevel", 1, ""],
] as const) {
  for (const name of named(programs)) WRAPPERS.set(name, { operands, values: named(values) });
}

/** They also run what they are given on their input. */
export const SHELLS = named(
  "at sh bash zsh dash ksh fish cmd powershell pwsh iex invoke-expression",
);

/** The option behind which a shell's command stands. */
const GIVES_COMMAND = /^[-/]\w*c(?:ommand)?$/i;

/** They open a document too, in the program that it belongs to. */
const OPENS = named("start start-process saps invoke-item ii explorer");

/** They add words to the command that are only known at run time. */
const ADDS_WORDS = named("xargs parallel");

const MOST_WRAPPERS = 6;

const SWITCH = /^\/\/?[A-Za-z?]$/;

/** How sh, cmd and PowerShell set a variable. */
export const ASSIGNMENT = /^\$?(?:env:)?([a-z_]\w*)\+?=(.*)$/is;

/** Also cmd's switches, as in "/c del x" and "if /i %a%==b del x", and what its "if" compares. */
const BEFORE_PROGRAM = [ASSIGNMENT, /^\/[cik]$/i, /==/];

/** A lone "-" stands for the standard input, and is no option. */
export const isOption = (word: string): boolean => word.length > 1 && word.startsWith("-");

export const isOperand = (word: string): boolean => !isOption(word) && !SWITCH.test(word);

/** These have switches of several letters, as in "/MIR" and "//nologo". */
const HAS_LONG_SWITCHES = named("robocopy xcopy wscript cscript msiexec");
const LONG_SWITCH = /^\/\/?[a-z][\w+-]*(?::\S*)?$/i;

/** An empty word is none, as the window's title in 'start "" report.docx'. */
export const isOperandOf = (program: string, word: string): boolean =>
  word !== "" && isOperand(word) && !(HAS_LONG_SWITCHES.has(program) && LONG_SWITCH.test(word));

/**
 * What a word runs: "C:\Windows\System32\CMD.EXE" runs "cmd", "[IO.File]::Delete" and "$file.Delete"
 * run "delete".
 */
const programOf = (word: string): string =>
  lastName(word)
    .toLowerCase()
    .replace(
      /\.(?:exe|cmd|bat|com|ps1)$|^\[(?:system\.)?io\.\w+\]::|^.*\.(?=(?:delete|moveto)$)/,
      "",
    );

/** Whether the word is a command for a shell, as in "sh -c 'a=1; rm x'" and "eval 'a=1; rm x'". */
export function isCommand(words: readonly string[], at: number): boolean {
  const [before = "", word = ""] = [words[at - 1], words[at]];
  const runsText = GIVES_COMMAND.test(before) || /^(?:eval|trap)$/.test(before);
  return /\s/.test(word) && (runsText || SHELLS.has(programOf(before)));
}

export type Call = {
  program: string;
  /** The word that names the program. */
  word: string;
  args: string[];
  /** The programs that it stands behind, as in "sudo rm x". */
  wrappers: string[];
  /** All words before `args`. */
  before: string[];
};

/** The program that the words run; undefined when they run none. */
export function callOf(words: readonly string[]): Call | undefined {
  const wrappers: string[] = [];
  for (let at = 0; wrappers.length < MOST_WRAPPERS; ) {
    while (BEFORE_PROGRAM.some((form) => form.test(words[at] ?? "")) && !isCommand(words, at)) {
      at += 1;
    }
    const word = words[at] ?? "";
    const program = programOf(word);
    const wrapper = WRAPPERS.get(program);
    const start = at + 1;
    // A shell without a command reads one from its input.
    if (!word && wrappers.length === 0) return undefined;
    if (!word || !wrapper) {
      const args = words.slice(start);
      if (wrappers.some((name) => ADDS_WORDS.has(name))) args.push("{}");
      return { program, word, args, wrappers, before: words.slice(0, start) };
    }
    // "command -v" only looks a program up.
    if (program === "command" && /^-[vV]+$/.test(words[start] ?? "")) return undefined;
    wrappers.push(program);
    const isOwn = (one = "x") =>
      !isOperandOf(program, one) || (program === "env" && ASSIGNMENT.test(one));
    const skipOptions = () => {
      while (isOwn(words[at]) && words[at - 1] !== "--") {
        at += takesNext(words[at] ?? "", wrapper.values) ? 2 : 1;
      }
    };
    at = start;
    skipOptions();
    at += wrapper.operands;
    skipOptions();
  }
  return undefined;
}

/**
 * Whether the next word is the option's value. Of joined letters, the first that takes one decides: in
 * "-uroot" it has the rest of the word, and in "-euo pipefail" the next word.
 */
function takesNext(option: string, values: Set<string>): boolean {
  if (values.has(option)) return true;
  const first = [...option].findIndex((letter) => values.has(`-${letter}`));
  return /^-\w+$/.test(option) && first === option.length - 1;
}

const NAMES_SCRIPT =
  /[\\/][^\\/]*\.(?:sh|bash|py|[cm]?js|rb|pl|ps1|bat|cmd|exe|com|run|command|appimage|vb[es]|ws[fh]|hta|ms[ip]|reg|scr|jar|lnk)$/i;

/**
 * The script or program file that the call starts, as in "./tool", "sh tool.sh" and "python tool.py".
 * A guessed call may begin with a document or folder that the program works on.
 */
export function startedBy(call: Call, isGuessed = false): string[] {
  const { program, word, args, wrappers, before } = call;
  const runsFile = wrappers.some((one) => SHELLS.has(one) || one === "." || one === "source");
  // One with arguments is read by itself.
  const isText = GIVES_COMMAND.test(before.at(-2) ?? "");
  const mayBeDocument = isGuessed || wrappers.some((one) => OPENS.has(one));
  // With a blank it may also be a command, as behind "sh -c".
  const isWhole = !/\s/.test(word) || (BEGINS_AS_PATH.test(word) && !isGuessed);
  const isPath = isWhole && (mayBeDocument ? NAMES_SCRIPT : /[\\/]/).test(word);
  const file = isPath || (runsFile && !isText) ? word : scriptOf(program, args);
  return file && file.length < LONGEST_PATH ? [file] : [];
}

/** The script that an interpreter is given. */
function scriptOf(program: string, args: readonly string[]): string | undefined {
  if (!isInterpreter(program)) return undefined;
  for (const [at, word] of args.entries()) {
    if (!isOperand(word)) continue;
    const option = args[at - 1] ?? "";
    // Its code may also be a module, or come from the input.
    if (word === "-" || /^-\w*[cemp]$/i.test(option) || isCode(program, args, at)) return undefined;
    // Any other is the option's value, as in "-X utf8".
    if (!isOption(option) || /[\\/.]/.test(word)) return word;
  }
  return undefined;
}

/** A short option with a path joined to it, such as "-I../include". */
const SHORT_OPTION_PATH = new RegExp(`^-[A-Za-z]${PATH_START}`);

/** An option's name and value, which is "" where it has none. */
export function optionOf(word: string): { key: string; value: string } {
  const cut = SHORT_OPTION_PATH.test(word) ? 2 : word.search(/[:=]|$/);
  return {
    key: word.slice(0, cut).replace(/^--?/, "").toLowerCase(),
    value: word.slice(cut).replace(/^[:=]/, ""),
  };
}
