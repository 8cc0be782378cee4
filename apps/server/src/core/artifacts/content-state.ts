import { lstat, readdir, realpath } from "node:fs/promises";
import { join } from "node:path";
import { digestOf } from "@ombrelay/foundation/values/secrets";

/** More than a publish takes. A folder that holds more is refused by it. */
const MOST_ENTRIES = 20_000;

/**
 * Differs after any change of the file, or of a file in the folder. The times of change are compared,
 * which no program can set, so nothing is read.
 */
export async function contentState(path: string): Promise<string> {
  const lines: string[] = [];
  const visit = async (entry: string): Promise<void> => {
    const found = await lstat(entry, { bigint: true }).catch(() => undefined);
    if (!found || lines.length > MOST_ENTRIES) return;
    const { ino, size, mtimeNs, ctimeNs } = found;
    lines.push([entry, ino, size, mtimeNs, ctimeNs].join(" "));
    if (!found.isDirectory()) return;
    for (const name of (await readdir(entry).catch(() => [])).sort()) {
      // Neither is published.
      if (!name.startsWith(".") && name !== "node_modules") await visit(join(entry, name));
    }
  };
  await visit(await realpath(path).catch(() => path));
  return digestOf(lines.join("\n"));
}
