import { mkdir, readdir } from "node:fs/promises";
import { join } from "node:path";
import { emptyFolder } from "@ombrelay/foundation/files/make-anew";
import { moveRetrying } from "@ombrelay/foundation/files/private-files";
import { removeRetrying } from "@ombrelay/foundation/files/remove-entries";

/** What the engine installs into its configuration folder itself. */
export const ENGINE_OWN_FILES: readonly string[] = [
  "package.json",
  "package-lock.json",
  "bun.lock",
  "bun.lockb",
  "node_modules",
  ".gitignore",
];

/**
 * Replaces the contents of `folder` with those of `next`, except for the engine's own files. When a
 * move fails, the earlier moves are undone.
 */
export async function putInPlace(next: string, folder: string, move = moveRetrying): Promise<void> {
  const old = `${folder}.old`;
  await emptyFolder(old);
  await mkdir(folder, { recursive: true });
  const before = (await readdir(folder)).filter((name) => !ENGINE_OWN_FILES.includes(name));
  const moves = [
    ...before.map((name) => ({ from: join(folder, name), to: join(old, name) })),
    ...(await readdir(next)).map((name) => ({ from: join(next, name), to: join(folder, name) })),
  ];

  const made: typeof moves = [];
  try {
    for (const step of moves) {
      await move(step.from, step.to);
      made.push(step);
    }
  } catch (error) {
    for (const { from, to } of made.reverse()) {
      await move(to, from).catch((failure) => {
        console.warn(`[engine-config-root] could not move ${to} back to ${from}`, failure);
      });
    }
    throw error;
  }
  // The next swap empties what can't be removed now.
  await removeRetrying(old).catch(() => {});
}
