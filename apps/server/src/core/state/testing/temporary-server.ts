import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestContext } from "node:test";
import type { ServerConfig } from "../../config/server-config.ts";
import { createEngineInstances } from "../../engine-client/instances.ts";
import { createMcpTries } from "../../engine-client/mcp-tries.ts";
import { closeRuntimeDatabasesUnder } from "../runtime-database.ts";

export const serverWith = (folder: string, settings: Partial<ServerConfig> = {}) =>
  ({
    configPath: join(folder, "server.json"),
    engineInstances: createEngineInstances(),
    mcpTries: createMcpTries(),
    ...settings,
  }) as ServerConfig;

/** A server whose state lies in a folder of its own until the test ends. */
export async function temporaryServer(t: TestContext, settings?: Partial<ServerConfig>) {
  delete process.env.OMBRELAY_RUNTIME_DB;
  const folder = await mkdtemp(join(tmpdir(), "server-state-"));
  t.after(async () => {
    closeRuntimeDatabasesUnder(folder);
    await rm(folder, { recursive: true, maxRetries: 10 });
  });
  return { folder, config: serverWith(folder, settings) };
}
