// Whether the agent gets the tools that publish and read artifacts, and whether the engine that is
// running has them: it learns of a change only when it is built anew.

import { perServer } from "../../core/config/per-server.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { getArtifactsPort } from "../../core/desktop-slots/artifacts-port.ts";
import { readStoredArtifactsOffer } from "../../core/state/app-rows.ts";

/** As long as the cloud hasn't said, they are offered. */
export const artifactsOffered = async (config: ServerConfig): Promise<boolean> =>
  getArtifactsPort() !== null && (await readStoredArtifactsOffer(config)) !== "not-offered";

const builtWith = perServer<boolean>();

/** `startedWith` says it of an engine that hasn't been built anew since it started. */
export function engineOffersArtifacts(config: ServerConfig, startedWith: boolean): boolean {
  return builtWith.getOrCreate(config, () => startedWith);
}

/** For whoever had the engine read its configuration anew. */
export async function noteEngineRebuilt(config: ServerConfig): Promise<void> {
  builtWith.set(config, await artifactsOffered(config));
}
