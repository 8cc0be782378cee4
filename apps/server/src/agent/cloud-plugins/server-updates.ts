// Updates a plugin's connector without losing what the member set in its entry, such as their key.
import { isDeepStrictEqual } from "node:util";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import type { McpConfig } from "@ombrelay/types/mcp-config";
import type { ImportedPluginFile } from "./record.ts";

/** The digest of each value, in the entry's own form. */
export const digestsOf = (value: unknown): unknown =>
  isRecord(value)
    ? Object.fromEntries(Object.entries(value).map(([name, one]) => [name, digestsOf(one)]))
    : digestOf(JSON.stringify(value));

/** `own` is the entry as it is now, and `earlier` the record of the install before. */
export function updatedServer(
  { server, entry }: { server: McpConfig; entry: ImportedPluginFile },
  own: unknown,
  earlier: ImportedPluginFile | undefined,
): McpConfig {
  if (!isRecord(own)) return server;
  // Installs of earlier versions of the app recorded no digests.
  const isKnown = earlier?.serverDigests !== undefined;
  if (!isKnown && earlier?.versionId && earlier.versionId === entry.versionId)
    return own as McpConfig;
  const enabled = typeof own["enabled"] === "boolean" ? own["enabled"] : server.enabled;
  const updated = { ...server, enabled };
  // What the member gave one address isn't meant for another.
  if (!isKnown || originOf(own) !== originOf(server)) return updated;
  return { ...(merge(own, server, earlier.serverDigests) as McpConfig), enabled };
}

const originOf = (entry: Record<string, unknown>) => URL.parse(String(entry["url"]))?.origin;

/** Where the plugin brings the same as before, the member's value stays. */
function merge(own: unknown, brought: unknown, before: unknown): unknown {
  if (isRecord(own) && isRecord(brought)) {
    const names = new Set([...Object.keys(own), ...Object.keys(brought)]);
    const merged = Array.from(names, (name) => {
      return [name, merge(own[name], brought[name], fieldsOf(before)[name])] as const;
    });
    return Object.fromEntries(merged.filter(([, value]) => value !== undefined));
  }
  const now = brought === undefined ? undefined : digestsOf(brought);
  return isDeepStrictEqual(now, before) ? own : brought;
}
