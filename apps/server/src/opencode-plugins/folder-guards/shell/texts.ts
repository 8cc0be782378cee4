// Which words of a command are mere text: printed, searched for, a message or a replacement. What is
// printed may become part of the command again.
import { isOperand, isOption, named } from "./programs.ts";
import { lastName, TEMPORARY_FILE } from "./values.ts";

const PRINTS = named("echo printf write-host write-output");
const SEARCHES = named("grep egrep fgrep rg ag ack findstr select-string sls jq yq");
/** The options whose value is a message, or is sought in messages. */
const MESSAGES = [
  { programs: named("git hg svn"), option: /^(?:-[a-z]*m$|-[SG]|--(?:message|grep)(?:=|$))/ },
  {
    programs: named("gh glab"),
    option: /^(?:-[mtb]|--(?:message|title|body|notes|search))(?:=|$)/,
  },
];
const JSON_TEXT = /^\s*[[{].*".*[}\]]\s*$/s;
const TESTS_NAME = /^-i?(?:name|path|wholename|regex)$/;

/** Returns a test for the argument at an index. */
export function textsOf(program: string, args: readonly string[]): (at: number) => boolean {
  const start = program === "git" && args[0] === "grep" ? 1 : 0;
  const searches = start > 0 || SEARCHES.has(program);
  const sought = searches ? args.findIndex((word, at) => at >= start && isOperand(word)) : -1;
  const message = MESSAGES.find(({ programs }) => programs.has(program));
  return (at) => {
    const [before = "", word = ""] = [args[at - 1], args[at]];
    if (at === sought || PRINTS.has(program)) return true;
    if (message) return message.option.test(before) || message.option.test(word);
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

/** What programs print, from their operands and their input. */
const PRINTED = new Map<string, (operands: string[], input: string[]) => string[]>([
  ["echo", (operands) => [operands.join(" ")]],
  ["printf", ([format = "", ...values]) => [format.replace(/%[sq]/g, () => values.join(" "))]],
  ["cat", (operands, input) => (operands.length > 0 ? [] : input)],
  ["tee", (_, input) => input],
  ...["set-content", "add-content", "out-file"].map(
    (name) => [name, ([, ...texts]: string[], input: string[]) => [...texts, ...input]] as const,
  ),
  ["pwd", () => ["$PWD"]],
  ["mktemp", () => [TEMPORARY_FILE]],
  ["dirname", ([path = ""]) => [`${path}/..`]],
  [
    "basename",
    ([path = "", ending]) => {
      const change = ending ? `##*/%${ending}` : "##*/";
      return [lastName(path).replace(/^\$(\w+)$/, (_, name) => `\${${name}${change}}`)];
    },
  ],
  ["realpath", ([path = ""]) => [path]],
]);

/** The texts that the program prints, as words; none where that isn't known. */
export function printedBy(program: string, args: readonly string[], input: string[]): string[] {
  const operands = () => args.filter((word) => !isOption(word));
  return PRINTED.get(program)?.(operands(), input) ?? [];
}
