// Puts a planned install in place, and can take back what it added.
import { mkdir, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { modeOfSkillFile } from "@ombrelay/skills/script-mode";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { replaceFile } from "../../core/real-paths/replace-file.ts";
import { runtimeMcpMap, writeRuntimeOpencodeConfig } from "../../core/state/engine-record.ts";
import type { InstallPlan } from "./plan.ts";
import type { ImportedPluginFile } from "./record.ts";
import { resolveGlobalPluginInstallPath } from "./record-paths.ts";
import { type Placed, removePlaced } from "./remove-placed.ts";
import { updatedServer } from "./server-updates.ts";
import { entryOf } from "./stored-values.ts";

type Update = { plan: InstallPlan; previous: readonly ImportedPluginFile[] };

/**
 * Places the plan over the `previous` install, then runs `finish`. If either fails, what was newly placed
 * is removed again.
 */
export async function placePlugin(
  config: ServerConfig,
  { plan, previous }: Update,
  finish: () => Promise<void>,
): Promise<void> {
  const files = plan.files.map(({ entry, content }) => ({
    path: resolveGlobalPluginInstallPath(entry.path),
    isContext: entry.objectType === "context",
    content,
  }));
  const added: Placed = { paths: [], servers: [], instructions: [] };
  try {
    await writeFiles(files, added);
    const instructions = files.filter(({ isContext }) => isContext).map(({ path }) => path);
    await enterInEngineRecord(config, { plan, previous }, instructions, added);
    await finish();
  } catch (error) {
    await removePlaced(config, added).catch((failure) =>
      console.warn("[cloud-plugins] could not take back a failed install", failure),
    );
    throw error;
  }
}

async function writeFiles(files: { path: string; content: string | Uint8Array }[], added: Placed) {
  // Paths that may be one place on this disk are written in order, so that the later one wins.
  const places = Map.groupBy(files, ({ path }) => path.normalize().toLowerCase());
  await mapBounded([...places.values()], async (versions) => {
    for (const { path, content } of versions) {
      await mkdir(dirname(path), { recursive: true });
      // Noted before the write, which may fail after it has made the file.
      added.paths.push(path);
      const mode = typeof content === "string" ? undefined : modeOfSkillFile(content);
      await writeFile(path, content, { flag: "wx", mode }).catch((error) => {
        if (errorCodeOf(error) !== "EEXIST") throw error;
        added.paths.splice(added.paths.lastIndexOf(path), 1);
        return replaceFile(path, content);
      });
    }
  });
}

/** One write for all servers and context files. A context file moves to the end of the list. */
async function enterInEngineRecord(
  config: ServerConfig,
  { plan: { servers }, previous }: Update,
  contexts: string[],
  added: Placed,
) {
  if (servers.length === 0 && contexts.length === 0) return;
  await writeRuntimeOpencodeConfig(config, (record) => {
    const [mcp, listed] = [runtimeMcpMap(record), record.instructions ?? []];
    added.servers = servers.map(({ name }) => name).filter((name) => !Object.hasOwn(mcp, name));
    added.instructions = contexts.filter((path) => !listed.includes(path));
    const updated = servers.map((planned) => {
      const earlier = previous.find(({ path }) => path === planned.entry.path);
      return [planned.name, updatedServer(planned, entryOf(mcp, planned.name), earlier)];
    });
    return {
      ...record,
      mcp: { ...mcp, ...Object.fromEntries(updated) },
      instructions: [...listed.filter((path) => !contexts.includes(path)), ...new Set(contexts)],
    };
  });
}
