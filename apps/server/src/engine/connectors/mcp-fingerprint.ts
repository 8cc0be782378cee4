import { digestOf } from "@ombrelay/foundation/values/secrets";
import { sortedJson } from "@ombrelay/foundation/values/sorted-json";

const MCP_REGISTRATION_FINGERPRINT_MAX_DEPTH = 32;
const MCP_REGISTRATION_FINGERPRINT_MAX_NODES = 10_000;

/** A fingerprint of an MCP server's settings; undefined when they are too large to compare. */
export function mcpRegistrationFingerprint(entry: unknown): string | undefined {
  return isBounded(entry) ? digestOf(sortedJson(entry)) : undefined;
}

/** An object that occurs twice is rejected, since it may be a cycle. */
function isBounded(entry: unknown): boolean {
  const met = new Set<object>();
  let values = 0;
  const isFine = (value: unknown, depth: number): boolean => {
    values += 1;
    if (values > MCP_REGISTRATION_FINGERPRINT_MAX_NODES) return false;
    if (depth > MCP_REGISTRATION_FINGERPRINT_MAX_DEPTH) return false;
    if (typeof value !== "object" || value === null) return true;
    if (met.has(value)) return false;
    met.add(value);
    return Object.values(value).every((part) => isFine(part, depth + 1));
  };
  return entry !== undefined && isFine(entry, 0);
}
