import { join } from "node:path";

export const ROOT = join(import.meta.dirname, "..", "..");
export const DESKTOP = join(ROOT, "apps", "desktop");
export const SERVER = join(ROOT, "apps", "server", "src");

/** Everything runs from its sources, and most of a start would be spent compiling those. */
export const COMPILE_CACHE = join(ROOT, "node_modules", ".cache", "compiled");
