// Where the engine's programs and the other things that ship with the app are found.
import { randomUUID } from "node:crypto";
import { chmod, copyFile, mkdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { BUILD_IS_TEST_BUILD } from "@ombrelay/foundation/build/build-settings";
import { targetTriple } from "@ombrelay/foundation/build/target-triple";
import { firstExisting } from "@ombrelay/foundation/files/first-existing";
import { renameWithRetry } from "@ombrelay/foundation/files/private-files";
import {
  type Environment,
  environmentValue,
} from "@ombrelay/foundation/process/environment-values";
import { type ExecResult, execResult } from "@ombrelay/types/desktop/exec-result";
import type { EngineBinSource } from "@ombrelay/types/desktop/runtime";

export type EngineProgram = { path: string; source: EngineBinSource };

type Needs = {
  /** The folder of what ships with the app. */
  resources: string;
  isPackaged: boolean;
  /** The engine's own bin folder in the member's home. */
  installedEngineBinDir: string;
  platform: NodeJS.Platform;
  env: Environment;
};

export type EnginePrograms = ReturnType<typeof createEnginePrograms>;

export function createEnginePrograms(needs: Needs) {
  const { resources, isPackaged, installedEngineBinDir, platform, env } = needs;
  const triple = targetTriple(platform) ?? "unsupported";
  const ending = platform === "win32" ? ".exe" : "";
  const shippedEngine = join(resources, `opencode-${triple}${ending}`);
  const plainHarness = join(resources, `plenvo-harness${ending}`);
  const shippedHarnesses = [join(resources, `plenvo-harness-${triple}${ending}`), plainHarness];
  const installedEngine = join(installedEngineBinDir, `opencode${ending}`);

  /** A packaged app runs what it shipped or fails; only a development run looks further. */
  function opencode(): EngineProgram {
    const custom = BUILD_IS_TEST_BUILD && environmentValue(env, "OMBRELAY_OPENCODE_BIN");
    if (custom) return { path: custom, source: "custom" };
    const found = isPackaged ? shippedEngine : firstExisting([shippedEngine, installedEngine]);
    if (!found) return { path: "opencode", source: "path" };
    return { path: found, source: found === shippedEngine ? "bundled" : "installed" };
  }

  /** Never the other engine in its place: an organisation chooses the harness to forbid a shell. */
  function harness(): EngineProgram {
    const found = firstExisting(shippedHarnesses) ?? (isPackaged ? plainHarness : undefined);
    return found ? { path: found, source: "bundled" } : { path: "plenvo-harness", source: "path" };
  }

  /** Copies the shipped engine into the member's home. Nothing is downloaded. */
  async function install(): Promise<ExecResult> {
    if (!firstExisting([shippedEngine])) {
      return execResult(false, "", "This build comes without an engine to install.");
    }
    await mkdir(installedEngineBinDir, { recursive: true });
    const copy = `${installedEngine}.${randomUUID()}.tmp`;
    try {
      await copyFile(shippedEngine, copy);
      await chmod(copy, 0o755);
      await renameWithRetry(copy, installedEngine);
    } finally {
      await rm(copy, { force: true });
    }
    return execResult(true, `Installed ${installedEngine}`);
  }

  return {
    choose: (isHarness: boolean) => (isHarness ? harness() : opencode()),
    /** The paths at which this app's own engines would run. */
    shipped: [shippedEngine, ...shippedHarnesses],
    install,
    bundledSkillsDir: () => firstExisting([join(resources, "skills")]),
    enginePluginDir: () => firstExisting([join(resources, "engine-plugin", triple)]),
  };
}
