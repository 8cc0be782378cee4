// Finds the code that a command gives to an interpreter, and its string literals. They are parsed by
// Python's rules, which are close enough for other languages.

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

const STRING = /[rbf]?(?:"(?:\\.|[^"\\\n])*"|'(?:\\.|[^'\\\n])*'|\/(?:\\.|[^/\\\n])*\/\w*)/.source;

/** Printing, searching and replacing: their strings are text, and name nothing. */
const TEXT_CALL = new RegExp(
  `\\b(?:print\\w*|log|puts|replace\\w*|g?sub|split|match|includes|\\w+s_?with)\\(\\s*${STRING}(?:,\\s*${STRING})?`,
  "gi",
);

/** The strings that may be paths or commands. */
export const stringsIn = (code: string): string[] =>
  readPython(code.replace(TEXT_CALL, "")).strings;

const COMMENT_OR_STRING =
  /(?<!\$)#[^\n]*|\/\/(?<=(?:^|\n)[ \t]*\/\/)[^\n]*|([rbuf]{0,2})(?:('''|""")((?:\\[\s\S]|(?!\2)[^\\])*)(?:\2|\\?$)|(['"`])((?:\\[\s\S]|(?!\4)[^\\\n])*)(?:\4|(?=\n)|\\?$))/gi;

/** A triple-quoted string behind this is no argument, and only describes the code. */
const BEGINS_STATEMENT = /(?:^|[^(,[=\\\s])\s*\n[ \t]*$/;

/**
 * The texts of the code's strings, and its outline: the code without comments, and with the number of
 * each string in its place, as in "open('0')". Code stands behind a quote that nothing closes, such as
 * that of the pattern /'/.
 */
export function readPython(code: string): { strings: string[]; outline: string } {
  const strings: string[] = [];
  const outline = code.replace(
    COMMENT_OR_STRING,
    (whole, prefix = "", _long, longBody, _short, shortBody, at: number) => {
      const body: string | undefined = longBody ?? shortBody;
      const isDocstring =
        longBody !== undefined &&
        BEGINS_STATEMENT.test(`\n${code.slice(Math.max(0, at - 100), at)}`);
      if (body === undefined || isDocstring) return "";
      const number = strings.push(/r/i.test(prefix) ? body : unescapePython(body)) - 1;
      return /.['"`]$/s.test(whole) ? `'${number}'` : whole;
    },
  );
  return { strings, outline };
}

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
