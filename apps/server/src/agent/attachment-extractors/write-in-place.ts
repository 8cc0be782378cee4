import { readFile, writeFile } from "node:fs/promises";
import { moveRetrying } from "@ombrelay/foundation/files/private-files";
import { withTemporaryFile } from "@ombrelay/foundation/files/temporary-files";

/** The file's text, or undefined when it cannot be read. */
export const textAt = (path: string): Promise<string | undefined> =>
  readFile(path, "utf8").catch(() => undefined);

/**
 * Writes a file whose name comes from its content, so that no reader meets part of it. Threads and
 * processes may write it at the same moment, without locks. Windows then refuses one rename, and the
 * other writer's file counts when it passes `isWhole`.
 */
export async function writeInPlace(
  path: string,
  content: string | Buffer[],
  isWhole = (found: string) => found === contentAsText(content),
): Promise<void> {
  try {
    await withTemporaryFile(path, async (temporary) => {
      await writeFile(temporary, content, { flag: "wx", flush: true });
      await moveRetrying(temporary, path);
    });
  } catch (error) {
    const found = await textAt(path);
    if (found === undefined || !isWhole(found)) throw error;
  }
}

const contentAsText = (content: string | Buffer[]): string =>
  typeof content === "string" ? content : Buffer.concat(content).toString("utf8");
