import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Launch } from "./launch.ts";

/** Set by the build, which thereby leaves the bundler out of what ships. */
declare const __BUNDLED__: true | undefined;

/** The path of the bundle of `NAME.preload.ts`, for a page's `preload` setting. */
export type BridgeScriptPath = (name: string) => string;

export async function locateBridgeScripts(launch: Launch): Promise<BridgeScriptPath> {
  let folder = launch.mainFolder;
  if (typeof __BUNDLED__ === "undefined") {
    // The sources may belong to another user.
    folder = mkdtempSync(join(tmpdir(), "bridge-scripts-"));
    process.once("exit", () => rmSync(folder, { recursive: true, force: true }));
    const { bundleBridgeScripts } = await import("../bridge/bundle-scripts.ts");
    await bundleBridgeScripts(folder);
  }
  return (name) => join(folder, `${name}.preload.cjs`);
}
