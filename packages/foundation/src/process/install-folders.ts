// Where installers put the runtimes and commands of a member. An app started from a menu doesn't have
// them on its PATH, and what is installed while a chat runs should work in that chat.
import { spawnSync } from "node:child_process";
import { readdirSync, statSync } from "node:fs";
import { pathRulesOf } from "../files/paths.ts";
import { type Environment, environmentValue } from "./environment-values.ts";

export type Computer = {
  platform: NodeJS.Platform;
  /** The member's home folder. */
  home: string;
  env: Environment;
};

/** The lookups on the computer itself, which tests replace. */
type Lookups = {
  isFolder(path: string): boolean;
  /** The names in a folder; none when it can't be listed. */
  namesIn(folder: string): string[];
  /** The folders that macOS gives every login shell. */
  systemPath(): string[];
};

/** The folders that exist, in the order in which they go on PATH. */
export function installFolders(computer: Computer, lookups: Lookups = thisComputer): string[] {
  const candidates = { darwin: onMac, linux: onLinux, win32: onWindows };
  const { platform } = computer;
  if (!Object.hasOwn(candidates, platform)) return [];
  const folders = candidates[platform as keyof typeof candidates](computer, lookups);
  return folders.filter((folder) => lookups.isFolder(folder));
}

/** PATH with the install folders that it lacks, put first; nothing when it has them all. */
export function pathWithInstallFolders(
  computer: Computer,
  lookups?: Lookups,
): { key: string; value: string } | undefined {
  const { platform, env } = computer;
  // Windows spells it "Path". Using another spelling would give a command two such variables.
  const key = Object.keys(env).find((name) => name.toUpperCase() === "PATH") ?? "PATH";
  const separator = platform === "win32" ? ";" : ":";
  const current = (env[key] ?? "").split(separator).filter(Boolean);
  const missing = new Set(installFolders(computer, lookups)).difference(new Set(current));
  if (missing.size === 0) return undefined;
  return { key, value: [...missing, ...current].join(separator) };
}

function onMac({ home }: Computer, lookups: Lookups): string[] {
  return [
    ...lookups.systemPath(),
    "/opt/homebrew/bin",
    "/opt/homebrew/sbin",
    "/usr/local/bin",
    "/usr/local/sbin",
    ...inUnixHome(home, "Library/pnpm", lookups),
  ];
}

const onLinux = ({ home }: Computer, lookups: Lookups): string[] => [
  "/usr/local/bin",
  "/usr/local/sbin",
  ...inUnixHome(home, ".local/share/pnpm", lookups),
];

function inUnixHome(home: string, pnpm: string, lookups: Lookups): string[] {
  const versions = lookups.namesIn(`${home}/.nvm/versions/node`).sort(newestFirst);
  return [
    ".nvm/current/bin",
    ...versions.map((version) => `.nvm/versions/node/${version}/bin`),
    ".fnm/current/bin",
    ".volta/bin",
    pnpm,
    ".bun/bin",
    ".cargo/bin",
    ".pyenv/shims",
    ".local/bin",
  ].map((folder) => `${home}/${folder}`);
}

function onWindows({ platform, home, env }: Computer, lookups: Lookups): string[] {
  const { join } = pathRulesOf(platform);
  const roaming = environmentValue(env, "APPDATA");
  const local = environmentValue(env, "LOCALAPPDATA");
  const python = local && join(local, "Programs", "Python");
  const pythons = (python ? lookups.namesIn(python) : [])
    .filter((name) => /^Python3\d/.test(name))
    .sort(newestFirst);
  return [
    join(home, ".volta", "bin"),
    join(home, ".bun", "bin"),
    join(home, ".cargo", "bin"),
    roaming && join(roaming, "npm"),
    local && join(local, "pnpm"),
    ...[...pythons.flatMap((name) => [name, join(name, "Scripts")]), "Launcher"].map(
      (name) => python && join(python, name),
    ),
    join(home, ".local", "bin"),
    local && join(local, "Microsoft", "WinGet", "Links"),
  ].filter((folder) => folder !== undefined);
}

/** By their numbers: as text, "v9" would come before "v22". */
const newestFirst = (a: string, b: string) => b.localeCompare(a, "en", { numeric: true });

const thisComputer: Lookups = {
  isFolder(path) {
    try {
      return statSync(path).isDirectory();
    } catch {
      return false;
    }
  },

  namesIn(folder) {
    try {
      return readdirSync(folder);
    } catch {
      return [];
    }
  },

  systemPath() {
    const { status, stdout } = spawnSync("/usr/libexec/path_helper", ["-s"], {
      encoding: "utf8",
      env: { PATH: "" }, // it would append the current PATH
      timeout: 2000,
    });
    const [, quoted, plain = ""] = /^PATH=(?:"([^"]*)"|([^;\n]*))/m.exec(stdout ?? "") ?? [];
    return status === 0 ? (quoted ?? plain).split(":").filter(Boolean) : [];
  },
};
