// Imports a configuration document. The member sees first what it would change; the fingerprint of
// that list comes back with the import, which refuses when it would now change something else.
import { relative } from "node:path";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import { sortedJson } from "@ombrelay/foundation/values/sorted-json";
import type { ServerConfig } from "../../core/config/server-config.ts";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { ApiError } from "../../core/http/errors.ts";
import { planCommands, planFiles, planSkills } from "./file-changes.ts";
import { normalizeWorkspaceImportPayload } from "./payload.ts";
import { type PlannedChange, stateDigest } from "./planned-change.ts";
import { planFolderRecord, planMcpServers } from "./setting-changes.ts";

type Action = "create" | "update" | "replace" | "delete" | "unchanged";

type WorkspaceImportChange = Pick<
  PlannedChange,
  "kind" | "label" | "absolutePath" | "reload" | "make"
> & {
  action: Action;
  path: string;
  beforeDigest: string;
  afterDigest: string;
};

export type WorkspaceImportPreview = Awaited<ReturnType<typeof buildWorkspaceImportPreview>>;

/** What the import would change now. Writes nothing. */
export async function buildWorkspaceImportPreview(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  body: Record<string, unknown>,
) {
  const { mcp, record, skills, commands, files } = normalizeWorkspaceImportPayload(body);
  const planned = [
    ...(mcp ? [await planMcpServers(config, mcp)] : []),
    ...(record ? [await planFolderRecord(config, workspace, record)] : []),
    ...(skills ? await planSkills(skills) : []),
    ...(commands ? await planCommands(commands) : []),
    ...(files ? await planFiles(files) : []),
  ];
  const changes = planned.map((change) => shownIn(workspace.path, change));
  const counted = (action: Action) => changes.filter((change) => change.action === action).length;
  return {
    fingerprint: digestOf(
      sortedJson(
        changes.map(({ kind, action, path, beforeDigest, afterDigest }) => ({
          kind,
          action,
          path,
          beforeDigest,
          afterDigest,
        })),
      ),
    ),
    summary: {
      total: changes.length,
      create: counted("create"),
      update: counted("update"),
      replace: counted("replace"),
      delete: counted("delete"),
      unchanged: counted("unchanged"),
    },
    changes,
  };
}

function shownIn(project: string, planned: PlannedChange): WorkspaceImportChange {
  const { before, after, replaces, path, ...change } = planned;
  const [beforeDigest, afterDigest] = [stateDigest(before), stateDigest(after)];
  const actionOf = (): Action => {
    if (beforeDigest === afterDigest) return "unchanged";
    if (before.type === "missing") return "create";
    if (after.type === "missing") return "delete";
    return replaces ? "replace" : "update";
  };
  return {
    ...change,
    action: actionOf(),
    path: path ?? relative(project, change.absolutePath).replaceAll("\\", "/"),
    beforeDigest,
    afterDigest,
  };
}

/** The preview as the window gets it: without digests and places on this computer. */
export const publicWorkspaceImportPreview = (preview: WorkspaceImportPreview) => ({
  ...preview,
  changes: preview.changes.map(({ kind, action, label, path }) => ({ kind, action, label, path })),
});

const changedIn = ({ changes }: WorkspaceImportPreview) =>
  changes.filter(({ action }) => action !== "unchanged");

export const hasChanges = (preview: WorkspaceImportPreview) => changedIn(preview).length > 0;

export const workspaceImportPreviewApprovalPaths = (preview: WorkspaceImportPreview) => [
  ...new Set(changedIn(preview).map(({ absolutePath }) => absolutePath)),
];

/** "Import workspace config (add 2, update 1)"; "Imported" once it is done. */
export function summarizeWorkspaceImport(
  word: "Import" | "Imported",
  { summary }: WorkspaceImportPreview,
): string {
  const parts = [
    { verb: "add", count: summary.create },
    { verb: "update", count: summary.update + summary.replace },
    { verb: "remove", count: summary.delete },
  ];
  const told = parts.filter(({ count }) => count > 0).map(({ verb, count }) => `${verb} ${count}`);
  return `${word} workspace config (${told.join(", ") || "no changes"})`;
}

/** The fingerprint of the preview that the member saw; undefined when the body has none. */
export function parseWorkspaceImportPreviewFingerprint({
  previewFingerprint: given,
}: Record<string, unknown>): string | undefined {
  if (given === undefined || given === null || given === "") return undefined;
  if (typeof given === "string") return given;
  const message = "Workspace import preview fingerprint must be a string";
  throw new ApiError(400, "invalid_workspace_import_preview_fingerprint", message);
}

/**
 * Applies the preview's changes one by one, and returns what the running engine must reload. It
 * stops at the first failure, and the earlier changes stay.
 */
export async function importWorkspace(preview: WorkspaceImportPreview) {
  const changed = changedIn(preview);
  for (const { make } of changed) await make();
  return changed.flatMap(({ reload }) => reload ?? []);
}
