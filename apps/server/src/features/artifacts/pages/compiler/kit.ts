// The component kit's sources. A build bakes them into the worker, which has no sources beside it.
import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";

/** In a build, the sources as JSON. */
declare const __PAGE_KIT__: string;

export const KIT_NAME = "brivane-ui";
export const KIT_HOLDER = "Copyright (c) Brivane";
export const KIT_COMPONENT_PREFIX = "@/components/ui/";

/** The sources by the path that a page imports, such as "@/components/ui/button". */
export function readKit(): Record<string, string> {
  if (typeof __PAGE_KIT__ !== "undefined") return JSON.parse(__PAGE_KIT__);
  const cwd = join(import.meta.dirname, "../kit");
  return Object.fromEntries(
    globSync("{lib,components/ui}/*.{ts,tsx}", { cwd }).map((file) => [
      `@/${file.replaceAll("\\", "/").replace(/\.tsx?$/, "")}`,
      readFileSync(join(cwd, file), "utf8"),
    ]),
  );
}
