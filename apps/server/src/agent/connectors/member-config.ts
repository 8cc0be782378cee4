// The member's own engine configuration. It is only displayed and never reaches the engine. A
// project folder's configuration is not read at all.
import { explainFailure } from "@ombrelay/foundation/files/explain-failure";
import { firstExisting } from "@ombrelay/foundation/files/first-existing";
import { readNamed } from "@ombrelay/foundation/files/look-up";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { type ParseError, parse } from "jsonc-parser";
import { type Bounds, readRegularFile } from "./bounded-file.ts";

export type EngineConfig = Record<string, unknown>;

export function resolveGlobalOpenCodeConfigPath(): string {
  const { configJsonc, configJson } = serverRoots().files.memberConfig;
  return firstExisting([configJsonc, configJson]) ?? configJsonc;
}

/** Reads JSON with comments. A missing or damaged file reads as an empty one; any other failure is thrown. */
export async function readEngineConfig(
  path: string,
  bounds?: Bounds,
): Promise<{ data: EngineConfig; status: "available" | "missing" | "invalid" }> {
  let bytes: Uint8Array;
  try {
    bytes = bounds ? await readRegularFile(path, bounds) : await readNamed(path);
  } catch (error) {
    if (errorCodeOf(error) === "ENOENT") return { data: {}, status: "missing" };
    throw error;
  }
  const mistakes: ParseError[] = [];
  const data = parse(new TextDecoder().decode(bytes), mistakes, { allowTrailingComma: true });
  return mistakes.length === 0 && isRecord(data)
    ? { data, status: "available" }
    : { data: {}, status: "invalid" };
}

/** The member's own configuration, for display. The app's own connectors are shown also without it. */
export async function readMemberConfig(): Promise<EngineConfig> {
  const path = resolveGlobalOpenCodeConfigPath();
  try {
    return (await readEngineConfig(path)).data;
  } catch (error) {
    console.warn(`[connectors] going on without ${path}:`, explainFailure(error));
    return {};
  }
}

/** The MCP servers that a configuration names. */
export const mcpEntriesOf = ({ mcp }: EngineConfig): [name: string, entry: EngineConfig][] =>
  Object.entries(fieldsOf(mcp)).filter((entry): entry is [string, EngineConfig] =>
    isRecord(entry[1]),
  );
