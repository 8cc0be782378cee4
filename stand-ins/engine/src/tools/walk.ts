/** Walks a folder as a person would look through it: what ignore files name stays out. */
import { readdir, readFile } from "node:fs/promises";
import { dirname, join, relative, sep } from "node:path";
import ignore, { type Ignore } from "ignore";
import { repositoryOf } from "./paths.ts";

const IGNORE_FILES = [".gitignore", ".ignore"];
const NEVER_ENTERED = new Set([".git", "node_modules"]);
const FOLDERS_AT_ONCE = 32;

type Rules = { base: string; rules: Ignore }[];
type Folder = { path: string; rules: Rules };

/** The files below a folder, nearest first. Links aren't followed, so no walk leaves the folder. */
export async function* filesBelow(root: string, signal?: AbortSignal): AsyncGenerator<string> {
  let waiting: Folder[] = [{ path: root, rules: await rulesAbove(root) }];
  while (waiting.length > 0) {
    const next: Folder[] = [];
    for (let at = 0; at < waiting.length; at += FOLDERS_AT_ONCE) {
      signal?.throwIfAborted();
      const batch = waiting.slice(at, at + FOLDERS_AT_ONCE);
      for (const found of await Promise.all(batch.map((folder) => look(folder, root)))) {
        yield* found.files;
        next.push(...found.folders);
      }
    }
    waiting = next;
  }
}

async function look(folder: Folder, root: string) {
  const entries = await readdir(folder.path, { withFileTypes: true }).catch((error) => {
    // A folder further down that may not be read is passed over, as other search programs do.
    if (folder.path === root) throw error;
    return [];
  });
  const names = new Set(entries.map((entry) => entry.name));
  const own = await rulesIn(
    folder.path,
    IGNORE_FILES.filter((name) => names.has(name)),
  );
  const rules = [...folder.rules, ...own];
  const files: string[] = [];
  const folders: Folder[] = [];
  for (const entry of entries.sort((a, b) => (a.name < b.name ? -1 : 1))) {
    const path = join(folder.path, entry.name);
    if (entry.isDirectory()) {
      if (!NEVER_ENTERED.has(entry.name) && !isIgnored(path, true, rules)) {
        folders.push({ path, rules });
      }
    } else if (entry.isFile() && !isIgnored(path, false, rules)) {
      files.push(path);
    }
  }
  return { files, folders };
}

async function rulesIn(base: string, names = IGNORE_FILES): Promise<Rules> {
  const texts = names.map((name) => readFile(join(base, name), "utf8").catch(() => ""));
  const text = (await Promise.all(texts)).join("\n").trim();
  return text ? [{ base, rules: ignore().add(text) }] : [];
}

/** The rules that a repository's upper folders lay on this one; none for a folder they leave out. */
async function rulesAbove(root: string): Promise<Rules> {
  const repository = repositoryOf(root);
  const above: Rules = [];
  for (let folder = root; repository && folder !== repository; ) {
    folder = dirname(folder);
    above.unshift(...(await rulesIn(folder)));
  }
  return isIgnored(root, true, above) ? [] : above;
}

/** The deepest rule that says anything decides. */
function isIgnored(path: string, isFolder: boolean, rules: Rules) {
  for (const { base, rules: own } of rules.toReversed()) {
    const way = relative(base, path).split(sep).join("/");
    const said = own.test(isFolder ? `${way}/` : way);
    if (said.ignored) return true;
    if (said.unignored) return false;
  }
  return false;
}
