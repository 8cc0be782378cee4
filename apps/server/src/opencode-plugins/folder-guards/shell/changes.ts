// Which of its words name what a program deletes, moves or renames, and which what it writes.
import { gitCall, gitGone, gitLooks, gitWritesConfig } from "./git-calls.ts";
import { type Call, isOperand, isOperandOf, isOption, named, optionOf } from "./programs.ts";
import { lastName, withoutExtension } from "./values.ts";

/** Which of its operands a program takes away, as the arguments of "slice". */
const TAKEN = {
  all: [0],
  sources: [0, -1],
  first: [0, 1],
  second: [1, 2],
  last: [-1],
  rest: [1],
  none: [Number.POSITIVE_INFINITY],
};

/** What programs take away, and the word with or without which they do. */
const REMOVALS: [programs: Set<string>, taken: keyof typeof TAKEN, only?: RegExp, not?: RegExp][] =
  [
    [
      named("rm rmdir unlink del erase rd shred srm trash trash-put remove-item ri rimraf del-cli"),
      "all",
    ],
    [named("delete"), "all", undefined, /^from$/i], // else it is SQL in a script's string
    [named("mv move move-item mi"), "sources"],
    [named("moveto"), "none"], // it moves the object that it belongs to
    [named("ren rename-item rni"), "first"],
    [named("rename prename file-rename perl-rename mmv zmv detox"), "all"],
    [
      named("gzip gunzip pigz bzip2 bunzip2 xz unxz lzma unlzma"),
      "all",
      /^[^-]/, // else it packs its input
      /^-(?:[a-z\d]*[cklt][a-z\d]*|-keep|-.*stdout|-list|-test)$/,
    ],
    [named("zstd lz4"), "all", /^--rm$/],
    [named("convmv"), "all", /^--notest$/],
    [named("fdupes jdupes"), "all", /^-[a-z]*d/i],
    [named("rsync"), "last", /^--del/],
    [named("rsync"), "sources", /^--remove-source-files$/],
    [named("robocopy"), "second", /^\/(?:mir|purge)$/i],
    [named("robocopy"), "first", /^\/move?$/i],
    [named("tar bsdtar"), "rest", /^--remove-files$/],
    [named("zip"), "rest", /^-(?:[a-z\d]*m(?!x)[a-z\d]*|-move)$/],
    [named("zip"), "first", /^-(?:[a-z\d]*d[a-z\d]*|-delete)$/],
    [named("7z 7za 7zz rar"), "rest", /^-(?:sdel|d[fr])$/],
    [named("exiftool"), "last", /^-(?:filename|directory)[<=]/i],
    [
      named("gio kioclient kioclient5 rclone svn hg"),
      "rest",
      /^(?:trash|rm|mv|remove|move|moveto|rename|del|delete|purge|sync)$/,
    ],
  ];

const NAMES_TARGET = named("destination t target-directory target newname");
const NAMES_PATH = named("path literalpath lp");

/** What a program is given to work on, and the target where an option names one. */
function operandsOf({ program, args }: Pick<Call, "program" | "args">) {
  const targets: string[] = [];
  const operands: string[] = [];
  for (let at = 0; at < args.length; at += 1) {
    const word = args[at] ?? "";
    const { key, value } = optionOf(word);
    const list = NAMES_TARGET.has(key) ? targets : NAMES_PATH.has(key) ? operands : undefined;
    if (isOption(word) && list) list.push(value || (args[(at += 1)] ?? ""));
    else if (isOperandOf(program, word)) operands.push(word);
  }
  return { targets, operands };
}

/** The words that name what the program takes away; none when that is only known at run time. */
export function takenBy({ program, args }: Call): string[] | undefined {
  if (program === "git") return gitGone(gitCall(args));
  const rules = REMOVALS.filter(
    ([programs, , only, not]) =>
      programs.has(program) &&
      (!only || args.some((word) => only.test(word))) &&
      !(not && args.some((word) => not.test(word))),
  );
  if (rules.length === 0) return undefined;
  const { operands, targets } = operandsOf({ program, args });
  const hasOnlySources = targets.length > 0 || operands.length < 2;
  return rules.flatMap(([, taken]) =>
    operands.slice(...TAKEN[taken === "sources" && hasOnlySources ? "all" : taken]),
  );
}

/** Programs that write nothing they are given. */
const READERS = named(
  `find fd fdfind cat ls dir head tail less more grep egrep fgrep rg ag ack findstr stat file wc diff cmp comm type
  tree bat du df test [ [[ cd chdir pushd popd pwd echo printf for while read which man open code
  xdg-open get-content gc get-childitem gci select-string sls get-item gi get-itemproperty test-path
  set-location sl realpath readlink dirname basename cksum sum md5 md5sum sha1sum sha224sum sha256sum
  sha384sum sha512sum b2sum shasum certutil strings xxd od hexdump identify ffprobe mediainfo pdfinfo
  pdfgrep zipinfo rm rmdir unlink del erase rd trash trash-put remove-item ri ren rename-item rni`,
);

/** Programs that only print what they are given, and the options that tell them to write. */
const PRINTERS: [programs: Set<string>, tellsToWrite: RegExp][] = [
  [
    named("sed awk gawk jq yq perl sort uniq cut tr nl tac column fold"),
    /^-(?:[a-z\d]*[io]|-in-?place|-out)/i,
  ],
  [
    named("exiftool"),
    /^-(?:\S*[<=]|(?:o|w[+!]*)$|(?:tagsfromfile|geo(?:tag|sync)|\w+_original)\b)/i,
  ],
];

const LEAVES_OUT = /^-(?:x|-exclude|-ignore)/;

