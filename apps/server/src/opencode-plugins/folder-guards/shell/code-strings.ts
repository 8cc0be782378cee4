// Finds the code that a command gives to an interpreter, and cuts it into words. One set of rules is
// close enough for Python, JavaScript, Ruby, Perl, PHP and R.

/** Interpreters, and the word before their code. */
const INTERPRETERS = [
  { program: /^(?:python[\d.]*|py)$/, before: /^-[a-z]*c$/i },
  {
    program: /^(?:node|nodejs|bun|deno|perl|ruby|php|osascript|rscript)[\d.]*$/,
    before: /^(?:-(?:[a-z]*e|E|p|r|-eval|-print)|eval)$/,
  },
  { program: /^[gmn]?awk$/, before: /(?:)/ },
];

export const isInterpreter = (name: string): boolean =>
  INTERPRETERS.some(({ program }) => program.test(name));

/** Whether the argument is code. Behind the name of a script, "-c" is the script's own option. */
export const isCode = (name: string, args: readonly string[], at: number): boolean =>
  /[\s('"`{]/.test(args[at] ?? "") &&
  INTERPRETERS.some(({ program, before }) => program.test(name) && before.test(args[at - 1] ?? ""));

/** Comments, and regular expressions, which may hold any quotes. */
const SKIPPED =
  /(?<!\$)#.*|(?<=(?:^|[\n;{}])[ \t]*)\/\/.*|(?<=[(,=] ?)\/(?![\s/*])(?:\\.|[^/\\\n])+\/\w*/;
const STRING =
  /(?<prefix>\b[rbuf]{1,2})?(?:(?<long>'''|"""|`)(?<longText>(?:\\[\s\S]|(?!\k<long>)[^\\])*)\k<long>|(?<quote>["'])(?<text>(?:\\[\s\S]|(?!\k<quote>)[^\\\n])*)\k<quote>)/;
const OTHER =
  /(?<line>\n[ \t]*)|(?<mark>(?:(?:\.|::|->)(?=[a-z_]))?[$@]*\w+|(?<index>(?<=[\w)\]])\[)|=>|[-+*/=!<>]=|\S)/;
const WORD = new RegExp([SKIPPED, STRING, OTHER].map(({ source }) => source).join("|"), "gi");

/** Longer statements are data, and reading them whole would take seconds. */
const MOST_WORDS = 200;

/**
 * The words of each statement, and how far it is indented. A string begins with "'", and an attribute and
 * an index with ".". An option is written as in JavaScript, "cwd: x", and "[" begins each item of a list.
 */
export function statementsOf(code: string): { words: string[]; indent: number }[] {
  let statement = { words: [] as string[], indent: 0 };
  const statements = [statement];
  let open = "";
  for (const { groups = {} } of code.matchAll(WORD)) {
    const { prefix = "", longText, text = longText, line, index, mark = "" } = groups;
    const { words, indent } = statement;
    if (text !== undefined) words.push(`'${/r/i.test(prefix) ? text : unescapePython(text)}`);
    else if (/[;{}]/.test(mark) || (line && !open) || words.length > MOST_WORDS) {
      statement = { words: [], indent: line?.length ?? indent };
      statements.push(statement);
      open = "";
    } else if (mark === "=" && open) words.push(":");
    else if (mark === "," && !open.endsWith("(")) words.push("[");
    else if (mark) words.push(index ? ".[" : mark.replace(/^(?:::|->)/, "."));
    if (/^[([]$/.test(mark)) open += mark;
    if (/^[)\]]$/.test(mark)) open = open.slice(0, -1);
  }
  return statements;
}

/** Printing, searching and replacing: their first two strings are text, and name nothing. */
const TAKES_TEXT =
  /(?:^|[ .])(?:print\w*|log|puts|replace\w*|g?sub|split|match|includes|\w+s_?with) \((?: '.* ,)?$/is;

/** The strings that may be paths or commands. One that is a whole statement only describes the code. */
export const stringsIn = (code: string): string[] =>
  statementsOf(code).flatMap(({ words }) =>
    words.flatMap((word, at) => {
      const isText = TAKES_TEXT.test(words.slice(Math.max(0, at - 4), at).join(" "));
      return word.startsWith("'") && !isText && words.length > 1 ? [word.slice(1)] : [];
    }),
  );

const ESCAPE =
  /\\(?:x([\dA-Fa-f]{2})|u([\dA-Fa-f]{4})|U([\dA-Fa-f]{8})|([0-7]{1,3})|([\\'"abfnrtv\n]))/g;

const LETTERS = new Map(
  [..."abfnrtv\n"].map((letter, at) => [letter, "\x07\b\f\n\r\t\v"[at] ?? ""]),
);

/** Decodes the text's escape sequences. Unknown ones stay as written, and NUL, which no path can hold. */
export const unescapePython = (text: string): string =>
  text.replace(ESCAPE, (whole, x, u, U, octal, letter) => {
    if (letter !== undefined) return LETTERS.get(letter) ?? letter;
    const code = octal ? Number.parseInt(octal, 8) : Number.parseInt(x ?? u ?? U, 16);
    return code === 0 || code > 0x10ffff ? whole : String.fromCodePoint(code);
  });
