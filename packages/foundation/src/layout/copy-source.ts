import { APP_IDENTITY, DEFAULT_IDENTITY_KEY, IDENTITIES } from "../build/build-identity.ts";
import { environmentValue } from "../process/environment-values.ts";
import { deepFreeze } from "../values/deep-freeze.ts";
import { defaultUserData, type LayoutInput } from "./layout-input.ts";
import { resolveOwnLayout } from "./own-layout.ts";

export type CopySource = NonNullable<ReturnType<typeof resolveCopySource>>;

/**
 * The normal app's folders, from which another edition copies the member's setup at its first
 * start, in the shape of the older layout so that the move's steps can read them.
 */
export function resolveCopySource({
  platform,
  env,
  home,
  identityKey = APP_IDENTITY.key,
}: Omit<LayoutInput, "userData"> & { identityKey?: string }) {
  if (identityKey === DEFAULT_IDENTITY_KEY) return null;
  const scratchSource = environmentValue(env, "OMBRELAY_COPY_SOURCE_USERDATA");
  // A run on scratch state never reads the installed app.
  if (!scratchSource && environmentValue(env, "OMBRELAY_USERDATA")) return null;

  // The variables that relocate this edition's folders must not relocate the normal app's.
  const sourceEnv = {
    APPDATA: env["APPDATA"],
    LOCALAPPDATA: env["LOCALAPPDATA"],
    XDG_CONFIG_HOME: env["XDG_CONFIG_HOME"],
    OMBRELAY_USERDATA: scratchSource,
  };
  const { appId } = IDENTITIES.normal;
  const userData = defaultUserData({ platform, env: sourceEnv, home, identity: appId });
  const normal = resolveOwnLayout({ platform, env: sourceEnv, userData, home });
  return deepFreeze({
    appId,
    markFile: normal.owner.markFile,
    /** One of them existing means that the normal app has run on this computer. */
    seenFiles: [
      normal.owner.markFile,
      normal.desktop.lastRunVersionFile,
      normal.desktop.workspacesFile,
    ],
    desktop: { workspacesFile: normal.desktop.workspacesFile },
    server: {
      configFile: normal.server.configFile,
      runtimeDb: normal.server.runtimeDb,
      envFile: normal.server.envFile,
    },
    member: {
      configDir: normal.content.root,
      configDirs: [normal.content.root],
      agentsFile: normal.content.agentsFile,
    },
    engine: {
      data: normal.engine.data,
      dbCandidates: normal.engine.dbCandidates,
      harnessDb: normal.engine.harnessDb,
    },
    pluginFiles: normal.agent.plugins,
  });
}
