/**
 * Variables that the app and its two runtimes read. The agent could write the file too, and must
 * not be able to redirect the member's token or change how the app behaves.
 */
const RESERVED_PREFIXES = ["BRIVANE_", "OMBRELAY_", "OPENCODE_", "ELECTRON_", "NODE_"];
/** This one makes the engine's executable start as a script runtime. */
const RESERVED_NAMES = ["BUN_BE_BUN"];

/** Ignores case, as Windows does. */
export function isReservedEnvKey(name: string): boolean {
  const upper = name.toUpperCase();
  return (
    RESERVED_NAMES.includes(upper) || RESERVED_PREFIXES.some((prefix) => upper.startsWith(prefix))
  );
}
