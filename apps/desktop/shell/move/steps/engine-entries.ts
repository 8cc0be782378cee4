// The plugins' MCP servers and context files, which the engine learns of through its record.
import { existsSync } from "node:fs";
import { join } from "node:path";
import type { DatabaseSync } from "node:sqlite";
import { OPENCODE_MCP_IMPORT_PATH_PREFIX as MCP_PREFIX } from "@ombrelay/foundation/database/install-record-paths";
import { APP_RUNTIME_CONFIG_ID } from "@ombrelay/foundation/database/row-keys";
import { RUNTIME_TABLE } from "@ombrelay/foundation/database/tables";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { textFieldsOf } from "@ombrelay/foundation/values/texts";
import { OMBRELAY_CLOUD_MCP_NAME } from "@ombrelay/types/mcp-tool-names";
import { counted, type MoveStepContext } from "../step.ts";
import { type InstalledFile, pluginPathParts } from "./install-record.ts";
import { listIn } from "./json-files.ts";
import { readDocument, writeDocument } from "./rows.ts";

/**
 * Merges the installed plugins' MCP servers and context files into the runtime configuration row
 * of the new database. The install record says which names and paths count, the old database
 * supplies the server definitions, and the context paths are rebuilt under the agent's plugin
 * folder. Entries that the new row already has stay as they are. Both kinds are gathered first and
 * written together at the end, so the plugin files must be in place before this runs.
 */
export function carryEngineEntries(
  context: MoveStepContext,
  { from, to }: { from: DatabaseSync; to: DatabaseSync },
  installed: InstalledFile[],
): void {
  const oldServers = fieldsOf(readDocument(from, RUNTIME_TABLE, APP_RUNTIME_CONFIG_ID)?.mcp);
  const record = readDocument(to, RUNTIME_TABLE, APP_RUNTIME_CONFIG_ID) ?? {};
  const servers = fieldsOf(record.mcp);
  const instructions = listIn(record.instructions);

  const newServers = mcpNamesIn(installed).flatMap((name) => {
    const entry = oldServers[name];
    // The new row's own entry wins, and a recorded name without a definition in the old row is
    // dropped without a report.
    if (name in servers || !isRecord(entry)) return [];
    const carried = context.copy ? withoutSignIn(name, entry, context) : entry;
    return carried ? [[name, carried] as const] : [];
  });
  const newFiles = contextFilesIn(installed, context.roots.agent.plugins).filter(
    (file) => !instructions.includes(file),
  );
  const count = newServers.length + newFiles.length;
  // On a second run over the same data, everything carried before is found in the row, so the
  // count is 0 and nothing is written.
  if (count === 0) return;

  if (newServers.length > 0) record.mcp = { ...servers, ...Object.fromEntries(newServers) };
  if (newFiles.length > 0) record.instructions = [...instructions, ...newFiles];
  writeDocument(to, RUNTIME_TABLE, APP_RUNTIME_CONFIG_ID, record);
  context.copied(`runtime config: ${counted(count, "plugin entry", "plugin entries")}`);
}

/** Never the rail, which the local server writes itself. */
function mcpNamesIn(installed: InstalledFile[]): string[] {
  const names = installed
    .filter(({ objectType, path }) => objectType === "mcp" && path.startsWith(MCP_PREFIX))
    .map(({ path }) => path.slice(MCP_PREFIX.length));
  // Two plugins may list the same server, so names are made unique. "my-server" passes the
  // pattern; an empty name, "-x" and "a/b" don't.
  return [...new Set(names)].filter(
    (name) => /^\w[\w-]*$/.test(name) && name !== OMBRELAY_CLOUD_MCP_NAME,
  );
}

function contextFilesIn(installed: InstalledFile[], pluginFolder: string): string[] {
  const files = installed.flatMap((file) => {
    const parts = file.objectType === "context" && pluginPathParts(file);
    return parts ? join(pluginFolder, ...parts) : [];
  });
  // A path whose file is missing is left out, so the engine isn't pointed at a file that isn't
  // there.
  return [...new Set(files)].filter((file) => existsSync(file));
}

/** Headers, tokens and variables are the member's sign-in, which stays with the normal edition. */
function withoutSignIn(name: string, entry: object, { skipped }: MoveStepContext) {
  const bare = textFieldsOf(entry, "type", "url");
  const url = bare && URL.parse(bare.url);
  // Only the type and address are handed on, even when the entry held more. An address ending in
  // "/mcp" passes, while "/mcp?key=abc" has a search part, so the whole server is skipped.
  if (url && !url.username && !url.password && !url.search && !url.hash) return bare;
  const reason = bare
    ? "a server whose address carries a name, password or token, which is the member's own sign-in"
    : "a server with no address, which cannot be copied without its sign-in details";
  skipped(`mcp ${name}`, reason, "secret");
  return undefined;
}
