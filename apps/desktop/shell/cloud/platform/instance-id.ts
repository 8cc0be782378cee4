// Names this installation to the cloud, so that it renews and ends only its own console sessions.
import { randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import { unlessMissing } from "@ombrelay/foundation/files/look-up";
import { renameWithRetry, replaceFileWhole } from "@ombrelay/foundation/files/private-files";
import { shareResult } from "../../sign-in/share-result.ts";
import { staysUnreadable } from "../../sign-in/storage/unreadable-file.ts";

const INSTANCE_ID_PATTERN = /^[\w-]{8,64}$/;

/** `get` returns the id, making its file the first time. */
export function createDesktopInstanceId({ filePath }: { filePath: string }) {
  const { get } = shareResult(async (): Promise<string> => {
    const text = await readFile(filePath, "utf8").catch((error: unknown) => {
      // The id can be made anew, and without one the console's sessions are never renewed.
      if (!staysUnreadable(error, process.platform)) return unlessMissing(error);
    });
    const saved = text?.trim() ?? "";
    if (INSTANCE_ID_PATTERN.test(saved)) return saved;
    const id = randomUUID();
    await replaceFileWhole(filePath, `${id}\n`, { move: renameWithRetry });
    return id;
  });
  return { get };
}
