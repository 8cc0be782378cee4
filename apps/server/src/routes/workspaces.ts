// Lists, changes, activates and forgets the server's workspaces.

import { resolve } from "node:path";
import { asTextList } from "@ombrelay/foundation/values/texts";
import { projectFolderKey } from "../core/added-folders/project-folders.ts";
import {
  auditChange,
  ensureWritable,
  plainWrite,
  readStringField,
  type WriteContext,
} from "../core/changes/write-steps.ts";
import type { ServerConfig } from "../core/config/server-config.ts";
import { isProject, type WorkspaceInfo } from "../core/config/workspace-info.ts";
import { resolveWorkspaceOpencodeConnection } from "../core/engine-client/addresses.ts";
import { parseOptionalBoolean, readOptionalJsonBody } from "../core/http/bodies.ts";
import { ApiError, invalidPayload, jsonResponse } from "../core/http/errors.ts";
import type { RouteHandler } from "../core/http/routing.ts";
import { verifyToken } from "../core/http/tokens.ts";
import { deleteBelongings } from "../core/workspaces/belongings.ts";
import { markMissingWorkspaces } from "../core/workspaces/registry.ts";
import type { ServedChange } from "../core/workspaces/server-file.ts";
import { writeOmbrelayRuntimeConfigFile } from "../engine/configuration/file.ts";
import type { ReloadEngine, WorkspaceOf } from "./needs.ts";
import { otherFoldersOf } from "./project-folder.ts";
import { repositoryAround, serializeWorkspace } from "./serialize-workspace.ts";
import type { RouteHandlers } from "./table.ts";
import { type ChangeWorkspaces, entryOf, placeOf, withFirst } from "./workspace-list.ts";

/**
 * What the routes need from the server. They share one config object, whose workspace list changes
 * while the server runs, so handlers read config.workspaces anew on each request instead of
 * keeping a copy.
 */
type Needs = {
  config: ServerConfig;
  workspaceOf: WorkspaceOf;
  changeWorkspaces: ChangeWorkspaces;
  reloadEngine: ReloadEngine;
  /** Called when the member has removed the project in this folder. */
  onFolderLeft(workspace: WorkspaceInfo): void;
};

/** The list is there after two seconds at most, together with its search for repositories. */
const LIST_WAIT_MS = 1750;

/** What a request changes in one entry. An undefined field is removed. */
type EntryChange = {
  fields: Partial<WorkspaceInfo>;
  audit?: { action: string; target: string; summary: string };
};

/**
 * Returns the handlers, keyed by method and path. The order of the workspace list is state: its
 * first entry is the active workspace, which the list route reports and the activate route moves.
 */
