import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import { enginePlacesEnv } from "../../agent/environment/engine-environment.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { ombrelayRuntimeConfigFilePath } from "../configuration/file.ts";

/** For routes that act for the agent: with it, the guards judge a path as they do in the engine. */
export function placesEnv(config: ServerConfig): Environment {
  const { configPath, scratchRoot, orgSkillsRoot } = config;
  const roots = serverRoots({ configPath });
  const runtimeConfigPath = ombrelayRuntimeConfigFilePath(config);
  return {
    ...process.env,
    ...enginePlacesEnv({ roots, runtimeConfigPath, scratchRoot, orgSkillsRoot }),
  };
}
