// What a git command deletes in its folder, and whether it writes the repository's configuration.
import { isOption } from "./programs.ts";

const TAKES_VALUE = ["-C", "-c", "--git-dir", "--work-tree", "--namespace"];

type GitCall = { subcommand: string; args: string[] };

export function gitCall(words: readonly string[]): GitCall {
  let at = 0;
  while (isOption(words[at] ?? "")) at += TAKES_VALUE.includes(words[at] ?? "") ? 2 : 1;
  return { subcommand: (words[at] ?? "").toLowerCase(), args: words.slice(at + 1) };
}

/** The words that name what the call deletes, moves or resets. */
export function gitGone({ subcommand, args }: GitCall): string[] | undefined {
  const positional = args.filter((word) => !isOption(word));
  const has = (option: RegExp) => args.some((word) => option.test(word));
  const orAll = (words: string[]) => (words.length > 0 ? words : ["."]);
  switch (subcommand) {
    case "rm":
      return positional;
    case "mv":
      return positional.slice(0, -1);
    case "clean":
      return has(/^-(?:[a-z]*n|-dry-run)/) ? undefined : orAll(positional);
    case "checkout":
    case "switch": {
      if (has(/^-(?:f|-force|-discard-changes)$/)) return ["."];
      const from = args.indexOf("--");
      if (from >= 0) return orAll(args.slice(from + 1).filter((word) => !isOption(word)));
      // Only the first operand can be a branch, and a branch rarely looks like a file.
      const isBranch = has(/^-(?:[bBct]|-track|-orphan|-detach)/);
      const isFile = (word: string, at: number) => at > 0 || /^\.|\.[a-z]\w{0,4}$/i.test(word);
      const files = isBranch ? [] : positional.filter(isFile);
      return files.length > 0 ? files : undefined;
    }
    case "restore":
      return has(/^-(?:S|-staged)$/) && !has(/^-(?:W|-worktree)$/) ? undefined : orAll(positional);
    case "reset":
      return has(/^--hard$/) ? ["."] : undefined;
    case "stash":
      return /^(?:list|show)$/i.test(positional[0] ?? "") ? undefined : ["."];
    default:
      return undefined;
  }
}

/** What writes ".git/config": subcommands with an option, or with so many operands and such a first one. */
const WRITES_CONFIG: { calls: RegExp; option?: RegExp; operands?: number; first?: RegExp }[] = [
  { calls: /^remote$/, first: /^(?:add|set-url|remove|rm|rename|set-branches)$/i },
  { calls: /^submodule$/, first: /^(?:add|init|set-url|set-branch|sync|update)$/i },
  { calls: /^sparse-checkout$/, first: /^(?!list$)/i, operands: 1 },
  { calls: /^branch$/, operands: 2 },
  {
    calls: /^branch$/,
    option: /^(?:--(?:move|copy|delete|(?:un)?set-upstream|track|edit-desc)|-[a-z]*[mcudt])/i,
  },
  { calls: /^(?:push|pull|fetch)$/, option: /^(?:--set-upstream|-[A-Za-z]*u)/ },
  { calls: /^(?:checkout|switch)$/, option: /^(?:--track|--set-upstream-to|-[A-Za-z]*t)/ },
  { calls: /^(?:checkout|switch)$/, option: /^-[A-Za-z]*[bc]/i, operands: 2 },
  // Unless it only reads, or names another file. A name without a value is read.
  { calls: /^config$/, operands: 2, first: /^(?!get$)/i },
  { calls: /^config$/, option: /^(?:-e|--(?:edit|unset|rem|ren))/i },
];

const READS_CONFIG =
  /^--?(?:global|system|file|f|get|get-all|get-regexp|list|l|show-origin|name-only)$/i;

/** Whether the call writes ".git/config". */
export function gitWritesConfig({ subcommand, args }: GitCall): boolean {
  const operands = args.filter((word) => !isOption(word));
  if (subcommand === "config" && args.some((word) => READS_CONFIG.test(word))) return false;
  return WRITES_CONFIG.some(
    ({ calls, option, operands: least = 0, first }) =>
      calls.test(subcommand) &&
      operands.length >= least &&
      (!first || first.test(operands[0] ?? "")) &&
      (!option || args.some((word) => option.test(word))),
  );
}

const LOOKING =
  /^(?:status|log|diff|show|ls-files|rev-parse|blame|grep|describe|shortlog|cat-file|ls-tree|rev-list|help|version)$/;

/** Whether the call is read-only. */
export function gitLooks(call: GitCall): boolean {
  const { subcommand, args } = call;
  if (LOOKING.test(subcommand)) return true;
  if (gitWritesConfig(call)) return false;
  const [first = ""] = args.filter((word) => !isOption(word));
  if (subcommand === "remote") return /^(?:|show|get-url)$/i.test(first);
  const lists = first === "" || args.some((word) => /^(?:-l|--list)$/.test(word));
  return /^(?:branch|tag)$/.test(subcommand) && lists;
}
