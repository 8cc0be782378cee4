/*
 * Builds absolute paths from this module's folder, two levels below `ROOT`.
 */
import { join } from "node:path";

export const ROOT = join(import.meta.dirname, "..", "..");
export const DESKTOP = join(ROOT, "apps", "desktop");
export const SERVER = join(ROOT, "apps", "server", "src");
