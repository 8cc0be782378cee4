// Splits a shell command into statements and words, by its text alone. It reads what sh, PowerShell
// and cmd have in common; on Windows any of them may run the command.
import { unescapePython } from "./code-strings.ts";

export type Statement = {
  /** Without their quotes, and without the keywords before the program. */
  words: string[];
  /**
   * The commands inside it. One whose output becomes part of a word has its index there, as in "$(0)".
   */
  commands: Statement[][];
  /** The files that ">" writes. */
  written: string[];
  /** The files that "<" reads. */
  read: string[];
  /** A here-document or here-string. */
  input?: string;
  /** Whether a "|" feeds it from the statement before. */
  isPiped: boolean;
  /** Whether "&&" follows it, so that the next statement runs only if this one succeeded. */
  mustSucceed: boolean;
};

export type Dialect = {
  windows: boolean;
  /** On Windows: as Git Bash reads it, where "\ " is a space in a word and a backtick runs a command. */
  gitBash?: boolean;
};

// An escaped "$" or "~" is neither a variable nor the home folder. Until a word has been examined,
// these two characters from Unicode's private area stand in their place.
const ESCAPED_DOLLAR = "\uE000";
const ESCAPED_TILDE = "\uE001";

/** The word with its escaped "$" and "~" restored. */
export const literal = (word: string): string =>
  word.replaceAll(ESCAPED_DOLLAR, "$").replaceAll(ESCAPED_TILDE, "~");

const shielded = (text: string) => text.replaceAll("$", ESCAPED_DOLLAR);

/** What a backslash makes of a character, where that is not the character itself. */
const ESCAPED = new Map([
  ["$", ESCAPED_DOLLAR],
  ["~", ESCAPED_TILDE],
  ["\n", ""],
]);

/** Stands for what is only known at run time. */
export const UNKNOWN = "$()";

/** A program follows them, or nothing. */
const KEYWORDS = new Set("do then else elif if while until fi done esac !".split(" "));

