// Finds the code that a shell command passes to an interpreter, as in `python -c "…"`, and its
// string literals. They are parsed by Python's rules, which are close enough for other languages.

/** Interpreters by the options whose next word is code. */
const INTERPRETERS = [
  { option: /^-c$/, program: /^(?:.*[\\/])?(?:python[\d.]*|py)(?:\.exe)?$/is },
  {
    option: /^-(?:[a-z]*e|E|p|r|-eval|-print)$/,
    program: /^(?:.*[\\/])?(?:node|bun|deno|perl|ruby|php|osascript)[\d.]*(?:\.exe)?$/is,
  },
];

export const isInterpreter = (word: string): boolean =>
  INTERPRETERS.some(({ program }) => program.test(word));

/** Whether some interpreter takes the word after this option as code. */
export const isCodeOption = (word: string): boolean =>
  INTERPRETERS.some(({ option }) => option.test(word));

/** The code that interpreters get on their input, as a here-document or a here-string. */
export function codeOnInput(command: string): string[] {
  const lines = command.split("\n");
  const found: string[] = [];
  for (let at = 0; at < lines.length; at += 1) {
    const line = lines[at] ?? "";
    const [, text, name] = /<<<(.*)|<<-?\s*['"\\]?([\w.-]+)/.exec(line) ?? [];
    if ((text ?? name) === undefined || !line.split(/[\s;&|()<]+/).some(isInterpreter)) continue;
    if (text !== undefined) {
      found.push(text);
      continue;
    }
    const start = at + 1;
    do at += 1;
    while (at < lines.length && lines[at]?.trim() !== name);
    found.push(lines.slice(start, at).join("\n"));
  }
  return found;
}

/** Limits how far back the interpreter is looked for, so that a huge command stays fast. */
const MOST_OPTIONS = 50;

/** Whether the word is code: behind an interpreter, with nothing but its options in between. */
export function isCode(words: readonly string[], at: number): boolean {
  const option = words[at - 1] ?? "";
  const interpreter = INTERPRETERS.find((one) => one.option.test(option));
  if (!interpreter) return false;
  const program = words
    .slice(Math.max(0, at - MOST_OPTIONS), at - 1)
    .findLast((word) => !word.startsWith("-"));
  return program !== undefined && interpreter.program.test(program);
}

const COMMENT_OR_STRING =
  /#[^\n]*|([rbuf]{0,2})(?:('''|""")((?:\\[\s\S]|(?!\2)[^\\])*)(?:\2|\\?$)|(['"`])((?:\\[\s\S]|(?!\4)[^\\\n])*)(?:\4|(?=\n)|\\?$))/gi;

/** The texts of the code's strings, and the rest of it with an empty string in place of each. */
export function readPython(code: string): { strings: string[]; rest: string } {
  const strings: string[] = [];
  const rest = code.replace(
    COMMENT_OR_STRING,
    (whole, prefix = "", _long, longBody, _short, shortBody) => {
      const body: string | undefined = longBody ?? shortBody;
      if (body === undefined) return whole; // a comment may hold a path too
      strings.push(/r/i.test(prefix) ? body : unescapePython(body));
      return "''";
    },
  );
  return { strings, rest };
}

const ESCAPE =
  /\\(?:x([\dA-Fa-f]{2})|u([\dA-Fa-f]{4})|U([\dA-Fa-f]{8})|([0-7]{1,3})|([\\'"abfnrtv\n]))/g;

const ESCAPED: Record<string, string> = {
  a: "\x07",
  b: "\b",
  f: "\f",
  n: "\n",
  r: "\r",
  t: "\t",
  v: "\v",
  "\n": "",
};

/** Decodes the text's escape sequences. Unknown ones stay as written. */
export const unescapePython = (text: string): string =>
  text.replace(ESCAPE, (whole, x, u, U, octal, letter) => {
    if (letter !== undefined) return ESCAPED[letter] ?? letter;
    const code = octal ? Number.parseInt(octal, 8) : Number.parseInt(x ?? u ?? U, 16);
    return code > 0x10ffff ? whole : String.fromCodePoint(code);
  });
