import { makeZip, type TestEntry } from "@ombrelay/foundation/zip/testing/make-zip";

/** A move bundle with these files; an object is written as JSON. `odd` entries go in as they are. */
export function bundleOf(files: Record<string, string | object>, odd: TestEntry[] = []): Buffer {
  const all = { "bundle.json": { format: 1, source: "claude" }, ...files };
  const entries = Object.entries(all).map(([path, content]) => ({
    name: `export/${path}`,
    data: typeof content === "string" ? content : JSON.stringify(content),
    method: 8,
  }));
  return makeZip([...entries, ...odd]);
}
