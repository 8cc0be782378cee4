// Finds where a string, a template or a call ends in a script's text. Each function returns the
// position after the end, or undefined when there is none.

/** The end of what the sticky `pattern` matches exactly at `at`. */
export function endOfMatch(text: string, pattern: RegExp, at: number): number | undefined {
  pattern.lastIndex = at;
  return pattern.test(text) ? pattern.lastIndex : undefined;
}

/** The end of the quoted text that opens at `at`. Only backticks may span lines. */
export function endOfQuoted(text: string, at: number): number | undefined {
  const quote = text[at];
  for (let next = at + 1; next < text.length; next++) {
    if (text[next] === "\\") next++;
    else if (text[next] === quote) return next + 1;
    else if (text[next] === "\n" && quote !== "`") return undefined;
  }
  return undefined;
}

/** The end of the template that opens at `at`, past its placeholders and the templates in them. */
export function endOfTemplate(text: string, at: number): number | undefined {
  const open = ["`"];
  for (let next = at + 1; next < text.length; ) {
    const char = text[next++];
    if (open.at(-1) === "`") {
      if (char === "\\") next++;
      else if (char === "`") open.pop();
      else if (char === "$" && text[next] === "{") open.push(text[next++] as string);
    } else if (char === "`" || char === "{") open.push(char);
    else if (char === "}") open.pop();
    else if (char === '"' || char === "'") next = endOfQuoted(text, next - 1) ?? next;
    else next = endOfComment(text, next - 1) ?? next;
    if (open.length === 0) return next;
  }
  return undefined;
}

/** The end of a call whose arguments begin at `at`, unless it has a second argument. */
export function endOfSingleArgument(text: string, at: number): number | undefined {
  let depth = 1;
  for (let next: number | undefined = at; next !== undefined && next < text.length; ) {
    const char: string = text.charAt(next++);
    if ("\"'`".includes(char)) next = endOfQuoted(text, next - 1);
    else if ("([{".includes(char)) depth++;
    else if (")]}".includes(char) && --depth === 0) return next;
    else if (char === "," && depth === 1) return undefined;
  }
  return undefined;
}

/** The first character from `at` on that is neither white space nor in a comment; "" at the end. */
export function nextToken(text: string, at: number) {
  let next = at;
  for (let end: number | undefined = at; end !== undefined; end = endOfComment(text, next)) {
    next = endOfMatch(text, /\s*/y, end) ?? end;
  }
  return { at: next, char: text.charAt(next), isOnNewLine: text.slice(at, next).includes("\n") };
}

function endOfComment(text: string, at: number): number | undefined {
  if (text.startsWith("//", at)) return endOfMatch(text, /.*/y, at);
  return text.startsWith("/*", at) ? endOfMatch(text, /.*?(?:\*\/|$)/sy, at + 2) : undefined;
}
