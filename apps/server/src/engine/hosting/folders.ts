// The folders the engine works in are built anew before it starts and before it reloads, from the
// app's own content alone. It finds nothing there of the member's own engine, nor any link.
import { mkdir } from "node:fs/promises";
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { emptyFolder, removeRetrying } from "@ombrelay/foundation/files/remove-entries";
import { type Roots, serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { recordSharesBuilt, shareLeftOut } from "../../agent/skills/built-shares.ts";
import { readClashInputs } from "../../agent/skills/clash-inputs.ts";
import {
  recordSkillsFolderAttempt,
  recordSkillsFolderBuilt,
  skillsFolderState,
} from "../../agent/skills/folder-watch.ts";
import { recordSkillsLeftOut } from "../../agent/skills/names.ts";
import { perServer } from "../../core/config/per-server.ts";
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

/** Two rebuilds of one folder would empty what the other is making. */
const rebuilds = createJobQueue();

const managed = perServer<boolean>();

/** Fails with what stopped the rebuild; the engine's configuration folder is then the one it was. */
export function prepareEngineConfigRoot(
  config: ServerConfig,
  { roots = serverRoots({ configPath: config.configPath }) }: { roots?: Roots } = {},
): Promise<EngineConfigRoot> {
  managed.set(config, true);
  return rebuilds.run(() => rebuild(config, roots));
}

/** Whether the server has an engine of its own, whose folders are built here. */
export const runsManagedEngine = (config: ServerConfig): boolean => managed.get(config) ?? false;

async function rebuild(config: ServerConfig, roots: Roots): Promise<EngineConfigRoot> {
  const { configRoot: root, home, managedConfig, tmp } = roots.engine;
  const next = `${root}.next`;
  const state = await skillsFolderState(roots.content.skills);
  recordSkillsFolderAttempt(root, state);
  for (const folder of [home, managedConfig, next]) await emptyFolder(folder);
  await mkdir(tmp, { recursive: true });

  const { rail, installed } = await readClashInputs(config, roots);
  const shares = { rail: rail.shares, installed };
  const built = await fillEngineFolder(next, { roots, config, org: rail.org, shares })
    .then(async (filled) => {
      await noteDefinitionNames(root, next);
      await putInPlace(next, root);
      return filled;
    })
    // What a full disk stopped must not keep it full.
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
