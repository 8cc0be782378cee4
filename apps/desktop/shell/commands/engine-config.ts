// The engine's configuration file, as the settings page shows and edits it.
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { APP_IDENTITY } from "@ombrelay/foundation/build/build-identity";
import { exists, readIfPresent } from "@ombrelay/foundation/files/look-up";
import { assertDriveAnswers } from "@ombrelay/foundation/files/patient-looks";
import { opencodeConfigFilesIn } from "@ombrelay/foundation/layout/layout-input";
import { execResult } from "@ombrelay/types/desktop/exec-result";
import type { EngineConfigCommands } from "@ombrelay/types/desktop/member-files";
import { pathText, rawText, trimmedText } from "../bridge/arguments.ts";
import type { Handlers } from "../bridge/handlers.ts";
import { saveMemberFile } from "./member-text-file.ts";

type Needs = {
  platform: NodeJS.Platform;
  /** The folder of the member's own engine configuration. */
  configDir: string;
};

export function createEngineConfigCommands({
  platform,
  configDir,
}: Needs): Handlers<EngineConfigCommands, unknown> {
  // Shared by all writes of this set of commands, so that two saves do not overlap. Reads do not
  // pass through it.
  const saves = createJobQueue();

  // For "global" the project folder is ignored, whatever it holds. An empty project folder is an
  // error, since paths built on it would no longer point into a project.
  function folderOf(scope: string, projectDir: string): string {
    if (scope === "global") return configDir;
    if (scope !== "project") throw new Error("scope must be 'project' or 'global'");
    if (!projectDir) throw new Error("projectDir is required");
    return projectDir;
  }

  async function fileOf(scope: unknown, projectDir: unknown): Promise<string> {
    const folder = folderOf(trimmedText(scope), pathText(projectDir));
    // Has to precede the lookups below: on a drive that does not answer, this fails with
    // `NoAnswer`, where `exists` would be left waiting.
    await assertDriveAnswers(folder);
    const { configJsonc, configJson } = opencodeConfigFilesIn(platform, folder);
    // "opencode.json" is chosen only when it stands alone. With both files or neither, the answer
    // is "opencode.jsonc", so a first write creates that one.
    return !(await exists(configJsonc)) && (await exists(configJson)) ? configJson : configJsonc;
  }

  return {
    async readOpencodeConfig(_event, scope, projectDir) {
      const path = await fileOf(scope, projectDir);
      const content = await readIfPresent(path);
      // Compared with undefined, so an empty file still counts as existing, with "" as its
      // content.
      return content === undefined ? { path, exists: false } : { path, exists: true, content };
    },

    async writeOpencodeConfig(_event, scope, projectDir, content) {
      // The engine reads no project's own configuration, so such a file would have no effect.
      if (trimmedText(scope) === "project") {
        const refusal = `${APP_IDENTITY.displayName} writes nothing into project folders.`;
        // Returned rather than thrown, and before `fileOf`, so a project write gets this answer
        // even without a folder and never touches the drive.
        return execResult(false, "", refusal);
      }
      // Only "global" gets past this call; any other scope left over makes `folderOf` throw before
      // a save is queued.
      const path = await fileOf(scope, projectDir);
      await saves.run(() => saveMemberFile(path, rawText(content)));
      return execResult(true, `Wrote ${path}`);
    },
  };
}
