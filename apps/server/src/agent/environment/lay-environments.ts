/** Merges environments; later ones win. On Windows "Path" and "PATH" are the same variable. */
export function layEnvironments(
  layers: readonly Record<string, unknown>[],
  platform: NodeJS.Platform = process.platform,
): Record<string, string> {
  const variables = new Map<string, [name: string, value: string]>();
  for (const [name, value] of layers.flatMap(Object.entries)) {
    const key = platform === "win32" ? name.toUpperCase() : name;
    if (typeof value === "string") variables.set(key, [name, value]);
  }
  return Object.fromEntries(variables.values());
}
