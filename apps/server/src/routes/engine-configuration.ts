// The engine's configuration for the settings page, and the member's own engine configuration file,
// which the engine never reads.
import { mkdir, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { textOf } from "@ombrelay/foundation/values/texts";
import { workspaceWrite } from "../core/changes/write-steps.ts";
import { isProject } from "../core/config/workspace-info.ts";
import { isMemberRequest } from "../core/desktop-slots/member-request.ts";
import { ApiError, invalidPayload, jsonResponse } from "../core/http/errors.ts";
import { readRawOpencodeConfig } from "../core/workspaces/chat-folders.ts";
import {
  assertGlobalOpencodeConfigAllowed,
  normalizeOpencodeScope,
  resolveOpencodeConfigFilePath,
} from "../core/workspaces/resolve.ts";
import {
  redactConfigSecrets,
  redactConfigSecretsDeep,
} from "../engine/configuration/secret-masking.ts";
import { describeEngineConfiguration } from "../engine/hosting/configuration-view.ts";
import type { WorkspaceNeeds } from "./needs.ts";
import type { RouteHandlers } from "./table.ts";

/**
 * Both reads answer directly. The write returns a plan to workspaceWrite, which keeps the check of
 * the input apart from the change itself.
 */
export const createEngineConfigurationRoutes = ({
  config,
  workspaceOf,
  resolveWorkspace,
}: WorkspaceNeeds): RouteHandlers => ({
  "GET /workspace/:id/runtime-config": async (context) => {
    // The result isn't used, since the view describes the whole server's configuration. The call
    // is here so that a failed lookup ends the request.
    await workspaceOf(context);
    // The agent's shell has a client token too, so only the window gets the lighter mask.
    const mask = isMemberRequest(context.request) ? redactConfigSecrets : redactConfigSecretsDeep;
    return jsonResponse(await describeEngineConfiguration(config, mask));
  },

  "GET /workspace/:id/opencode-config": async (context) => {
    const workspace = await workspaceOf(context);
    const scope = normalizeOpencodeScope(context.url.searchParams.get("scope"));
    // Must come before the file is read: it gets the request so that it can refuse a global read
    // that doesn't come from the window.
    assertGlobalOpencodeConfigAllowed(scope, context.request);
    if (scope === "global") {
      const path = await resolveOpencodeConfigFilePath(scope, "");
      return jsonResponse({ path, ...(await readRawOpencodeConfig(path)) });
    }
    // The names of another computer's files can't be looked up here.
    const path = isProject(workspace)
      ? await resolveOpencodeConfigFilePath(scope, workspace.path)
      : `${workspace.path}/opencode.jsonc`;
    // A fixed answer, given without looking at the disk, even where the folder does hold such a
    // file.
    return jsonResponse({ path, exists: false, content: null });
  },

  "POST /workspace/:id/opencode-config": workspaceWrite(
    resolveWorkspace,
    async ({ workspace, readBody }) => {
      const { scope: asked, content } = await readBody();
      const scope = normalizeOpencodeScope(textOf(asked));
      // Tested before the scope, so content that isn't text gets the same refusal for either
      // scope.
      if (typeof content !== "string") {
        throw invalidPayload("content must be a string");
      }
      // A request that names no scope ends here too, as it counts as one for the project.
      if (scope === "project") {
        const message =
          "Brivane Plenvo writes nothing into project folders, and its agent does not read a folder's own OpenCode config.";
        throw new ApiError(409, "project_config_not_written", message);
      }
      const path = await resolveOpencodeConfigFilePath(scope, workspace.path);
      // Only describes the write, with the path that the approval is about. The file is touched in
      // change alone.
      return {
        action: "config.global.write",
        approval: { summary: "Write global OpenCode config", paths: [path] },
        async change() {
          // Ends the file with a line break without doubling one: "{}" is stored with a break
          // added, and a text that already ends in one stays as it is.
          const text = content.endsWith("\n") ? content : `${content}\n`;
          // The same text isn't written again, which leaves the file's time alone. A missing file
          // reads as null, so it differs from any text and gets written.
          if ((await readRawOpencodeConfig(path)).content !== text) {
            // Creates missing parent folders and accepts those that exist.
            await mkdir(dirname(path), { recursive: true });
            // Written in place: the member may have made it a link or restricted its permissions.
            await writeFile(path, text, { flush: true });
          }
          return {
            audit: { target: path, summary: "Updated global OpenCode config" },
            reload: [],
            // Shaped like the result of a finished command, with 0 for success.
            answer: () => ({ ok: true, status: 0, stdout: `Wrote ${path}`, stderr: "" }),
          };
        },
      };
    },
  ),
});
