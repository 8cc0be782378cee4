// For each organisation and member: the last snapshot, and the changes that wait for the window.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { nonBlank, oneOf, textsIn } from "@ombrelay/foundation/values/texts";
import type { SettingsDocument } from "../../../core/state/settings-documents.ts";
import { listOf, mapOf, numberOf, textOrNull } from "../stored-values.ts";
import { normalizeResourceSnapshot, type ResourceSnapshot } from "./snapshot.ts";

const CHANGE_KINDS = ["new", "modified", "removed"] as const;
const RESOURCE_KINDS = ["llmProvider", "marketplace", "plugin", "configItem"] as const;

export type CloudResourceChange = {
  id: string;
  /** "new" is an installed resource without a recorded time of change. */
  kind: (typeof CHANGE_KINDS)[number];
  resourceKind: (typeof RESOURCE_KINDS)[number];
  marketplaceId?: string;
  pluginId?: string;
  previousLastUpdatedAt: string | null;
  nextLastUpdatedAt: string | null;
  queuedAt: number;
};

type DesktopCloudSyncEntry = {
  contextKey: string;
  fetchedAt: number;
  organizationId: string;
  orgMemberId: string;
  /** Oldest first. */
  pendingChanges: CloudResourceChange[];
  snapshot: ResourceSnapshot;
  teamIds: string[];
};

export type DesktopCloudSyncState = {
  entries: Record<string, DesktopCloudSyncEntry>;
  updatedAt: number;
  version: 1;
};

/** Reads as much as is valid and drops the rest. */
export function readDesktopCloudSyncState(settings: SettingsDocument): DesktopCloudSyncState {
  const { entries, updatedAt } = fieldsOf(settings.desktopCloudSync);
  return {
    entries: mapOf(entries, null, syncEntryOf),
    updatedAt: numberOf(updatedAt) ?? 0,
    version: 1,
  };
}

function syncEntryOf(fields: Record<string, unknown>, contextKey: string) {
  const snapshot = normalizeResourceSnapshot(fields.snapshot);
  if (!snapshot) return undefined;
  return {
    contextKey,
    fetchedAt: numberOf(fields.fetchedAt) ?? 0,
    organizationId: nonBlank(fields.organizationId) ?? snapshot.organizationId,
    orgMemberId: nonBlank(fields.orgMemberId) ?? snapshot.orgMemberId,
    pendingChanges: listOf(fields.pendingChanges, changeOf),
    snapshot,
    teamIds: textsIn(fields.teamIds),
  };
}

function changeOf(fields: Record<string, unknown>): CloudResourceChange | undefined {
  const id = nonBlank(fields.id);
  const kind = oneOf(CHANGE_KINDS, fields.kind);
  const resourceKind = oneOf(RESOURCE_KINDS, fields.resourceKind);
  if (!id || !kind || !resourceKind) return undefined;
  return {
    id,
    kind,
    resourceKind,
    marketplaceId: nonBlank(fields.marketplaceId),
    pluginId: nonBlank(fields.pluginId),
    previousLastUpdatedAt: textOrNull(fields.previousLastUpdatedAt),
    nextLastUpdatedAt: textOrNull(fields.nextLastUpdatedAt),
    queuedAt: numberOf(fields.queuedAt) ?? Date.now(),
  };
}
