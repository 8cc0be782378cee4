/** The paths that a command plainly says it changes. What it computes or redirects to isn't seen. */
const CHANGING_PROGRAMS = new Set(["rm", "rmdir", "mv", "cp", "mkdir", "touch", "chmod", "chown"]);
const WORD_OR_SEPARATOR = /(?:"[^"]*"|'[^']*'|[^\s"';&|])+|[;&|\n]/g;

export function changedPaths(command: string, home = "~"): string[] {
  const paths: string[] = [];
  let program: string | undefined;
  for (const word of command.match(WORD_OR_SEPARATOR) ?? []) {
    if (";&|\n".includes(word)) program = undefined;
    else if (program === undefined) program = word;
    else if (CHANGING_PROGRAMS.has(program) && !/^-|[$`<>]/.test(word)) {
      paths.push(word.replace(/^~(?=\/|$)/, () => home).replace(/["']/g, ""));
    }
  }
  return paths;
}
