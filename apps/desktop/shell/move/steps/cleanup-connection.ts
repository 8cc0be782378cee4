// Takes the rail's connection and its token out of the files that other programs still read.
import { chmod, realpath, stat } from "node:fs/promises";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { MAKER_DOMAIN } from "@ombrelay/foundation/build/build-settings";
import { BUSY_TIMEOUT_MS, inTransaction } from "@ombrelay/foundation/database/open-runtime-file";
import { RUNTIME_TABLE } from "@ombrelay/foundation/database/tables";
import { parseJsonObject, readJsonObject } from "@ombrelay/foundation/files/json-object";
import { renameWithRetry, replaceFileWhole } from "@ombrelay/foundation/files/private-files";
import { jsonText } from "@ombrelay/foundation/values/json-text";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { textOf } from "@ombrelay/foundation/values/texts";
import { OMBRELAY_CLOUD_MCP_NAME as RAIL } from "@ombrelay/types/mcp-tool-names";
import { isRegularFile } from "../staging.ts";
import type { MoveStepContext } from "../step.ts";
import { hasTable } from "./rows.ts";

type Document = Record<string, unknown>;

export async function cleanCloudConnection(context: MoveStepContext): Promise<void> {
  const { server, files } = context.roots.old;
  const connectState = join(server.runtimeDir, "connect-state.json");
  const cleaned = [
    ...(await cleanFile(server.runtimeConfigFile, dropRail)),
    ...(await cleanFile(connectState, dropConnectState)),
    ...((await isRegularFile(server.runtimeDb)) ? cleanRuntimeRows(server.runtimeDb, context) : []),
  ];

  const tokens = readJsonObject(files.mcpAuthFile);
  if (!tokens || !(RAIL in tokens)) return;
  // A token that doesn't name its server is the rail's when the rail's entry was found.
  const address = textOf(fieldsOf(tokens[RAIL]).serverUrl);
  if (address === undefined ? cleaned.length > 0 : isBrivaneAddress(address)) {
    await rewrite(files.mcpAuthFile, { ...tokens, [RAIL]: undefined });
    context.removed(`${files.mcpAuthFile}: ${RAIL} token`);
  } else {
    const reason = `the ${RAIL} token is not known to be for a Brivane address, kept`;
    context.skipped(files.mcpAuthFile, reason);
  }

  async function cleanFile(file: string, drop: typeof dropRail): Promise<string[]> {
    const document = readJsonObject(file);
    if (!document || !drop(document, file, context)) return [];
    await rewrite(file, document);
    context.removed(`${file}: ${RAIL} entry`);
    return [file];
  }
}

function isBrivaneAddress(address: unknown): boolean {
  const host = URL.parse(textOf(address) ?? "")?.hostname ?? "";
  return host === MAKER_DOMAIN || host.endsWith(`.${MAKER_DOMAIN}`);
}

/** An entry of that name that leads elsewhere is the member's, and is reported as kept. */
function isPlenvoRail(entry: unknown, place: string, { skipped }: MoveStepContext): boolean {
  if (isBrivaneAddress(fieldsOf(entry).url)) return true;
  skipped(place, `the ${RAIL} entry does not point at a Brivane address, kept`);
  return false;
}

/** Takes the rail out of a configuration document. Returns whether it did. */
function dropRail(document: Document, place: string, context: MoveStepContext): boolean {
  const servers = fieldsOf(document.mcp);
  if (!(RAIL in servers) || !isPlenvoRail(servers[RAIL], place, context)) return false;
  delete servers[RAIL];
  if (Object.keys(servers).length === 0) delete document.mcp;
  return true;
}

function dropConnectState(document: Document, place: string, context: MoveStepContext): boolean {
  const entry = document.cloudMcp;
  if (!isRecord(entry) || !isPlenvoRail(entry, place, context)) return false;
  document.cloudMcp = null;
  return true;
}

/** Changes all rows or none, and returns the places that it changed. */
function cleanRuntimeRows(file: string, context: MoveStepContext): string[] {
  const database = new DatabaseSync(file, { timeout: BUSY_TIMEOUT_MS });
  try {
    if (!hasTable(database, RUNTIME_TABLE)) return [];
    const select = database.prepare(`SELECT workspace_id, config_json FROM ${RUNTIME_TABLE}`);
    const update = database.prepare(
      `UPDATE ${RUNTIME_TABLE} SET config_json = ? WHERE workspace_id = ?`,
    );
    const places = inTransaction(database, () =>
      select.all().flatMap(({ workspace_id: key = null, config_json }) => {
        const place = `${file}: row ${key}`;
        const document = parseJsonObject(config_json);
        if (!document || !dropRail(document, place, context)) return [];
        update.run(JSON.stringify(document), key);
        return place;
      }),
    );
    for (const place of places) context.removed(`${place}: ${RAIL} entry`);
    return places;
  } finally {
    database.close();
  }
}

/** The file isn't the app's own, so it keeps its permissions, and a link to it stays a link. */
async function rewrite(file: string, document: Document) {
  const { mode } = await stat(file);
  await replaceFileWhole(await realpath(file), jsonText(document), {
    move: (from, to) => chmod(from, mode).then(() => renameWithRetry(from, to)),
  });
}
