// The facts from which the page decides whether to show what is new.
import { existsSync, readFileSync } from "node:fs";
import type { LastRunFacts } from "@ombrelay/types/desktop/app";
import { replaceFileNow } from "../runtime/replace-file-now.ts";

type Needs = {
  files: { lastRunVersionFile: string; webViewLocalStorage: string };
  currentVersion: string;
};

/** Must be made before the first window, whose page creates the storage folder. */
export function createLastRun({ files, currentVersion }: Needs) {
  const file = files.lastRunVersionFile;
  const profileExisted = existsSync(files.webViewLocalStorage);
  let previousVersion = readVersion(file);
  return {
    facts: (): LastRunFacts => ({ previousVersion, profileExisted }),
    /** Nothing is stored until the page calls this, so a run that ends early offers its news again. */
    acknowledge() {
      if (previousVersion === currentVersion) return;
      previousVersion = currentVersion;
      try {
        replaceFileNow(file, `${currentVersion}\n`);
      } catch (error) {
        console.warn("[last-run-version] could not store", error);
      }
    },
  };
}

function readVersion(file: string): string | null {
  try {
    return readFileSync(file, "utf8").trim() || null;
  } catch (error) {
    const isMissing = (error as NodeJS.ErrnoException).code === "ENOENT";
    if (!isMissing) console.warn("[last-run-version] could not read", error);
    return null;
  }
}
