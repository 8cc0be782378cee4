// How the install record names what a plugin put in place. A file is ".opencode/" and its path in
// the agent area's plugins folder; an MCP server is "opencode.jsonc#mcp." and its entry's name.

export const FILE_PREFIX = ".opencode/";
export const OPENCODE_MCP_IMPORT_PATH_PREFIX = "opencode.jsonc#mcp.";

export const segmentsOf = (path: string): string[] => path.trim().split("/").filter(Boolean);

export const hasDotSegment = (segments: readonly string[]): boolean =>
  segments.some((segment) => segment === "." || segment === "..");

/** The segments of a file's path in the plugins folder; undefined for any other record path. */
export function pluginFileSegments(recordPath: string): string[] | undefined {
  const [first, ...inside] = segmentsOf(recordPath);
  const isFile = `${first}/` === FILE_PREFIX && inside.length > 0 && !hasDotSegment(inside);
  return isFile ? inside : undefined;
}
