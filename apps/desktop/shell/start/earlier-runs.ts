// What earlier runs left in the app data folder, read before this run's first window adds to it.
import { existsSync } from "node:fs";
import { join } from "node:path";
import { createLastRun } from "../lifecycle/last-run.ts";
import type { Launch } from "./launch.ts";

export const readEarlierRuns = ({ roots, version }: Launch) => ({
  /** The web view writes this file at the first run of any version. */
  ranHereBefore: existsSync(join(roots.userData, "Local State")),
  lastRun: createLastRun({ files: roots.desktop, currentVersion: version }),
});
