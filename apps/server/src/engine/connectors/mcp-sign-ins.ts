import { readFile } from "node:fs/promises";
import { parseJsonObject } from "@ombrelay/foundation/files/json-object";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import type { ServerConfig } from "../../core/config/server-config.ts";

/** What the engine keeps of its sign-ins, by the name of the MCP server. */
export async function readMcpSignIns({ configPath }: ServerConfig) {
  const { mcpAuthFile } = serverRoots({ configPath }).files;
  return fieldsOf(parseJsonObject(await readFile(mcpAuthFile, "utf8").catch(() => "")));
}

/** Tells one sign-in, or its renewal, from the next; undefined for a server without any. */
export async function readMcpSignInDigests(config: ServerConfig) {
  const signIns = await readMcpSignIns(config);
  return (name: string): string | undefined => {
    const { tokens } = fieldsOf(signIns[name]);
    return tokens ? digestOf(JSON.stringify(tokens)) : undefined;
  };
}
