// The files that the agent handed over in a workspace's chats, and the previews of what a chat names.
import { join } from "node:path";
import { nonBlank } from "@ombrelay/foundation/values/texts";
import { plainWrite } from "../core/changes/write-steps.ts";
import type { ServerConfig } from "../core/config/server-config.ts";
import { readJsonObjectBody } from "../core/http/bodies.ts";
import { jsonResponse } from "../core/http/errors.ts";
import { followRename } from "../core/state/published-artifacts.ts";
import { recordArtifact, renameArtifact } from "../core/state/workspace-artifacts.ts";
import { listPresented, projectInFolder } from "../features/files/presented.ts";
import { asText, normalizeListedPath, pathNamedIn } from "../features/files/relative-path.ts";
import { resolveTargets } from "../features/files/targets.ts";
import type { WorkspaceOf } from "./needs.ts";
import type { RouteHandlers } from "./table.ts";

type Needs = { config: ServerConfig; workspaceOf: WorkspaceOf };

/**
 * Only the two routes that record something are wrapped in plainWrite. Resolving is a POST because
 * it needs a body, not because it writes.
 */
export const createPresentedFileRoutes = ({ config, workspaceOf }: Needs): RouteHandlers => ({
  "POST /workspace/:id/artifacts/resolve": async (context) => {
    const workspace = await workspaceOf(context);
    const { targets } = await readJsonObjectBody(context.request);
    return jsonResponse({ items: await resolveTargets(workspace.path, targets) });
  },

  "POST /artifacts/presented": plainWrite(async ({ readBody }) => {
    const { directory, path, title, sessionId, turnId } = await readBody();
    // This URL carries no workspace id. The folder in the body leads to the project, and its id is
    // then passed as route params, so that workspaceOf finds the workspace as it does for the
    // other routes.
    const { id } = await projectInFolder(config, asText(directory));
    const workspace = await workspaceOf({ params: { id } });
    const item = await recordArtifact(config, workspace.id, {
      path: await pathNamedIn(workspace.path, path),
      title: nonBlank(title) ?? null,
      kind: "file",
      sessionId: asText(sessionId),
      turnId: nonBlank(turnId),
    });
    return { ok: true, item };
  }),

  // Follows a rename that the member made. It renames no file.
  "POST /workspace/:id/artifacts/rename": plainWrite(async (context) => {
    const workspace = await workspaceOf(context);
    const body = await context.readBody();
    // The member's rename has already taken the file from its old path, so that path is treated as
    // text alone. The new one is resolved against the workspace folder.
    const from = normalizeListedPath(asText(body["from"]));
    const to = await pathNamedIn(workspace.path, body["to"]);
    await renameArtifact(config, workspace.id, from, to);
    // Two records follow the rename. The first keys on the workspace and its relative paths, this
    // one on absolute paths: "a.html" in /w becomes /w/a.html. If the first call throws, this one
    // doesn't run.
    await followRename(config, join(workspace.path, from), join(workspace.path, to));
    return { ok: true };
  }),

  "GET /workspace/:id/artifacts": async (context) =>
    jsonResponse({ items: await listPresented(config, await workspaceOf(context)) }),
});
