/** Takes snapshots of a folder's files, in a Git object store of the engine's own. */
import { once } from "node:events";
import { mkdir, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { projectIdOf } from "../store/projects.ts";
import { endGroup, startGroup } from "../tools/process-group.ts";

/** A folder that takes longer is too large to keep copies of. */
const LIMIT_MS = 5_000;
/** Both steps in one call, since starting a program is what takes time here. */
const LOOK = "alias.look=!git add --all . && git write-tree";
/** Files are kept byte for byte, whatever a project's own attributes ask for. */
const ATTRIBUTES = "* -text -ident -filter -working-tree-encoding\n";

export type Snapshots = ReturnType<typeof createSnapshots>;
type Needs = { folder: string; environment: NodeJS.ProcessEnv };

export function createSnapshots({ folder, environment }: Needs) {
  const env = {
    PATH: environment.PATH,
    SystemRoot: environment.SystemRoot,
    // Ignore the member's own Git settings.
    GIT_CONFIG_NOSYSTEM: "1",
    GIT_CONFIG_GLOBAL: process.platform === "win32" ? "NUL" : "/dev/null",
    GIT_LITERAL_PATHSPECS: "1",
  };
  const stores = new Map<string, Promise<string>>();
  const notKept = new Set<string>();
  const latest = new Map<string, Promise<unknown>>();
  const waiting = new Map<string, Promise<string | undefined>>();

  const placeOf = (directory: string) => join(folder, projectIdOf(directory));

  async function makeStore(directory: string) {
    const store = placeOf(directory);
    await mkdir(store, { recursive: true });
    await runGit(["init", "--quiet", "--bare", store], { cwd: store, env });
    await writeFile(join(store, "info", "attributes"), ATTRIBUTES);
    await rm(join(store, "index.lock"), { force: true }); // of an engine that was killed
    return store;
  }

  async function git(directory: string, args: string[], input?: string) {
    const made = stores.get(directory) ?? makeStore(directory);
    stores.set(directory, made);
    const where = ["--git-dir", await made, "--work-tree", directory];
    return runGit([...where, ...args], { cwd: directory, env, input });
  }

  async function look(directory: string) {
    if (notKept.has(directory)) return undefined;
    try {
      return (await git(directory, ["-c", LOOK, "look"])).trim();
    } catch (error) {
      notKept.add(directory);
      console.error(`No copies of the files in ${directory} are kept, so no undo:`, error);
      await rm(placeOf(directory), { recursive: true, force: true });
      return undefined;
    }
  }

  /** One after another in a folder: the store has a single index. */
  function inTurn<Result>(directory: string, work: () => Promise<Result>) {
    const result = (latest.get(directory) ?? Promise.resolve()).then(work, work);
    latest.set(directory, result);
    return result;
  }

  return {
    /** Takes a snapshot. Callers that arrive while one is being taken share the next. */
    take(directory: string) {
      const next = waiting.get(directory);
      if (next) return next;
      const taken = inTurn(directory, () => {
        waiting.delete(directory);
        return look(directory);
      });
      waiting.set(directory, taken);
      return taken;
    },
    async changedFiles(directory: string, from: string, to: string) {
      if (from === to) return [];
      const names = await git(directory, ["diff", "--name-only", "--no-renames", "-z", from, to]);
      return names.split("\0").filter(Boolean);
    },
    /** Restores the files to a snapshot. A file that wasn't in it is removed. */
    restore: (directory: string, files: string[], snapshot: string) =>
      inTurn(directory, async () => {
        if (files.length === 0) return;
        const list = ["--pathspec-from-file=-", "--pathspec-file-nul"];
        const places = ["--source", snapshot, "--staged", "--worktree"];
        await git(directory, ["restore", ...places, ...list], files.join("\0"));
      }),
  };
}

type Call = { cwd: string; env: NodeJS.ProcessEnv; input?: string };

async function runGit(args: string[], { cwd, env, input }: Call) {
  const child = startGroup(["git", ...args], { input: "pipe", cwd, env });
  const limit = setTimeout(() => endGroup(child, 0), LIMIT_MS);
  try {
    child.stdin.on("error", () => {}).end(input); // its exit tells what went wrong
    const texts = [child.stdout, child.stderr].map((stream) => stream.toArray());
    const [[code], output, errors] = await Promise.all([once(child, "close"), ...texts]);
    if (code === 0) return Buffer.concat(output ?? []).toString();
    throw new Error(
      `git ended with ${code}: ${Buffer.concat(errors ?? [])
        .toString()
        .trim()}`,
    );
  } finally {
    clearTimeout(limit);
    await endGroup(child, 0);
  }
}
