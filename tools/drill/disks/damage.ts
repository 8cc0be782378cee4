// What can be wrong with one file or folder.
import { chmod, mkdir, readdir, readFile, stat, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { removeRetrying } from "@ombrelay/foundation/files/remove-entries";

export type Damage = {
  /** From the home folder. Ids that are new in each run are left out, so that a seed repeats it. */
  name: string;
  /** Whether what the file or folder held is still there. */
  keepsContent: boolean;
  apply(home: string): Promise<string>;
};

type Kind = { is: string; keepsContent?: boolean; apply(path: string): Promise<unknown> };

const rewrite = (change: (bytes: Buffer) => Buffer) => async (path: string) =>
  writeFile(path, change(await readFile(path)));
const replaceBy = (make: (path: string) => Promise<unknown>) => async (path: string) => {
  await removeRetrying(path);
  await make(path);
};

const OF_BOTH: Kind[] = [
  { is: "is closed", keepsContent: true, apply: (path) => chmod(path, 0) },
  {
    is: "is read-only",
    keepsContent: true,
    apply: async (path) => chmod(path, (await stat(path)).mode & 0o555),
  },
  { is: "is missing", apply: removeRetrying },
  { is: "is a link to nowhere", apply: replaceBy((path) => symlink("/no/such/place", path)) },
];
const OF_FILES: Kind[] = [
  ...OF_BOTH,
  { is: "is empty", apply: rewrite(() => Buffer.alloc(0)) },
  { is: "is cut in half", apply: rewrite((all) => all.subarray(0, all.length / 2)) },
  { is: "is noise", apply: rewrite(({ length }) => Buffer.alloc(length + 1, "\x07Ä{")) },
  { is: "is a folder", apply: replaceBy((path) => mkdir(join(path, "odd"), { recursive: true })) },
];
const OF_FOLDERS: Kind[] = [
  ...OF_BOTH,
  { is: "is a file", apply: replaceBy((path) => writeFile(path, "odd")) },
];

/** The runtime's own files, and folders of which one part is like another. */
const LEFT_OUT =
  /^(\.cache|\.desktop-stand-in)\b|Default Partition|Partitions|Singleton|Local State|(snapshot|-copies)\/./;
/** A file beside the skills' folders is no skill, as a README there, so nothing needs to be said. */
const STRAY = /content\/skills\/[^/]+ is a file$/;
const IDS = /(?<=_|\b)(?=\w*\d)\w{8,}|\d{4}-\d\d-\d\d/g;

/** All that can happen to the home folder, in the same order for each that was used in the same way. */
export async function listDamages(home: string): Promise<Damage[]> {
  const places = new Map<string, { path: string; kinds: Kind[] }>();
  for (const entry of await readdir(home, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name).slice(home.length + 1);
    const name = path.replace(IDS, "ID");
    const kinds = entry.isDirectory() ? OF_FOLDERS : OF_FILES;
    if (!LEFT_OUT.test(path)) places.set(name, { path, kinds });
  }
  const names = [...places.keys()].sort();
  const damages = names.flatMap((name) => {
    const { path, kinds } = places.get(name)!;
    return kinds.map(({ is, keepsContent = false, apply }) => ({
      name: `${name} ${is}`,
      keepsContent,
      async apply(home: string) {
        await apply(join(home, path));
        return join(home, path);
      },
    }));
  });
  return damages.filter(({ name }) => !STRAY.test(name));
}
