// The member's skills. They are the same in every workspace, which only chooses the engine that
// is asked, the audit log and where the reload event goes.
import { dirname, join } from "node:path";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { textOf } from "@ombrelay/foundation/values/texts";
import { noteShownText } from "@ombrelay/skills/shown-texts";
import { readClashInputs } from "../agent/skills/clash-inputs.ts";
import { type EngineSkillItem, skillNameTaken } from "../agent/skills/offered.ts";
import { listSkillFolderPaths, readSkillFolderFiles } from "../agent/skills/shared-folder.ts";
import { readSkillFile } from "../agent/skills/skill-file.ts";
import { appSkillsDir, deleteSkillAt, renameSkillAt, upsertSkill } from "../agent/skills/store.ts";
import { listWorkspaceSkills, ownSkillShownAs } from "../agent/skills/workspace-skills.ts";
import type { ReloadTrigger } from "../core/changes/reload-events.ts";
import { readStringField, workspaceWrite } from "../core/changes/write-steps.ts";
import type { ServerConfig } from "../core/config/server-config.ts";
import { ApiError, jsonResponse } from "../core/http/errors.ts";
import type { RouteContext } from "../core/http/routing.ts";
import { renameSkillButtons } from "../core/workspaces/registry.ts";
import type { ResolveWorkspace } from "../core/workspaces/resolve.ts";
import type { ProjectReloads } from "../engine/hosting/project-reloads.ts";
import type { Rail } from "../features/rail/rail.ts";
import type { WorkspaceOf } from "./needs.ts";
import type { RouteHandlers } from "./table.ts";

type Needs = {
  config: ServerConfig;
  catalogue: Pick<Rail["catalogue"], "forget">;
  workspaceOf: WorkspaceOf;
  resolveWorkspace: ResolveWorkspace;
  reloads: Pick<ProjectReloads, "reloadBeforeWork">;
  onWorkspacesChanged(): void;
};

/**
 * The write routes return a plan: an action, what to approve, and a change() that does the work
 * and gives back the audit entry, the reload event and the answer. Delete and rename find their
 * skill before returning the plan, so an unknown name is refused before change() touches a file.
 */
