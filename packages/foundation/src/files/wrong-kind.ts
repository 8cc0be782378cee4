// Explains a file that stands where the app needs a folder, and the reverse.
import { statSync } from "node:fs";
import { dirname, isAbsolute } from "node:path";
import { causeChainOf, fieldOf } from "../values/errors.ts";

/** A sentence for the member about the entry; undefined when the failure is another one. */
export function wrongKindMessage(failure: unknown): string | undefined {
  for (const link of causeChainOf(failure)) {
    const of = (name: string) => fieldOf(link, name);
    const isRename = of("syscall") === "rename";
    const path = isRename ? of("dest") : of("path");
    if (typeof path !== "string" || !isAbsolute(path)) continue;
    if (of("code") === "EISDIR")
      return `${path} is a folder, but the app needs a file there. ${MEND}`;
    const isFileInTheWay =
      of("code") === "ENOTDIR" || (of("code") === "EEXIST" && of("syscall") === "mkdir");
    const file = isFileInTheWay && fileOnTheWayTo(path);
    if (file) return `${file} is a file, but the app needs a folder there. ${MEND}`;
  }
  return undefined;
}

const MEND = "Move it to another place, then try again.";

function fileOnTheWayTo(path: string): string | undefined {
  const parent = dirname(path);
  const above = parent === path ? undefined : fileOnTheWayTo(parent);
  return above ?? (isFile(path) ? path : undefined);
}

const isFile = (path: string) => {
  try {
    return statSync(path).isFile();
  } catch {
    return false;
  }
};
