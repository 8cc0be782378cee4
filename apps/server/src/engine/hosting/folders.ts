// Rebuilds the engine's folders before every start and reload, from the app's own content only.
// They contain no links, and nothing of an engine that the member installed.
import { dirname } from "node:path";
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { emptyFolder, ensureUsableFolder, makeAnew } from "@ombrelay/foundation/files/make-anew";
import { removeRetrying } from "@ombrelay/foundation/files/remove-entries";
import { type Roots, serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { recordSharesBuilt, shareLeftOut } from "../../agent/skills/built-shares.ts";
import { readClashInputs } from "../../agent/skills/clash-inputs.ts";
import {
  folderState,
  recordSkillsFolderAttempt,
  recordSkillsFolderBuilt,
} from "../../agent/skills/folder-watch.ts";
import { recordSkillsLeftOut } from "../../agent/skills/names.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { noteDefinitionNames } from "./definition-names.ts";
import { fillEngineFolder } from "./engine-folder-content.ts";
import { placeShippedEnginePlugin } from "./shipped-plugin.ts";
import { putInPlace } from "./swap-folder.ts";

type EngineConfigRoot = {
  /** The engine's configuration folder. */
  root: string;
  /** Whether the member has an AGENTS.md, which the folder then holds. */
  agentsFileCopied: boolean;
};

/** Two rebuilds at once would delete each other's work. */
const rebuilds = createJobQueue();

/** Throws when the rebuild fails. The engine's configuration folder is then unchanged. */
export function prepareEngineConfigRoot(
  config: ServerConfig,
  { roots = serverRoots({ configPath: config.configPath }) }: { roots?: Roots } = {},
): Promise<EngineConfigRoot> {
  config.hasOwnEngine = true;
  return rebuilds.run(() => rebuild(config, roots));
}

/** Whether the server has an engine of its own, whose folders are built here. */
export const runsManagedEngine = (config: ServerConfig): boolean => config.hasOwnEngine ?? false;

async function rebuild(config: ServerConfig, roots: Roots): Promise<EngineConfigRoot> {
  const { configRoot: root, home, managedConfig, tmp } = roots.engine;
  const next = `${root}.next`;
  const state = await folderState(roots.content.skills);
  recordSkillsFolderAttempt(root, state);
  for (const folder of [dirname(root), tmp]) await ensureUsableFolder(folder);
  for (const folder of [home, managedConfig, next]) await emptyFolder(folder);

  const { rail, installed, ofPlugins } = await readClashInputs(config, roots);
  const shares = { rail: rail.shares, installed };
  const built = await fillEngineFolder(next, { roots, config, org: rail.org, shares, ofPlugins })
    .then(async (filled) => {
      await noteDefinitionNames(root, next);
      await makeAnew(root, () => putInPlace(next, root));
      return filled;
    })
    // Remove a partial build, which would keep a full disk full.
    .finally(() => removeRetrying(next).catch(() => {}));
  if (config.enginePluginDir) {
    await placeShippedEnginePlugin(config.enginePluginDir, root).catch((error) => {
      console.warn(
        "[engine-config-root] could not put the shipped engine plugin in place; the engine installs it from npm",
        error,
      );
    });
  }

  const { ownNames, skillsLeftOut, sharesLeftOut, agentsFileCopied } = built;
  recordSkillsLeftOut(root, [...skillsLeftOut, ...sharesLeftOut.map(shareLeftOut)]);
  recordSharesBuilt(root, { ...shares, own: ownNames, leftOut: sharesLeftOut });
  recordSkillsFolderBuilt(root, state);
  return { root, agentsFileCopied };
}
