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

/** Stands for what is only known at run time. */
export const UNKNOWN = "$()";

/** A program follows them, or nothing. */
const KEYWORDS = new Set("do then else elif if while until fi done esac ! { }".split(" "));

const PLAIN = /[^\s\\'"$`;&|<>()#^]+/y;
const PLAIN_IN_QUOTES = /[^\\"$`]+/y;
const CODED = /(?:[^'\\]|\\[\s\S])*/y;
const HERE_DOCUMENT = /-?[ \t]*(['"\\]?)([\w.-]+)['"]?/y;
/** The stream behind ">&", as in "2>&1". */
const STREAM = /[ \t]*[\d-]+/y;

/** More than any person writes; without a limit, a hostile command would exhaust the stack. */
const MOST_NESTED = 100;

export function parseCommand(command: string, dialect: Dialect, isText = false): Statement[] {
  const isNative = dialect.windows && !dialect.gitBash;
  const documents: { statement: Statement; end: string; isQuoted: boolean }[] = [];
  let at = 0;
  let nested = 0;
  return parse("");

  function match(pattern: RegExp): RegExpExecArray | null {
    pattern.lastIndex = at;
    const found = pattern.exec(command);
    if (found) at += found[0].length;
    return found;
  }

  /** Moves behind the next occurrence of `end` and returns the text before it. */
  function readTo(end: string): string {
    const found = command.indexOf(end, at);
    const text = command.slice(at, found < 0 ? undefined : found);
    at = found < 0 ? command.length : found + end.length;
    return text;
  }

  /** Reads statements up to the closing character or the end of the command. */
  function parse(closing: string): Statement[] {
    nested += 1;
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
      const [ended, isPlain] = [word, !wasQuoted && target === "words"];
      word = "";
      wasQuoted = false;
      if (!ended) return;
      if (isPlain && /^[{}]$/.test(ended)) endStatement();
      else if (isPlain && statement.words.length === 0 && KEYWORDS.has(ended)) return;
      else if (target === "input") statement.input = ended;
      else statement[target].push(list + ended);
      target = "words";
    };
    const endStatement = (isPiped = false) => {
      endWord();
      const { words, commands, written, read, input } = statement;
      if ([words, commands, written, read].some(({ length }) => length > 0) || input) {
        found.push(statement);
      }
      statement = begin(isPiped);
    };
    const runInner = (end: string) => {
      if (nested >= MOST_NESTED) return UNKNOWN;
      statement.commands.push(parse(end));
      return `$(${statement.commands.length - 1})`;
    };

    while (at < command.length) {
      const plain = match(isInQuotes ? PLAIN_IN_QUOTES : PLAIN);
      if (plain) word += plain[0];
      if (at >= command.length) break;
      const c = command.charAt(at);
      const next = command.charAt(at + 1);
      at += 1;
      if (c === "\\") {
        const isEscape = dialect.windows
          ? !isNative && !isInQuotes && next === " "
          : !isInQuotes || '"\\$`\n'.includes(next);
        if (!isEscape) {
          word += c;
          continue;
        }
        at += 1;
        wasQuoted = true;
        if (next === "$") word += ESCAPED_DOLLAR;
        else if (next === "~") word += ESCAPED_TILDE;
        else if (next !== "\n") word += next || c;
      } else if (c === '"' && !isText) {
        isInQuotes = !isInQuotes;
        wasQuoted = true;
      } else if (c === "$" && next === "(") {
        at += 1;
        if (command.charAt(at) !== "(") word += runInner(")");
        else {
          readTo("))");
          word += UNKNOWN;
        }
      } else if (c === "`") {
        if (isNative) continue; // PowerShell's escape character
        if (closing === c) break;
        word += runInner(c);
      } else if (isInQuotes) {
        word += c;
      } else if (c === "$" && next === "'" && !dialect.windows) {
        at += 1;
        word += shielded(unescapePython(match(CODED)?.[0] ?? ""));
        at += 1;
      } else if (c === "$") {
        if (next !== '"') word += c;
      } else if (c === "'") {
        word += shielded(readTo(c));
        wasQuoted = true;
      } else if (c === "^") {
        if (!dialect.windows) word += c; // cmd's escape character
      } else if (c === "#") {
        if (word || wasQuoted || dialect.windows) word += c;
        else match(/[^\n]*/y);
      } else if (c === "\n") {
        endStatement();
        readDocuments();
      } else if (c === ";") {
        endStatement();
      } else if ((c === "&" && next === ">") || c === ">") {
        if (/^\d$/.test(word)) word = ""; // as in "2>"
        endWord();
        if (c === ">" && next === "(") {
          at += 1;
          word += runInner(")");
          continue;
        }
        match(/[>&|]+/y);
        if (command.charAt(at - 1) !== "&" || !match(STREAM)) target = "written";
      } else if (c === "&") {
        statement.mustSucceed = next === c;
        endStatement();
        match(/&/y);
      } else if (c === "|") {
        endStatement(next !== c);
        match(/[|&]/y);
      } else if (c === "<") {
        endWord();
        if (next === "(") {
          at += 1;
          word += runInner(")");
        } else if (next !== c) target = "read";
        else if (command.charAt(at + 1) === c) {
          at += 2;
          target = "input";
        } else {
          at += 1;
          const [, quote, end = ""] = match(HERE_DOCUMENT) ?? [];
          if (end) documents.push({ statement, end, isQuoted: quote !== "" });
        }
      } else if (c === "(") {
        if (word.endsWith("=")) {
          list = word;
          word = "";
          parentheses += 1;
        } else if (next === ")") {
          // The name of a function, whose body follows.
          at += 1;
          word = "";
          statement = begin();
        } else if (!word && statement.words.length === 0) {
          runInner(")");
        } else {
          endWord();
          parentheses += 1;
        }
      } else if (c === ")") {
        if (parentheses > 0) {
          endWord();
          parentheses -= 1;
          list = "";
        } else {
          if (closing === c) break;
          endStatement(); // behind a pattern of "case"
        }
      } else endWord(); // any blank
    }
    endStatement();
    nested -= 1;
    return found;
  }

  function readDocuments() {
    for (const { statement, end, isQuoted } of documents.splice(0)) {
      const start = at;
      let stop = at;
      while (at < command.length) {
        stop = at;
        if (readTo("\n").trim() === end) break;
        stop = at;
      }
      const text = command.slice(start, stop);
      if (isQuoted) statement.input = shielded(text);
      else {
        const [filled] = parseCommand(text, dialect, true);
        const { length } = statement.commands;
        statement.commands.push(...(filled?.commands ?? []));
        statement.input = filled?.words[0]?.replace(/\$\((\d+)\)/g, (_, n) => `$(${+n + length})`);
      }
    }
  }
}
