// Exports a project's configuration, and imports one after the member has seen what it changes.
import { workspaceWrite } from "../core/changes/write-steps.ts";
import { readJsonObjectBody } from "../core/http/bodies.ts";
import { jsonResponse } from "../core/http/errors.ts";
import {
  exportWorkspace,
  parseWorkspaceExportSensitiveMode,
} from "../features/project-transfer/export.ts";
import {
  buildWorkspaceImportPreview,
  hasChanges,
  importWorkspace,
  parseWorkspaceImportPreviewFingerprint,
  publicWorkspaceImportPreview,
  summarizeWorkspaceImport,
  type WorkspaceImportPreview,
  workspaceImportPreviewApprovalPaths,
} from "../features/project-transfer/import.ts";
import type { WorkspaceNeeds } from "./needs.ts";
import type { RouteHandlers } from "./table.ts";

export const createProjectTransferRoutes = ({
  config,
  workspaceOf,
  resolveWorkspace,
}: WorkspaceNeeds): RouteHandlers => ({
  "GET /workspace/:id/export": async (context) => {
    const workspace = await workspaceOf(context);
    // Called for its refusal: an unknown mode ends the request before anything is exported.
    parseWorkspaceExportSensitiveMode(context.url.searchParams.get("sensitive"));
    return jsonResponse(await exportWorkspace(config, workspace));
  },

  // It only reads, so it works on a read-only server and for a viewer.
  "POST /workspace/:id/import/preview": async (context) => {
    const workspace = await workspaceOf(context);
    const body = await readJsonObjectBody(context.request);
    const preview = await buildWorkspaceImportPreview(config, workspace, body);
    // The full preview holds absolute paths and digests for the import's own use, and the client
    // gets the public form.
    return jsonResponse(publicWorkspaceImportPreview(preview));
  },

  "POST /workspace/:id/import": workspaceWrite(
    resolveWorkspace,
    async ({ workspace, readBody }) => {
      const body = await readBody();
      const seen = parseWorkspaceImportPreviewFingerprint(body);
      // The preview is built again from the body, so what a client claims about the changes isn't
      // relied on. Its fingerprint serves for comparison only.
      const preview = await buildWorkspaceImportPreview(config, workspace, body);
      // The order of these checks decides the answer. An outdated fingerprint is refused even if
      // nothing would change. Without a fingerprint, an import with no changes succeeds, and one
      // with changes gets a 409 that carries the preview.
      if (seen && seen !== preview.fingerprint) return staleAnswer(preview);
      if (!hasChanges(preview)) return jsonResponse(doneAnswer(preview));
      if (!seen) {
        const message = "Review this import preview before applying workspace changes.";
        return previewAnswer("workspace_import_preview_required", message, preview);
      }
      return {
        action: "config.import",
        approval: {
          summary: summarizeWorkspaceImport("Import", preview),
          paths: workspaceImportPreviewApprovalPaths(preview),
        },
        // Runs once the import is allowed.
        async change() {
          // The member may have taken minutes to allow it.
          const latest = await buildWorkspaceImportPreview(config, workspace, body);
          // A file may have appeared meanwhile, which turns an approved "add" into an update. The
          // fingerprints then differ, and the import stops before its first write. The preview
          // that is compared here is also the one that is applied.
          if (latest.fingerprint !== seen) return staleAnswer(latest);
          const reload = await importWorkspace(latest);
          const summary = summarizeWorkspaceImport("Imported", latest);
          return {
            audit: { target: "workspace", summary },
            reload,
            // This preview dates from before the write, so its changes tell the client what was
            // done. One built now would show them as unchanged.
            answer: () => doneAnswer(latest),
          };
        },
      };
    },
  ),
});

const doneAnswer = (preview: WorkspaceImportPreview) => ({
  ok: true,
  preview: publicWorkspaceImportPreview(preview),
});

/** An error response that carries the preview for the member to review. */
const previewAnswer = (code: string, message: string, preview: WorkspaceImportPreview) =>
  jsonResponse({ ok: false, code, message, preview: publicWorkspaceImportPreview(preview) }, 409);

/**
 * Used both before the approval and after it, so a client handles the two cases alike: it shows
 * the new preview and sends that fingerprint.
 */
const staleAnswer = (preview: WorkspaceImportPreview) =>
  previewAnswer(
    "workspace_import_preview_stale",
    "Workspace changed after this import was previewed. Review the latest preview before importing.",
    preview,
  );