/** Programs that write only the last file they name. */
const COPIERS = named(
  "cp copy xcopy robocopy install ln scp rsync copy-item ci cpi mv move move-item mi compress-archive ditto",
);

/**
 * Programs that read the first file they name, or those behind "-i", and may write any other; with the
 * options that name one to write.
 */
const CONVERTERS = new Map([
  ["convert", ""],
  ["magick", ""],
  ["montage", ""],
  ["img2pdf", "-o --output"],
  ["ffmpeg", ""],
  ["pandoc", "-o --output"],
  ["pdftoppm", ""],
  ["pdftotext", ""],
  ["sox", ""],
  ["unzip", "-d"],
]);

/** What converters put a source's name or a number for, as in "%[filename:f].jpg" and "%03d.png". */
const FILLED_IN = { name: /%\[[^\]]*\]/g, number: /%\d*d/g };

const formatOf = (word = "") => /\.\w+$/.exec(word)?.[0].toLowerCase();

/** Programs that name what they write after each source, and the options for its format and folder. */
const NAMED_AFTER_SOURCE = new Map([
  ["soffice", ["--convert-to", "--outdir"]],
  ["libreoffice", ["--convert-to", "--outdir"]],
  ["textutil", ["-convert"]],
  ["mogrify", ["-format", "-path"]],
]);

/** Undefined for a program that isn't told the format or folder, and may write its sources themselves. */
function convertedBy({ program, args }: Call): string[] | undefined {
  const wordBehind = (option?: string) => option && args.find((_, at) => args[at - 1] === option);
  const [formatOption, folderOption] = NAMED_AFTER_SOURCE.get(program) ?? [];
  const format = wordBehind(formatOption)?.split(":", 1)[0];
  const folder = wordBehind(folderOption);
  if (!format && !folder) return undefined;
  const written = args.filter(isOperand).map((source) => {
    const name = lastName(source);
    const beside = /office$/.test(program) ? "" : source.slice(0, -name.length);
    const named = format ? `${withoutExtension(name)}.${format}` : name;
    return (folder ? `${folder}/` : beside) + named;
  });
  const output = wordBehind("-output");
  return [...(output ? [output] : []), ...written];
}

/** Programs that pack the files they name into an archive, and the word with which they do. */
const PACKERS: [programs: Set<string>, packs: RegExp][] = [
  [named("zip"), /^/],
  [named("tar bsdtar"), /^(?:-\w*c\w*|c\w*f|--create)$/],
  [named("7z 7za 7zz rar"), /^[au]$/],
];
const ARCHIVE = /\.(?:zip|7z|rar|tar|cb[rz7t]|t?[bgx]z2?|t?zst)$/i;

/** The words up to the archive. */
function packedBy({ program, args }: Call): string[] | undefined {
  const isPacking = PACKERS.some(
    ([programs, packs]) => programs.has(program) && args.some((word) => packs.test(word)),
  );
  const archive = args.findIndex((word) => ARCHIVE.test(word));
  return isPacking && archive >= 0 ? args.slice(0, archive + 1) : undefined;
}

/** The words that name what the program may write: each one of an unknown program's. */
export function writtenBy(call: Call): string[] {
  const { program, args } = call;
  if (program === "git") {
    const git = gitCall(args);
    const settings = gitWritesConfig(git) ? [".git/config"] : [];
    const files = git.subcommand === "config" ? git.args : []; // one may be given with "--file"
    return gitLooks(git) ? [] : [".", ...settings, ...files];
  }
  // ImageMagick also runs its older programs in this way.
  const [tool = ""] = args;
  if (program === "magick" && /^(?:mogrify|identify)$/.test(tool)) {
    return writtenBy({ ...call, program: tool, args: args.slice(1) });
  }
  const onlyPrints = PRINTERS.some(
    ([programs, tellsToWrite]) =>
      programs.has(program) && !args.some((word) => tellsToWrite.test(word)),
  );
  if (READERS.has(program) || onlyPrints) return [];
  const known = convertedBy(call) ?? packedBy(call);
  if (known) return known;
  const targetOptions = CONVERTERS.get(program);
  if (targetOptions !== undefined) {
    // A loop's variable may name it.
    const isSource = (word: string, before = "") =>
      isOperand(word) && /[\\/.$]|^%/.test(word) && !named(targetOptions).has(before);
    // What is drawn and not read names no file, as in "convert xc:white a.png".
    const target = targetOptions ? -1 : args.findLastIndex(isOperand);
    const source = args.includes("-i")
      ? -1
      : args.findIndex((word, at) => at !== target && isSource(word, args[at - 1]));
    const others = args.filter((_, at) => at !== source && args[at - 1] !== "-i");
    const format = formatOf(args[source]);
    return others.map((word) => {
      const target = word.replace(FILLED_IN.name, "*");
      // Photos may be written back over numbered ones. Files of another format are mostly the pages or
      // frames that the agent made before, of which copies could take gigabytes.
      return format && formatOf(word) === format ? target.replace(FILLED_IN.number, "*") : target;
    });
  }
  if (!COPIERS.has(program)) {
    return args.filter(
      (word, at) => ![word, args[at - 1] ?? ""].some((one) => LEAVES_OUT.test(one)),
    );
  }
  const { operands, targets } = operandsOf({ program, args });
  // Behind it, robocopy takes the names of single files.
  const [target = operands.at(program === "robocopy" ? 1 : -1)] = targets;
  if (target === undefined) return [];
  // A folder as the target gets the files under their own names.
  return [target, ...operands.map((word) => `${target}/${lastName(word)}`)];
}
