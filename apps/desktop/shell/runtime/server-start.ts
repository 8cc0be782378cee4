// One start of the local server and its engine inside the main process.
import { trustSwitch } from "@ombrelay/foundation/build/trust-switches";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import { readForInjection } from "@ombrelay/foundation/process/saved-variables";
import { newSecret } from "@ombrelay/foundation/values/secrets";
import type { EmbeddedServerHandle, EmbeddedServerOptions } from "ombrelay-server";
import { syncChatsIntoOpencode } from "./chat-sync.ts";
import type { EnginePrograms } from "./engine-programs.ts";
import type { StartEnvironment } from "./start-environment.ts";
import { describeStartFailure } from "./startup-outcome.ts";

type Needs = { roots: Roots; programs: EnginePrograms; environment: StartEnvironment };

/** Rejects with the server's own error, by whose fields the boot tells what failed. */
export async function startServerWithEngine(
  needs: Needs,
  isHarness: boolean,
  options: EmbeddedServerOptions,
): Promise<EmbeddedServerHandle> {
  const saved = await readForInjection(needs.roots.server.envFile);
  const start = (variables: Record<string, string>) =>
    startWith(variables, needs, isHarness, options);
  try {
    return await start(saved);
  } catch (error) {
    const names = Object.keys(saved);
    if (names.length === 0 || describeStartFailure(error).kind !== "engine_exited") throw error;
    // One of them may be what ends the engine, and the member can only take it back in a running app.
    const handle = await start({}).catch(() => {
      throw error;
    });
    console.error(
      `[runtime] the engine ends at once with the variables that the member saved, so it runs without them: ${names.join(", ")}`,
    );
    return handle;
  }
}

async function startWith(
  variables: Record<string, string>,
  { roots, programs, environment }: Needs,
  isHarness: boolean,
  options: EmbeddedServerOptions,
): Promise<EmbeddedServerHandle> {
  // Loaded here, so that the server's code is not read before the app is ready.
  const { startEmbeddedServer } = await import("ombrelay-server");
  await environment.prepare(variables, isHarness);
  if (!isHarness) {
    const { harnessDb: store, xdg: folders } = roots.engine;
    await syncChatsIntoOpencode({ harness: programs.choose(true).path, store, folders });
  }
  return startEmbeddedServer({
    configPath: roots.server.configFile,
    host: "127.0.0.1",
    port: 0,
    token: newSecret(),
    hostToken: newSecret(),
    // The member key marks the member's own acts, so no write waits for an approval.
    approvalMode: "auto",
    corsOrigins: startPageOrigins(),
    manageOpencode: true,
    scratchRoot: roots.desktop.scratch,
    orgSkillsRoot: roots.desktop.orgSkills,
    bundledSkillsDir: programs.bundledSkillsDir(),
    enginePluginDir: programs.enginePluginDir(),
    ...options,
  });
}

/** A test build may load its page from an address; the app's own page needs no CORS. */
function startPageOrigins(): string[] {
  const origin = URL.parse(trustSwitch.startUrl() ?? "")?.origin;
  // "null" is the origin of every file and sandboxed frame.
  return origin && origin !== "null" ? [origin] : [];
}
