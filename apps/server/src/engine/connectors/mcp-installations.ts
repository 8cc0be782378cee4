// A package runner such as npx installs a connector at its first start. The engine ends its connectors at
// each reload, and one that is ended in the middle of its installation may never start again. So the
// server makes that start itself, and the engine gets the connector once it has answered.
import { messageOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textsIn } from "@ombrelay/foundation/values/texts";
import { isPackageRunner } from "../../agent/connectors/package-runners.ts";
import { firstStartOf, folderOfPrograms } from "../../agent/connectors/tool-list.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import {
  type McpServersChange,
  readRuntimeOpencodeConfig,
  runtimeMcpMap,
} from "../../core/state/engine-record.ts";
import { writeOmbrelayRuntimeConfigFile } from "../configuration/file.ts";
import { startMcpServerEverywhere } from "../hosting/every-project.ts";

/** Resolves once the engine's configuration leaves out those that are being installed. */
export async function installMcpServers(
  config: ServerConfig,
  { began, ended }: Pick<McpServersChange, "began" | "ended">,
): Promise<void> {
  const { firstStarts } = config.mcpTries;
  for (const name of ended) firstStarts.delete(name);
  const entries = runtimeMcpMap(await readRuntimeOpencodeConfig(config));
  for (const name of began) {
    const entry = fieldsOf(entries[name]);
    if (entry["type"] !== "local" || !isPackageRunner(textsIn(entry["command"]))) continue;
    const start = firstStartOf(entry, { folder: folderOfPrograms(config) });
    firstStarts.set(name, start);
    const handOver = async () => {
      // The member may have removed or replaced it meanwhile.
      if (firstStarts.get(name) !== start) return;
      firstStarts.delete(name);
      await writeOmbrelayRuntimeConfigFile(config);
      await startMcpServerEverywhere(config, name);
    };
    // Why one failed is what the engine finds out, too.
    start
      .catch(() => {})
      .then(handOver)
      .catch((error: unknown) => {
        console.warn(`[connectors] could not hand over ${name}:`, messageOf(error));
      });
  }
  if (firstStarts.size > 0) await writeOmbrelayRuntimeConfigFile(config);
}
