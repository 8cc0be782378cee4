// What each program deletes, moves and writes, judged by its arguments. An operand that is only
// known at run time sets `placeholder`, and the caller then counts everything that the command
// could reach.
import { basename, join } from "node:path";
import { gitCall, gitGone, gitLooks, gitWritesConfig } from "./git-calls.ts";
import { operandsOf, valuesOf } from "./programs.ts";
import { operandPath, type Reading } from "./values.ts";

/**
 * One such object is passed along and added to by the functions below. `placeholder` is only ever
 * set to true here, so one unknown operand marks the whole command.
 */
export type Found = {
  gone: string[];
  written: string[];
  placeholder: boolean;
};

/**
 * A new object for each call, because the arrays are changed in place.
 */
export const nothingFound = (): Found => ({ gone: [], written: [], placeholder: false });

const named = (text: string) => new Set(text.split(/\s+/));

const DELETERS = named("rm rmdir unlink del erase rd shred trash trash-put remove-item ri");
const MOVERS = named("mv move move-item mi");
const RENAMERS = named("ren rename rename-item rni");
export const SHELLS = named("sh bash zsh dash ksh fish powershell pwsh cmd");
const COPIERS = named("cp copy xcopy robocopy install ln scp rsync copy-item ci cpi");
const READERS = named(
  `cat ls dir head tail less more grep egrep fgrep rg ag stat file wc diff cmp type tree bat du test
  [ cd chdir pushd pwd echo get-content gc get-childitem gci select-string sls get-item gi
  get-itemproperty test-path set-location sl realpath readlink sha256sum md5sum shasum open code
  xdg-open`,
);

/** Compressors, which replace the file they are given unless told to keep it. */
export const PACKERS = named("gzip gunzip bzip2 bunzip2 xz unxz lzma unlzma");

/**
 * Names are in lower case and without dashes, as `operandsOf` stores them.
 */
const DESTINATION = ["destination", "t", "target-directory", "target", "newname"];
const FILE = ["f", "file"];
const PATH_VALUES = ["path", "literalpath", "lp"];

/** Records what the program deletes or moves. */
export function readRemovals(
  program: string,
  rest: string[],
  reading: Reading,
  found: Found,
): void {
  const resolve = (operands: readonly string[]) => resolveAll(operands, reading, found);
  // An empty list isn't ignored: "rm" without operands, as behind "xargs", sets `placeholder`.
  const take = (paths: readonly string[]) => recordGone(paths, found);

  if (DELETERS.has(program)) {
    const operands = operandsOf(rest, ["path", "literalpath"]);
    take(resolve([...valuesOf(operands, PATH_VALUES), ...operands.positional]));
  } else if (MOVERS.has(program) || RENAMERS.has(program)) {
    const operands = operandsOf(rest, [...DESTINATION, ...PATH_VALUES]);
    const sources = [...valuesOf(operands, PATH_VALUES), ...operands.positional];
    // With a named destination, or a single operand, nothing has to be left out: "mv -t dir a b"
    // takes "a" and "b". In "mv a b dir" the last operand is the destination and stays.
    const isAllSources = valuesOf(operands, DESTINATION).length > 0 || sources.length < 2;
    // Outside Windows, "rename" takes a pattern and then any number of files.
    if (program === "rename" && !reading.windows) take(resolve(sources));
    else if (RENAMERS.has(program)) take(resolve(sources.slice(0, 1)));
    else take(resolve(isAllSources ? sources : sources.slice(0, -1)));
  } else if (PACKERS.has(program)) {
    const { positional, flags } = operandsOf(rest);
    const keeps = [...flags].some((flag) =>
      /^(?:[a-z\d]*[cklt][a-z\d]*|keep|.*stdout|list|test)$/.test(flag),
    );
    // Added directly and not through `take`, since a compressor without operands works on its
    // input and removes no file.
    if (!keeps) found.gone.push(...pathsIn(positional, reading));
  } else if (program === "git") {
    const call = gitCall(rest, reading);
    // An empty result is normal here, as for "git status". `take` would turn it into a
    // `placeholder`.
    found.gone.push(...gitGone(call, reading));
    if (gitWritesConfig(call)) found.written.push(`${call.folder}/.git/config`);
  } else if (program === "rsync") {
    // Without the list of options that take a value, the "x" in "--exclude x" would count as a
    // source.
    const { positional, flags } = operandsOf(rest, RSYNC_VALUES);
    const paths = resolve(positional);
    // The "delete" options, such as "--delete-after", remove files at the destination, which is
    // the last path. "--remove-source-files" concerns all the paths before it.
    if ([...flags].some((flag) => /^(?:delete|del$)/.test(flag))) take(paths.slice(-1));
    if (flags.has("remove-source-files")) take(paths.slice(0, -1));
  } else if (program === "robocopy") {
    const { positional, flags } = operandsOf(rest, [], ROBOCOPY_SWITCH);
    const paths = resolve(positional);
    // The operands are the source, the destination and then file names. Mirroring and purging
    // delete in the second, moving deletes the first.
    if (flags.has("/mir") || flags.has("/purge")) take(paths.slice(1, 2));
    if (flags.has("/mov") || flags.has("/move")) take(paths.slice(0, 1));
  } else if (program === "tar") {
    const { positional, flags } = operandsOf(rest, ["f", "file"]);
    // In "-cf a.tar x" the cluster is a flag, so the archive is the first operand and is skipped.
    // With a separate "-f a.tar" it is already taken as the option's value.
    const namesArchive = [...flags].some((flag) => /^[a-z]*f[a-z]*$/.test(flag));
    if (flags.has("remove-files")) take(resolve(positional.slice(namesArchive ? 1 : 0)));
  } else if (program === "zip") {
    const { positional, flags } = operandsOf(rest, ["b", "x", "i", "n", "t", "tt", "p"]);
    const has = (cluster: RegExp) => [...flags].some((flag) => cluster.test(flag));
    if (has(/^[a-z\d]*m(?!x)[a-z\d]*$/)) take(resolve(positional.slice(1)));
    // "-d" removes entries from inside the archive, so the archive itself is recorded and not the
    // names after it.
    if (has(/^[a-z\d]*d[a-z\d]*$/)) take(resolve(positional.slice(0, 1)));
  }
}

