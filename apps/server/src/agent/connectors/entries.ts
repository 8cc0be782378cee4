// Adds, removes and switches the MCP servers in the engine's record, the only ones the app writes.
import { isDevelopmentRun } from "@ombrelay/foundation/process/app-variables";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { OMBRELAY_UI_MCP_NAME } from "@ombrelay/types/mcp-tool-names";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { ApiError } from "../../core/http/errors.ts";
import { forgetMcpToolAllowances } from "../../core/state/app-rows.ts";
import { runtimeMcpMap, writeRuntimeOpencodeConfig } from "../../core/state/engine-record.ts";
import { OMBRELAY_CLOUD_MCP_NAME } from "../../core/state/rail-origin.ts";
import { writeConnectCloudMcp } from "./connect-state.ts";
import { validateMcpConfig, validateMcpName } from "./entry-rules.ts";

type Entries = Record<string, unknown>;

/**
 * Updates the entries inside the record's write, since installed plugins add and remove theirs at
 * any time. When `change` returns undefined, nothing is changed.
 */
const changeEntries = (config: ServerConfig, change: (entries: Entries) => Entries | undefined) =>
  writeRuntimeOpencodeConfig(config, (record) => {
    const mcp = change(runtimeMcpMap(record));
    return mcp ? { ...record, mcp } : record;
  });

/** Adds an entry, or replaces the one of that name whole. */
export async function addMcp(
  config: ServerConfig,
  name: string,
  entry: Record<string, unknown>,
): Promise<{ action: "added" | "updated" }> {
  validateMcpName(name);
  validateMcpConfig(entry);
  // The agent may use that server's tools unasked, so no other one may come under its name.
  if (name === OMBRELAY_UI_MCP_NAME && !isDevelopmentRun()) {
    const message = `${name} is a name of Brivane Plenvo's own. Give the connector another one.`;
    throw new ApiError(400, "invalid_mcp_name", message);
  }
  let wasThere = false;
  await changeEntries(config, (entries) => {
    wasThere = Object.hasOwn(entries, name);
    return { ...entries, [name]: entry };
  });
  return { action: wasThere ? "updated" : "added" };
}

/**
 * Returns whether the entry existed. The name isn't validated, so an invalid one can be removed
 * too.
 */
export async function removeMcp(config: ServerConfig, name: string): Promise<boolean> {
  let wasThere = false;
  await changeEntries(config, ({ ...entries }) => {
    wasThere = Object.hasOwn(entries, name);
    delete entries[name];
    return wasThere ? entries : undefined;
  });
  return wasThere;
}

/** Drops what is kept for a server that was removed, in whichever way. */
export async function forgetRemovedMcp(config: ServerConfig, name: string): Promise<void> {
  await forgetMcpToolAllowances(config, name);
  // The copy would still reach the rail with the member's token.
  if (name === OMBRELAY_CLOUD_MCP_NAME) await writeConnectCloudMcp(config, null);
}

/** Returns false for an entry that isn't there or couldn't work. */
export async function setMcpEnabled(
  config: ServerConfig,
  name: string,
  enabled: boolean,
): Promise<boolean> {
  validateMcpName(name);
  let applies = false;
  await changeEntries(config, (entries) => {
    const entry = Object.hasOwn(entries, name) ? entries[name] : undefined;
    if (!isRecord(entry) || !isUsable(entry)) return undefined;
    applies = true;
    return { ...entries, [name]: { ...entry, enabled } };
  });
  return applies;
}

function isUsable(entry: Record<string, unknown>): boolean {
  try {
    validateMcpConfig(entry);
    return true;
  } catch {
    return false;
  }
}
