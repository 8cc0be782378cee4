/** Where the engine's own things lie: only what its environment names, never another program's. */
import { homedir } from "node:os";
import { join, resolve } from "node:path";

export type Environment = NodeJS.ProcessEnv;
export type Places = ReturnType<typeof placesOf>;

export function placesOf(environment: Environment) {
  const home = environment.OPENCODE_TEST_HOME || homedir();
  const below = (name: string, usual: string) =>
    resolve(environment[name] || join(home, usual), "opencode");
  const config = below("XDG_CONFIG_HOME", ".config");
  const named = environment.OPENCODE_CONFIG_DIR || (environment.XDG_CONFIG_HOME && config);
  return {
    home,
    config,
    data: below("XDG_DATA_HOME", ".local/share"),
    state: below("XDG_STATE_HOME", ".local/state"),
    cache: below("XDG_CACHE_HOME", ".cache"),
    configFile: environment.OPENCODE_CONFIG || undefined,
    /** The folder of skills, commands, agents and plugins. */
    setupFolder: named || undefined,
  };
}
