import { statSync } from "node:fs";

/** Identifies a folder by inode and creation time, so that a recreated one counts as another. */
export function identityOf(folder: string): string | undefined {
  try {
    const { ino, birthtimeNs } = statSync(folder, { bigint: true });
    return `${ino} ${birthtimeNs}`;
  } catch {
    return undefined;
  }
}
