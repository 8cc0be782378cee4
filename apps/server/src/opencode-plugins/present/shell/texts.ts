// Which words of a command are mere text: printed, searched for, a message or a replacement.
import { isOperand, named } from "./programs.ts";

const PRINTS = named("echo printf write-host write-output");
const SEARCHES = named("grep egrep fgrep rg ag ack findstr select-string sls jq yq");
const NOTES = named("git gh glab hg svn");
const MESSAGE = /^(?:-[a-z]*[mtb]|--(?:message|title|body|notes|search))(?:=|$)/;
const JSON_TEXT = /^\s*[[{].*".*[}\]]\s*$/s;
const TESTS_NAME = /^-i?(?:name|path|wholename|regex)$/;

/** Returns a test for the argument at an index. */
export function textsOf(program: string, args: readonly string[]): (at: number) => boolean {
  const start = program === "git" && args[0] === "grep" ? 1 : 0;
  const searches = start > 0 || SEARCHES.has(program);
  const sought = searches ? args.findIndex((word, at) => at >= start && isOperand(word)) : -1;
  return (at) => {
    const [before = "", word = ""] = [args[at - 1], args[at]];
    if (at === sought || PRINTS.has(program)) return true;
    if (NOTES.has(program)) return MESSAGE.test(before) || MESSAGE.test(word);
    return TESTS_NAME.test(before) || isReplacement(word) || JSON_TEXT.test(word);
  };
}

/** As in "s,../x,./x,g" and "3a text". */
function isReplacement(word: string) {
  if (/^\d+[aci][\s\\]/.test(word)) return true;
  const [, mark = "", rest = ""] = /^[\d,$]*s([^\w\s\\])(.*)$/s.exec(word) ?? [];
  const parts = rest.split(mark);
  return parts.length > 2 && /^\w*$/.test(parts.at(-1) ?? "");
}
