/*
 * Picks the engine's database from an ordered list of candidates: folders inside the
 * orchestrator's bases come first, then the engine's other data folders.
 */
import { existsSync, readdirSync } from "node:fs";
import { firstExisting } from "@ombrelay/foundation/files/first-existing";
import {
  engineDbCandidatesIn,
  orchestratorDataDir,
  type Roots,
  serverRoots,
} from "@ombrelay/foundation/layout/folder-layout";

type Layout = {
  platform: NodeJS.Platform;
  engine: Pick<Roots["engine"], "dataDirs">;
  files: Pick<Roots["files"], "engineDb" | "orchestratorDataBases">;
};

/** Where the engine keeps its chats, or will once it has started. */
export function resolveOpencodeDbPath(layout: Layout = serverRoots()): string {
  const { platform, engine, files } = layout;
  // Taken out of `dataDirs` below: one that exists is in `inBases` already, and one that doesn't
  // must not become the fallback.
  const basesOwn = files.orchestratorDataBases.map((base) => orchestratorDataDir(platform, base));
  // `readdirSync` throws on a missing folder, so absent bases go first.
  const inBases = files.orchestratorDataBases
    .filter(existsSync)
    .flatMap((base) => [
      orchestratorDataDir(platform, base),
      ...readdirSync(base).map((entry) => orchestratorDataDir(platform, base, entry)),
    ]);
  const candidates = engineDbCandidatesIn(layout, [
    ...inBases.filter(existsSync),
    ...engine.dataDirs.filter((folder) => !basesOwn.includes(folder)),
  ]);
  return firstExisting(candidates) ?? candidates[0]!;
}
