// One table from platform to the triple that names the shipped executables, and back.
const SYSTEMS: Record<string, string> = {
  darwin: "apple-darwin",
  linux: "unknown-linux-gnu",
  win32: "pc-windows-msvc",
};
/**
 * The keys are Node's own architecture names, and each one combines with every system above.
 */
const PROCESSORS: Record<string, string> = { arm64: "aarch64", x64: "x86_64" };

/**
 * Only a table's own keys count; inherited ones such as "constructor" give undefined.
 */
const entryOf = (table: Record<string, string>, name: string) =>
  Object.hasOwn(table, name) ? table[name] : undefined;

export function targetTriple(
  platform: string = process.platform,
  processor: string = process.arch,
): string | null {
  const system = entryOf(SYSTEMS, platform);
  const machine = entryOf(PROCESSORS, processor);
  return system && machine ? `${machine}-${system}` : null;
}

export function platformOf(triple: string): { platform: string; arch: string } | null {
  // Tries each pair through `targetTriple`, so the two directions can't disagree and a new table
  // entry works in both.
  for (const platform of Object.keys(SYSTEMS)) {
    for (const arch of Object.keys(PROCESSORS)) {
      if (targetTriple(platform, arch) === triple) return { platform, arch };
    }
  }
  return null;
}
