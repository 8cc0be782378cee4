// What the organisation offers in the cloud, compared with what is installed.
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { readInstalledCloudPlugins } from "../agent/cloud-plugins/record.ts";
import { syncDesktopCloudResources } from "../agent/cloud-plugins/sync/compare.ts";
import {
  normalizeResourceSnapshot,
  type ResourceSnapshot,
} from "../agent/cloud-plugins/sync/snapshot.ts";
import { readDesktopCloudSyncState } from "../agent/cloud-plugins/sync/state.ts";
import { workspaceWrite } from "../core/changes/write-steps.ts";
import { invalidPayload, jsonResponse } from "../core/http/errors.ts";
import { readOmbrelayAppConfig, writeOmbrelayAppConfig } from "../core/state/settings-documents.ts";
import { ombrelayConfigPath } from "../core/workspaces/chat-folders.ts";
import type { WorkspaceNeeds } from "./needs.ts";
import type { RouteHandlers } from "./table.ts";

export function createCloudSyncRoutes(needs: WorkspaceNeeds): RouteHandlers {
  const { config, workspaceOf, resolveWorkspace } = needs;
  const syncs = createJobQueue();

  async function sync(snapshot: ResourceSnapshot) {
    const settings = await readOmbrelayAppConfig(config);
    const record = await readInstalledCloudPlugins(config);
    const synced = syncDesktopCloudResources({ settings, record, snapshot });
    await writeOmbrelayAppConfig(config, (now) => ({ ...now, desktopCloudSync: synced.state }));
    return synced;
  }

  return {
    "GET /workspace/:id/desktop-cloud-sync": async (context) => {
      await workspaceOf(context);
      return jsonResponse(readDesktopCloudSyncState(await readOmbrelayAppConfig(config)));
    },

    "POST /workspace/:id/desktop-cloud-sync": workspaceWrite(resolveWorkspace, async (context) => {
      const snapshot = normalizeResourceSnapshot((await context.readBody()).snapshot);
      if (!snapshot) throw invalidPayload("snapshot is required");
      const target = ombrelayConfigPath(context.workspace.path);
      return {
        action: "desktop_cloud_sync.update",
        approval: null,
        async change() {
          const synced = await syncs.run(() => sync(snapshot));
          const audit = { target, summary: "Updated desktop cloud sync state" };
          return { audit, reload: [], answer: () => synced };
        },
      };
    }),
  };
}