const PLAIN = /[^\s\\'"$`;&|<>()#]+/y;
const PLAIN_ON_WINDOWS = /[^\s\\'"$`;&|<>()#,]+/y;
const PLAIN_IN_QUOTES = /[^\\"$`]+/y;

/** What cmd and PowerShell take without a blank behind it, as in "cd.." and "del/q". */
const JOINED_PROGRAM = /^(?:cd|chdir|del|erase|rd|rmdir|ren)(?=[./\\])/i;

/** More than any person writes; without a limit, a hostile command would exhaust the stack. */
const MOST_NESTED = 100;

/** `isText` reads the whole command as if it stood in double quotes. */
export function parseCommand(given: string, dialect: Dialect, isText = false): Statement[] {
  const { windows, gitBash = false } = dialect;
  // With these, PowerShell and cmd escape a character, which is then read as it is.
  const isOwnShell = windows && !gitBash;
  const command = isOwnShell ? given.replace(/[`^]/g, "") : given;
  let at = 0;
  let nested = 0;
  /** Where the here-documents end that began in this line. */
  let documentsEnd = 0;
  return parse("");

  /** Moves behind what matches here, and returns it. */
  function match(pattern: RegExp): string {
    pattern.lastIndex = at;
    const found = pattern.exec(command)?.[0] ?? "";
    at += found.length;
    return found;
  }

  /** Moves behind the next occurrence of `end`, and returns the text before it. */
  function readTo(end: string): string {
    const found = command.indexOf(end, at);
    const text = command.slice(at, found < 0 ? undefined : found);
    at = found < 0 ? command.length : found + end.length;
    return text;
  }

  function isEscape(next: string, isInQuotes: boolean) {
    if (windows) return gitBash && !isInQuotes && next === " ";
    return next !== "" && (!isInQuotes || '"\\$`\n'.includes(next));
  }

  /** Reads statements up to the closing character or the end of the command. */
  function parse(closing: string): Statement[] {
    const found: Statement[] = [];
    const begin = (isPiped = false): Statement => {
      return { words: [], commands: [], written: [], read: [], isPiped, mustSucceed: false };
    };
    let statement = begin();
    let word = "";
    let isInQuotes = isText;
    let wasQuoted = false;
    let target: "words" | "written" | "read" | "input" = "words";
    /** Open parentheses that only group words. */
    let parentheses = 0;
    /** The name and "=" in front of each word of a list, as in "files=(a b)". */
    let list = "";

    const endWord = () => {
      const [ended, isQuoted] = [word, wasQuoted];
      word = "";
      wasQuoted = false;
      if (!ended && !isQuoted) return;
      const isPlain = !isQuoted && target === "words";
      const { words } = statement;
      const program = isOwnShell && isPlain ? JOINED_PROGRAM.exec(ended)?.[0] : undefined;
      if (program && (words.length === 0 || /^\/\/?[ck]$/i.test(words.at(-1) ?? ""))) {
        words.push(program, ended.slice(program.length));
      } else if (isPlain && /^[{}]$/.test(ended)) endStatement();
      else if (isPlain && statement.words.length === 0 && KEYWORDS.has(ended)) return;
      else if (target === "input") statement.input = ended;
      else statement[target].push(list + ended);
      target = "words";
    };
    const endStatement = (isPiped = false) => {
      endWord();
      const { words, commands, written, read } = statement;
      if (words.length + commands.length + written.length + read.length > 0) found.push(statement);
      statement = begin(isPiped);
    };
    /** Reads the command in parentheses or backticks, whose output becomes part of the word. */
    const readInner = (start: string) => {
      if (nested >= MOST_NESTED) return UNKNOWN;
      nested += 1;
      const { commands } = statement;
      const index = commands.push(parse(start === "(" ? ")" : start)) - 1;
      nested -= 1;
      return `$(${index})`;
    };

    while (at < command.length) {
      word += match(isInQuotes ? PLAIN_IN_QUOTES : isOwnShell ? PLAIN_ON_WINDOWS : PLAIN);
      const c = command.charAt(at);
      const next = command.charAt(at + 1);
      at += 1;
      if (c === closing && !isInQuotes && parentheses === 0) break;
      if (c === "\\") {
        const escapes = isEscape(next, isInQuotes);
        word += escapes ? (ESCAPED.get(next) ?? next) : c;
        wasQuoted ||= escapes && next !== "\n";
        if (escapes) at += 1;
      } else if (isOwnShell && /["']/.test(c) && word.endsWith("@") && match(/[ \t]*\r?\n/y)) {
        // PowerShell's here-string, whose text may hold any quotes.
        word = readTo(`\n${c}@`);
        if (c === "'") word = shielded(word);
        wasQuoted = true;
      } else if (c === '"' && !isText) {
        isInQuotes = !isInQuotes;
        wasQuoted = true;
      } else if (c === "`") {
        word += readInner(c);
      } else if (c === "$" && next === "(") {
        at += 1;
        const isSum = command.charAt(at) === "(";
        if (isSum) readTo("))");
        word += isSum ? UNKNOWN : readInner(next);
      } else if (isInQuotes) {
        word += c;
      } else if (c === "$" && next === "'" && !windows) {
        at += 1;
        word += shielded(unescapePython(match(/(?:[^'\\]|\\[\s\S])*/y)));
        at += 1;
      } else if (c === "$") {
        if (next !== '"') word += c;
      } else if (c === "'") {
        word += shielded(readTo(c));
        wasQuoted = true;
      } else if (c === "#") {
        // In cmd "#x" is a name, and in PowerShell a comment.
        const isName = isOwnShell && statement.words.length > 0 && /\S/.test(next);
        if (word || wasQuoted || isName) word += c;
        else match(/.*/y);
      } else if (c === ">" || c + next === "&>") {
        if (/^\d$/.test(word)) word = ""; // as in "2>"
        endWord();
        if (next === "(") {
          at += 1;
          word = readInner(next);
          // As in "2>&1".
        } else if (!/&$/.test(match(/[>&|]*/y)) || !match(/[ \t]*[\d-]+/y)) target = "written";
      } else if (c === "<") {
        endWord();
        if (next === "(") {
          at += 1;
          word = readInner(next);
        } else if (match(/<</y)) target = "input";
        else if (match(/</y)) readDocument(statement);
        else target = "read";
      } else if (";&|\n".includes(c)) {
        statement.mustSucceed = c + next === "&&";
        endStatement(c === "|" && next !== c);
        if (c === "&" || c === "|") match(/[&|]/y);
        if (c === "\n" && documentsEnd > 0) {
          at = documentsEnd;
          documentsEnd = 0;
        }
      } else if (c === "(") {
        if (word.endsWith("=")) list = word;
        else if (next === ")" && !(isOwnShell && word.includes(".")))
          statement = begin(); // the name of a function, whose body follows
        else if (!word && statement.words.length === 0) {
          readInner(c);
          continue;
        } else endWord();
        word = "";
        parentheses += 1;
      } else if (c === ")") {
        if (parentheses === 0)
          endStatement(); // behind a pattern of "case"
        else endWord();
        parentheses = Math.max(0, parentheses - 1);
        list = "";
      } else if (c) endWord(); // any blank
    }
    endStatement();
    return found;
  }

  function readDocument(statement: Statement) {
    const [, quote = "", end = ""] =
      /^-?[ \t]*(['"\\]?)([\w.-]+)/.exec(command.slice(at, at + 100)) ?? [];
    if (!end) return;
    match(/-?[ \t]*(['"\\]?)[\w.-]+\1/y);
    const lineEnd = command.indexOf("\n", at);
    const start = documentsEnd || (lineEnd < 0 ? command.length : lineEnd + 1);
    const last = new RegExp(`^[ \\t]*${end.replaceAll(".", "\\.")}\\s*?$`, "gm");
    last.lastIndex = start;
    const found = last.exec(command);
    documentsEnd = found ? last.lastIndex : command.length;
    const text = command.slice(start, found?.index);
    if (quote) statement.input = shielded(text);
    else {
      const [filled] = parseCommand(text, dialect, true);
      const { length } = statement.commands;
      statement.commands.push(...(filled?.commands ?? []));
      statement.input = filled?.words[0]?.replace(/\$\((\d+)\)/g, (_, n) => `$(${+n + length})`);
    }
  }
}
