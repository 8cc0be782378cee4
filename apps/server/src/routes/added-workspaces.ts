// Adds a workspace: a folder of this computer, or a workspace on another one.
import { basename, resolve } from "node:path";
import { exists, givenPath } from "@ombrelay/foundation/files/look-up";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { pathTextOf } from "@ombrelay/foundation/values/texts";
import { defaultWorkspaceOmbrelayConfig } from "@ombrelay/foundation/workspaces/folder-record";
import { findProjectOfFolder, workspaceIdForPath } from "@ombrelay/foundation/workspaces/ids";
import { largerRepositoryOf } from "../core/added-folders/project-folders.ts";
import { auditLogPath } from "../core/changes/audit-log.ts";
import { auditChange, plainWrite, readStringField } from "../core/changes/write-steps.ts";
import type { ServerConfig } from "../core/config/server-config.ts";
import { isProject } from "../core/config/workspace-info.ts";
import { readJsonBody } from "../core/http/bodies.ts";
import { invalidPayload, jsonResponse } from "../core/http/errors.ts";
import { seedOmbrelayWorkspaceConfigIfEmpty } from "../core/state/settings-documents.ts";
import {
  assertFolder,
  prepareProjectFolder,
  realFolderPath,
  refusePlenvoFolders,
} from "./project-folder.ts";
import { remoteWorkspaceOf } from "./remote-workspace.ts";
import type { RouteHandlers } from "./table.ts";
import { type ChangeWorkspaces, placeOf, withFirst } from "./workspace-list.ts";

type Needs = { config: ServerConfig; changeWorkspaces: ChangeWorkspaces };

/**
 * The local route finishes its checks before it creates anything. Then it settles which id and
 * path the project has, and writes the settings, the workspace list and the audit log in that
 * order.
 */
export const createAddedWorkspaceRoutes = ({ config, changeWorkspaces }: Needs): RouteHandlers => ({
  "POST /workspaces/local": plainWrite(async (context) => {
    const body = await context.readBody();
    const folderPath = folderPathIn(body);
    // For "/home/me/Clients " the name becomes "Clients", while the path keeps its blank. The last
    // fallback serves a path without a base name, such as "/".
    const name = readStringField(body, "name") || basename(folderPath).trim() || "Workspace";
    const preset = readStringField(body, "preset") || "starter";
    const folder = await realFolderPath(folderPath);
    // Has to come before prepareProjectFolder, or a refused folder would already have been made.
    await refusePlenvoFolders(config, folder);
    // A check ends here and leaves nothing behind. Only the boolean counts: the text "true" would
    // go on and add the folder.
    if (body["check"] === true) {
      await assertFolder(folder, { writable: true });
      return { ok: true };
    }

    await prepareProjectFolder(folder);
    // A folder that is a project already keeps its id and path, and what the member set on it.
    const held =
      (await findProjectOfFolder(config.workspaces.filter(isProject), folder)) ??
      (await removedProjectAt(folderPath));
    // When a project's folder was moved and a link left in its place, folder is the new real path,
    // but held has the old id and path. An id made from folder would start a second project.
    const { id, path } = held ?? { id: workspaceIdForPath(folder), path: folder };
    const settings = defaultWorkspaceOmbrelayConfig(path, preset);
    await seedOmbrelayWorkspaceConfigIfEmpty(config, id, settings);

    // The undefined value overrides a missing mark that the known entry may carry, since the
    // folder is there now.
    const place = { id, path, preset, workspaceType: "local", missing: undefined };
    const answer = await changeWorkspaces(({ workspaces, authorizedRoots }) => {
      const known = workspaces.find((one) => one.id === id);
      // Only an exact match counts, so a folder below an authorized root still gets an entry of
      // its own.
      const isServed = authorizedRoots.some((root) => resolve(root) === path);
      // Later spreads win. A stored name "Mine" beats "New" from the body, but the preset, path
      // and engine of this call replace the stored ones.
      return {
        workspaces: withFirst(workspaces, { name, ...known, ...place, ...engineOfServer(config) }),
        authorizedRoots: isServed ? authorizedRoots : [...authorizedRoots, path],
      };
    });
    const summary = `Created workspace ${name}`;
    await auditChange(context, { id, path }, { action: "workspace.create", target: path, summary });
    return jsonResponse({ ...answer, activeId: id }, 201);
  }),

  "POST /workspaces/local/repository": async ({ request }) => {
    const path = await realFolderPath(folderPathIn(await readJsonBody(request)));
    await assertFolder(path);
    // JSON drops undefined, so null keeps the field in the answer.
    return jsonResponse({ largerRepository: (await largerRepositoryOf(path)) ?? null });
  },

  "POST /workspaces/remote": plainWrite(async (context) => {
    const workspace = await remoteWorkspaceOf(await context.readBody());
    // The roots are left out, since a remote workspace adds no folder of this computer.
    const answer = await changeWorkspaces(({ workspaces }) => ({
      workspaces: withFirst(workspaces, workspace),
    }));
    await auditChange(context, workspace, {
      action: "workspace.create",
      target: placeOf(workspace),
      summary: `Created remote workspace ${workspace.name}`,
    });
    return jsonResponse({ ...answer, activeId: workspace.id }, 201);
  }),
});

/**
 * Both local routes read the folder here, so a blank or absent one gets the same refusal from
 * each.
 */
function folderPathIn(body: unknown): string {
  const folderPath = pathTextOf(fieldsOf(body)["folderPath"]);
  if (!folderPath) throw invalidPayload("folderPath is required");
  return folderPath;
}

/**
 * The chats of a removed project are kept under its path. When its folder was moved, a link can stand
 * there by now. Its audit log stays and tells of the removal.
 */
async function removedProjectAt(folderPath: string) {
  // The typed path is used rather than the real one, which would follow the link to the moved
  // folder and miss the log under the old id.
  const path = await givenPath(resolve(folderPath));
  const id = workspaceIdForPath(path);
  // Without a log no project was removed here, and undefined lets the caller make a new id.
  return (await exists(auditLogPath(id))) ? { id, path } : undefined;
}

/** A new project is served by the server's own engine. */
const engineOfServer = ({ opencodeBaseUrl, opencodeUsername, opencodePassword }: ServerConfig) =>
  opencodeBaseUrl ? { baseUrl: opencodeBaseUrl, opencodeUsername, opencodePassword } : {};