const RSYNC_VALUES = [
  "e",
  "rsh",
  "exclude",
  "include",
  "filter",
  "files-from",
  "exclude-from",
  "include-from",
];

/**
 * Longer switches such as "/mir" and "/r:3" match too, while "/data/x" stays an operand because of
 * its second slash.
 */
const ROBOCOPY_SWITCH = /^\/[A-Za-z][A-Za-z\d+-]*(?::\S*)?$/;

/**
 * Records what the program may write: nothing for a known reader, every operand for an unknown
 * program.
 */
export function readWrites(program: string, rest: string[], reading: Reading, found: Found): void {
  if (program === "git") {
    const call = gitCall(rest, reading);
    if (gitLooks(call)) return;
    const file = call.subcommand === "config" && valuesOf(operandsOf(call.args, FILE), FILE);
    // Git may write anywhere in its folder, so the folder itself is recorded. For "git -C sub
    // config -f x.cfg", the file is resolved from "sub".
    found.written.push(call.folder, ...pathsIn(file || [], { ...reading, folder: call.folder }));
    return;
  }
  if (READERS.has(program) || DELETERS.has(program) || RENAMERS.has(program)) return;
  const operands = operandsOf(rest, [...DESTINATION, ...PATH_VALUES]);
  const targets = valuesOf(operands, DESTINATION);
  const sources = valuesOf(operands, PATH_VALUES);
  const last = operands.positional.slice(-1);
  const written = () => {
    if (MOVERS.has(program)) {
      return targets.length > 0 ? targets.slice(0, 1) : sources.length > 0 ? [] : last;
    }
    if (COPIERS.has(program)) return targets.length > 0 ? targets : last;
    // As in "dd of=x".
    const values = operands.positional.flatMap((word) => /^\w+=(.+)$/s.exec(word)?.[1] ?? []);
    return [...targets, ...sources, ...operands.positional, ...values];
  };
  // Unlike the removals, an operand that can't be resolved is dropped here without setting
  // `placeholder`.
  const paths = pathsIn(written(), reading);
  found.written.push(...paths);
  if (!MOVERS.has(program) && !COPIERS.has(program)) return;
  // A folder as the destination gets the files under their own names.
  const names = [...sources, ...operands.positional].map((word) => basename(word));
  // It isn't known whether the destination is a folder, so both cases are recorded: "cp a/x d"
  // gives "d" and "d/x". The destination's own name is among the names as well, which adds "d/d".
  found.written.push(...paths.flatMap((path) => names.map((name) => join(path, name))));
}

/** The paths of the operands that name one. */
export const pathsIn = (operands: readonly string[], reading: Reading) =>
  operands.flatMap((word) => operandPath(word, reading) ?? []);

/** Like `pathsIn`, but sets `placeholder` for an operand that names no path. */
function resolveAll(operands: readonly string[], reading: Reading, found: Found) {
  const paths = pathsIn(operands, reading);
  // `pathsIn` leaves out what it can't resolve, so a shorter result means that at least one
  // operand is unknown.
  if (paths.length < operands.length) found.placeholder = true;
  return paths;
}

export function recordGone(paths: readonly string[], found: Found) {
  if (paths.length === 0) found.placeholder = true;
  found.gone.push(...paths);
}
