// What a git command deletes in its folder, and whether it writes the repository's configuration.
import { isOption, operandsOf } from "./programs.ts";
import { operandPath, type Reading } from "./values.ts";

const NAMES_FOLDER = ["-C", "--git-dir", "--work-tree"];
/**
 * These may take their value from the next word. In "git -c a=b status" both words are skipped, or
 * "a=b" would pass for the subcommand.
 */
const TAKES_VALUE = [...NAMES_FOLDER, "-c", "--namespace"];

type GitCall = { folder: string; subcommand: string; args: string[] };

export function gitCall(words: readonly string[], reading: Reading): GitCall {
  let { folder } = reading;
  // A second "-C" is resolved from the folder that the first one led to, so "-C a -C b" ends in
  // "a/b". A trailing ".git" is cut off, so "--git-dir=/r/.git" means the folder "/r/". A path
  // that can't be resolved leaves the folder as it was.
  const enter = (path: string) => {
    const repository = path.replace(/(?<=[\\/])\.git[\\/]?$/, "");
    folder = operandPath(repository, { ...reading, folder }) ?? folder;
  };
  let at = 0;
  for (let word = words[at] ?? ""; isOption(word); word = words[at] ?? "") {
    // Only the first "=" separates, so a value may contain more of them. Without any "=", `value`
    // is undefined and the next word is used.
    const [option = "", value] = word.split(/=(.*)/s);
    if (NAMES_FOLDER.includes(option)) enter(value ?? words[at + 1] ?? ".");
    at += value === undefined && TAKES_VALUE.includes(option) ? 2 : 1;
  }
  return { folder, subcommand: (words[at] ?? "").toLowerCase(), args: words.slice(at + 1) };
}

/** The paths that the call deletes, moves or resets. */
export function gitGone({ folder, subcommand, args }: GitCall, reading: Reading): string[] {
  const { positional, flags } = operandsOf(args);
  const has = (...names: string[]) => names.some((name) => flags.has(name));
  const paths = (words: readonly string[]) =>
    words.flatMap((word) => operandPath(word, { ...reading, folder }) ?? []);
  // Without a path that can be resolved, the whole folder counts, as for "git clean -fd".
  const pathsOrAll = (words: readonly string[]) => {
    const named = paths(words);
    return named.length > 0 ? named : [folder];
  };
  switch (subcommand) {
    case "rm":
      return paths(positional);
    case "mv":
      // The last operand is the destination, which isn't taken away.
      return paths(positional.slice(0, -1));
    case "clean":
      return has("n", "dry-run") ? [] : pathsOrAll(positional);
    case "checkout": {
      const from = args.indexOf("--");
      // Without the "--", only a word with a dot in front is no branch for certain.
      if (from < 0) return paths(positional.filter((word) => word.startsWith(".")));
      // The raw words are used because `operandsOf` drops the "--". "checkout main -- a.txt"
      // yields "a.txt" and leaves out "main".
      return pathsOrAll(args.slice(from + 1).filter((word) => !isOption(word)));
    }
    case "restore":
      // "--staged" alone changes the index and leaves the files as they are. With "--worktree" as
      // well, the files are overwritten.
      return has("staged", "s") && !has("worktree", "w") ? [] : pathsOrAll(positional);
    case "reset":
      return has("hard") ? [folder] : [];
    case "stash":
      return /^(?:list|show)$/i.test(positional[0] ?? "") ? [] : [folder];
    default:
      return [];
  }
}

const BRANCH_CONFIG_OPTIONS = [
  "move",
  "copy",
  "delete",
  "set-upstream-to",
  "unset-upstream",
  "set-upstream",
  "track",
  "edit-description",
];

const READS_CONFIG = /^--?(?:global|system|get|get-all|get-regexp|list|l|show-origin|name-only)$/i;
const OTHER_CONFIG = /^--?(?:file|f)$/i;
const OWN_CONFIG = /(?:^|[\\/])\.git[\\/]config$/i;

/** Whether the call writes ".git/config". */
export function gitWritesConfig({ subcommand, args }: GitCall): boolean {
  const operands = args.filter((word) => !isOption(word));
  const first = operands[0]?.toLowerCase() ?? "";
  const long = args.flatMap((word) => /^--([^=]+)/.exec(word)?.[1]?.toLowerCase() ?? []);
  // Clusters are joined and keep their case: "-f -u" gives "fu".
  const short = args.flatMap((word) => /^-([A-Za-z]+)$/.exec(word)?.[1] ?? []).join("");
  const has = (...names: string[]) => names.some((name) => long.includes(name));
  switch (subcommand) {
    case "config": {
      const some = (test: RegExp) => args.some((word) => test.test(word));
      // "--file" usually points elsewhere, but "--file .git/config" still counts as the
      // repository's own.
      const isOther = some(OTHER_CONFIG) && !some(OWN_CONFIG);
      return operands.length > 0 && !isOther && !some(READS_CONFIG);
    }
    case "remote":
      return /^(?:add|set-url|remove|rm|rename|set-branches)$/.test(first);
    case "branch":
      // A second operand is a starting point, as in "branch new origin/main", and git may then
      // record an upstream for the new branch.
      return has(...BRANCH_CONFIG_OPTIONS) || /[mMcCuUdDt]/.test(short) || operands.length > 1;
    case "push":
    case "pull":
    case "fetch":
      return has("set-upstream") || short.includes("u");
    case "checkout":
    case "switch":
      return (
        has("track", "set-upstream-to") ||
        short.includes("t") ||
        (/[bBcC]/.test(short) && operands.length > 1)
      );
    case "submodule":
      return /^(?:add|init|set-url|set-branch|sync|update)$/.test(first);
    case "sparse-checkout":
      return first !== "" && first !== "list";
    default:
      return false;
  }
}

const LOOKING =
  /^(?:status|log|diff|show|ls-files|rev-parse|blame|grep|describe|shortlog|cat-file|ls-tree|rev-list|help|version)$/;

/** Whether the call is read-only. */
export function gitLooks(call: GitCall): boolean {
  const { subcommand, args } = call;
  if (LOOKING.test(subcommand)) return true;
  // This must come before the test for lists: "branch --unset-upstream" has no operands and would
  // pass for a list below.
  if (gitWritesConfig(call)) return false;
  const operands = args.filter((word) => !isOption(word));
  if (subcommand === "remote") return /^(?:|show|get-url)$/i.test(operands[0] ?? "");
  const lists = args.includes("-l") || args.includes("--list") || operands.length === 0;
  return (subcommand === "branch" || subcommand === "tag") && lists;
}
