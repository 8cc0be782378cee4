// A build is made beside its folder and then takes that folder's place. So a failed build leaves the
// last good one, and two builds at once never mix their files.
import { existsSync, mkdirSync, mkdtempSync, readdirSync, renameSync, rmSync } from "node:fs";
import { basename, dirname, join } from "node:path";

/** Every build has this file. A folder without it holds somebody's other files. */
const MARK = "ombrelay-server.mjs";
const MOST_SWAPS = 10;

export async function replaceBuild(out: string, fill: (folder: string) => Promise<void>) {
  if (existsSync(out) && readdirSync(out).length > 0 && !existsSync(join(out, MARK))) {
    throw new Error(`${out} holds something other than a build. Name an empty or a new folder.`);
  }
  mkdirSync(dirname(out), { recursive: true });
  const scratch = mkdtempSync(join(dirname(out), `.${basename(out)}.building-`));
  try {
    const fresh = join(scratch, "fresh");
    mkdirSync(fresh);
    await fill(fresh);
    for (let swap = 1; ; swap++) {
      try {
        if (existsSync(out)) renameSync(out, join(scratch, `replaced-${swap}`));
        return renameSync(fresh, out);
      } catch (error) {
        // Another build may have come between the two steps.
        if (swap === MOST_SWAPS) throw error;
      }
    }
  } finally {
    rmSync(scratch, { recursive: true, force: true });
  }
}