export const createSkillRoutes = ({
  config,
  catalogue,
  workspaceOf,
  resolveWorkspace,
  reloads,
  onWorkspacesChanged,
}: Needs): RouteHandlers => ({
  "GET /workspace/:id/skills": async (context) => {
    const workspace = await workspaceOf(context);
    // Has to come before the listing to have an effect on it. Only the exact value 1 counts.
    if (context.url.searchParams.get("fresh") === "1") catalogue.forget();
    return jsonResponse(
      await listWorkspaceSkills({ config, reloads }, workspace, context.reloadEvents),
    );
  },

  "GET /workspace/:id/skills/:name": async (context) => {
    const workspace = await workspaceOf(context);
    const name = requiredName(context);
    const { items } = await listWorkspaceSkills(
      { config, reloads },
      workspace,
      context.reloadEvents,
    );
    // A skill of any group can be read, unlike the delete and rename routes, which take the
    // member's own alone. Where several share a name, the first listed is shown.
    const item = items.find((row) => row.name === name) ?? notFound(name);
    const content = await readSkillFile(item.path);
    // Remembers which text was shown for which file. A later save names only the skill, and this
    // is what can lead it back to the right file among several of one name.
    noteShownText(item.path, content);
    const files = context.url.searchParams.get("files");
    // The folder's files are added on request: "true" includes what readSkillFolderFiles gives,
    // "paths" just the list of paths. For any other value the spreads add nothing.
    return jsonResponse({
      item,
      content,
      ...(files === "true" && (await readSkillFolderFiles(item.path))),
      ...(files === "paths" && (await listSkillFolderPaths(item.path))),
    });
  },

  "POST /workspace/:id/skills": workspaceWrite(resolveWorkspace, async (context) => {
    const body = await context.readBody();
    // A value that is no text becomes empty here instead of being refused on the spot.
    const [name, content] = [textOf(body.name) ?? "", textOf(body.content) ?? ""];
    // An empty description counts as not given, and the answer below turns that back into an empty
    // text.
    const description = textOf(body.description) || undefined;
    const folder = appSkillsDir();
    // Another skill may have the same name.
    const shown = await ownSkillShownAs(name, config, context.workspace);
    // Without an existing file the skill goes into a folder of its own name, so "report" becomes
    // report/SKILL.md under the skills folder. This path is what the approval shows.
    const asked = shown ?? join(folder, name, "SKILL.md");
    return {
      action: "skills.upsert",
      approval: { summary: `Upsert skill ${name}`, paths: [asked] },
      async change() {
        const skill = { name, content, description };
        // The audit entry, the event and the answer use the path that the store returns, not the
        // one worked out for the approval.
        const { path, action } = await upsertSkill(folder, skill, shown);
        return {
          audit: { target: path, summary: `Upserted skill ${name}` },
          reload: [changed(name, action, path)],
          answer: () => ({ name, path, description: description ?? "" }),
        };
      },
    };
  }),

  "DELETE /workspace/:id/skills/:name": workspaceWrite(resolveWorkspace, async (context) => {
    const name = requiredName(context);
    const { items } = await listWorkspaceSkills(
      { config, reloads },
      context.workspace,
      context.reloadEvents,
    );
    // When the query has a path, it alone picks the skill; the name then serves only for the
    // summaries, the event and the answer.
    const row = listedOwnSkill(items, name, context.url.searchParams.get("path"));
    return {
      action: "skills.delete",
      approval: { summary: `Delete skill ${name}`, paths: [dirname(row.path)] },
      async change() {
        const { path } = await deleteSkillAt(appSkillsDir(), row.path);
        return {
          audit: { target: path, summary: `Deleted skill ${name}` },
          reload: [changed(name, "removed", path)],
          answer: () => ({ ok: true, name, path }),
        };
      },
    };
  }),

  "POST /workspace/:id/skills/:name/rename": workspaceWrite(resolveWorkspace, async (context) => {
    // A blank name passes this line, unlike in the delete route: a path in the body can pick the
    // skill without it.
    const name = readStringField(context.params, "name");
    const body = await context.readBody();
    const newName = readStringField(body, "name");
    const { items } = await listWorkspaceSkills(
      { config, reloads },
      context.workspace,
      context.reloadEvents,
    );
    const row = listedOwnSkill(items, name, textOf(body.path));
    // The listed skills are not the only names that count, so the clash check gets these inputs as
    // well.
    const clash = await readClashInputs(config, serverRoots({ configPath: config.configPath }));
    // The comparison ignores capitals: LETTERS is refused while a skill named letters exists.
    if (skillNameTaken(items, newName, clash)) {
      throw new ApiError(409, "skill_name_taken", `A skill is already named ${newName}`);
    }
    return {
      action: "skills.upsert",
      approval: { summary: `Rename skill ${name} to ${newName}`, paths: [row.path] },
      async change() {
        // The file comes first: if that fails, the buttons still hold the name that the file has.
        // The folder isn't moved, so row.path stays valid for the event and the answer.
        await renameSkillAt(row.path, newName);
        // Looks for the listed name rather than the one in the URL, which may differ when a path
        // picked the skill. The callback runs only when renameSkillButtons reports a change.
        if (await renameSkillButtons(config, row.name, newName)) onWorkspacesChanged();
        return {
          audit: null,
          reload: [changed(newName, "updated", row.path)],
          answer: () => ({ ok: true, name: newName, path: row.path }),
        };
      },
    };
  }),
});

function requiredName({ params }: Pick<RouteContext, "params">): string {
  const name = readStringField(params, "name");
  // Catches a name of blanks too, such as %20 in the URL.
  if (!name) throw new ApiError(400, "invalid_skill_name", "Skill name is required");
  return name;
}

/**
 * The return type never lets a call stand after ??, so the value before it is known to be present.
 */
function notFound(name: string): never {
  throw new ApiError(404, "skill_not_found", `Skill not found: ${name}`);
}

/** Only the member's own skills can be removed or renamed. A path tells apart two of one name. */
const listedOwnSkill = (items: EngineSkillItem[], name: string, path?: string | null) =>
  items.find((row) => row.group === "yours" && (path ? row.path === path : row.name === name)) ??
  notFound(name);

/**
 * Saves, deletions and renames build their reload event here. A rename passes the new name with
 * the unchanged path.
 */
const changed = (name: string, action: ReloadTrigger["action"], path: string) => ({
  reason: "skills" as const,
  trigger: { type: "skill" as const, name, action, path },
});