export function createWorkspaceRoutes(needs: Needs): RouteHandlers {
  const { config, workspaceOf, changeWorkspaces, reloadEngine, onFolderLeft } = needs;

  /** All projects' folders are part of the engine's permissions, which each reads at its next reload. */
  async function tellEngineOfFolders({ reloadEvents }: WriteContext) {
    // The file is written before the change is marked, so whatever reacts to the mark finds the
    // new folders in it.
    await writeOmbrelayRuntimeConfigFile(config);
    reloadEvents.markChanged();
  }

  // Builds the handler that the PATCH routes share. The plan runs first and throws on bad input,
  // so a refused request has stored nothing. Then come the list change, the engine's folders and
  // the audit, in that order, so an audit entry is written after its change has gone through.
  const changeEntry = (
    plan: (workspace: WorkspaceInfo, context: WriteContext) => Promise<EntryChange>,
  ): RouteHandler =>
    plainWrite(async (context) => {
      const workspace = await workspaceOf(context);
      const { fields, audit } = await plan(workspace, context);
      const answer = await changeWorkspaces(({ workspaces }) => {
        // The entry is looked up again in the list as it is now, because the plan has awaited in
        // the meantime and other requests may have changed the list.
        const entry = entryOf(workspaces, workspace);
        // Spreading copies undefined values too, which is how a plan clears a field: {
        // displayName: undefined } overwrites the stored name.
        const changed = { ...entry, ...fields };
        return { workspaces: workspaces.map((one) => (one === entry ? changed : one)) };
      });
      // This tests for the key, not its value: emptying the list gives extraFolders as undefined,
      // and the engine has to hear of that as well.
      if ("extraFolders" in fields) await tellEngineOfFolders(context);
      if (audit) await auditChange(context, workspace, audit);
      return answer;
    });

  return {
    "GET /workspaces": async ({ request }) => {
      // The wait is capped at 1750 ms, which leaves 250 of the two seconds for serializing the
      // entries below.
      await markMissingWorkspaces(config.workspaces, undefined, LIST_WAIT_MS);
      // A request without the right host token still gets the list. The result is handed to the
      // serializer, which the route for a single workspace calls without it.
      const isHost = verifyToken(request.headers.get("x-ombrelay-host-token"), config.hostToken);
      const items = await Promise.all(
        config.workspaces.map((workspace) =>
          serializeWorkspace(workspace, config.scratchRoot, isHost),
        ),
      );
      return jsonResponse({ items, workspaces: items, activeId: items[0]?.id ?? null });
    },
    "GET /w/:id/workspaces": async (context) => {
      const workspace = await workspaceOf(context);
      const items = [await serializeWorkspace(workspace, config.scratchRoot)];
      return jsonResponse({ items, activeId: workspace.id });
    },

    "PATCH /workspaces/:id/display-name": changeEntry(async (workspace, { readBody }) => {
      // An empty name clears displayName but leaves name as it was, while "Site" sets both. The
      // summary then ends without the "to" part.
      const name = readStringField(await readBody(), "displayName");
      const summary = `Updated workspace display name${name && ` to ${name}`}`;
      return {
        fields: name ? { displayName: name, name } : { displayName: undefined },
        audit: { action: "workspace.rename", target: placeOf(workspace), summary },
      };
    }),

    "PATCH /workspaces/:id/folders": changeEntry(async (workspace, { readBody }) => {
      assertProject(workspace, "folders");
      const asked = asTextList((await readBody())["extraFolders"]);
      // A value that gives no list fails here together with a list that has a blank item, such as
      // ["/a", " "]. An empty list passes and removes the field further down.
      if (!asked?.every((folder) => folder.trim())) {
        throw invalidPayload("extraFolders must be a list of folder paths");
      }
      const extraFolders = await otherFoldersOf(workspace, asked, config);
      const repository = await repositoryAround(workspace);
      // Without a repository this is falsy for every folder. Otherwise the folders are compared by
      // key, not by their text.
      const isRepository = (folder: string) =>
        repository && projectFolderKey(folder) === projectFolderKey(repository.root);
      const summary = `Set the project's other folders (${extraFolders.length})`;
      return {
        fields: {
          extraFolders: extraFolders.length > 0 ? extraFolders : undefined,
          // Adding the repository settles the note about it for good.
          ...(extraFolders.some(isRepository) && { repositoryNoteDismissed: true }),
        },
        audit: { action: "workspace.folders", target: workspace.path, summary },
      };
    }),

    "PATCH /workspaces/:id/skill-buttons": changeEntry(async (workspace, { readBody }) => {
      assertProject(workspace, "skill buttons");
      const names = asTextList((await readBody())["skillButtons"]);
      if (!names) throw invalidPayload("skillButtons must be a list of skill names");
      if (!names.every((name) => /^[A-Za-z0-9_-]{1,64}$/.test(name))) {
        const message = "A skill name is letters, digits, - and _ (1-64 characters)";
        throw new ApiError(400, "invalid_skill_name", message);
      }
      // A set drops repeats, so ["a", "b", "a"] has size 2 against length 3 and is refused.
      if (new Set(names).size < names.length) throw invalidPayload("A skill can be a button once");
      return { fields: { skillButtons: names.length > 0 ? names : undefined } };
    }),

    "PATCH /workspaces/:id/repository-note": changeEntry(async (workspace, { readBody }) => {
      assertProject(workspace, "a folder");
      const { dismissed } = await readBody();
      if (typeof dismissed !== "boolean") throw invalidPayload("dismissed must be true or false");
      // False is stored as no field at all, so an entry has either true or nothing here.
      return { fields: { repositoryNoteDismissed: dismissed || undefined } };
    }),

    "POST /workspaces/:id/activate": async (context) => {
      const workspace = await workspaceOf(context);
      const { request, url } = context;
      // The query parameter wins when it is present, even as false, and the body is then not read.
      // In the body, nothing but a literal true counts.
      const persist =
        parseOptionalBoolean(url.searchParams.get("persist"), "persist") ??
        (await readOptionalJsonBody(request))["persist"] === true;
      // This route is not wrapped in plainWrite, so it checks for itself, and just when the change
      // is to be stored. Switching in memory stays possible on a read-only server.
      if (persist) ensureWritable(config);
      // This has to be read before the list is reordered. Afterwards the workspace is first in any
      // case, and the engine would not be reloaded.
      const isActive = config.workspaces[0]?.id === workspace.id;
      const activate: ServedChange = ({ workspaces }) => ({
        workspaces: withFirst(workspaces, entryOf(workspaces, workspace)),
      });
      const persisted = persist && (await changeWorkspaces(activate)).persisted;
      // Without persist, the same change is applied straight to the shared config. It returns
      // nothing but workspaces, so the other settings stay as they are.
      if (!persist) Object.assign(config, activate(config));
      const audit = { action: "workspace.activate", target: "workspace" };
      await auditChange(context, workspace, { ...audit, summary: "Switched active workspace" });
      const hasEngine = resolveWorkspaceOpencodeConnection(config, workspace).baseUrl !== "";
      if (!isActive && hasEngine && workspace.workspaceType !== "remote") {
        await reloadEngine(workspace);
      }
      const shown = await serializeWorkspace(workspace, config.scratchRoot);
      return jsonResponse({ activeId: workspace.id, workspace: shown, persisted });
    },

    "DELETE /workspaces/:id": plainWrite(async (context) => {
      const workspace = await workspaceOf(context);
      let deleted = false;
      const answer = await changeWorkspaces(({ workspaces, authorizedRoots }) => {
        const left = workspaces.filter(({ id }) => id !== workspace.id);
        deleted = left.length < workspaces.length;
        // Decides which authorized roots stay. Removing the project /a/b drops the root /a/b, also
        // when written /a/b/, but keeps /a, which may cover other projects. A remote workspace
        // takes no root with it.
        const isBroader = (root: string) =>
          !isProject(workspace) || resolve(root) !== workspace.path;
        return { workspaces: left, authorizedRoots: authorizedRoots.filter(isBroader) };
      });
      // Belongings go after the entry has left the list, so a list change that throws leaves them
      // in place. If the entry was already gone, there is nothing to clear and the answer says
      // deleted: false.
      if (deleted) {
        await deleteBelongings(config, workspace, onFolderLeft);
        await tellEngineOfFolders(context);
      }
      await auditChange(context, workspace, {
        action: "workspace.delete",
        target: "workspace",
        summary: "Deleted workspace from Ombrelay server",
      });
      return { ok: true, deleted, ...answer, items: answer.workspaces };
    }),
  };
}

/**
 * Throws for a remote workspace. An entry without a workspaceType passes as a project.
 */
function assertProject({ workspaceType }: WorkspaceInfo, has: string) {
  if (workspaceType !== "remote") return;
  throw invalidPayload(`Only a project on this computer has ${has}`);
}
