// The workspace list as it is stored, and what a read makes of lists that older versions wrote.
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { nonBlank, textOf } from "@ombrelay/foundation/values/texts";
import {
  ombrelayRemoteWorkspaceId,
  parseOmbrelayWorkspaceIdFromUrl,
  stripOmbrelayWorkspaceMount,
} from "@ombrelay/foundation/workspaces/ids";
import type { WorkspaceEntry, WorkspaceList } from "@ombrelay/types/desktop/workspaces";

export function listOfStored(stored: unknown): WorkspaceList {
  const fields = fieldsOf(stored);
  const firstText = (...names: string[]) =>
    names.map((name) => textOf(fields[name])).find((text) => text !== undefined);
  const entries = Array.isArray(fields.workspaces) ? fields.workspaces : [];
  return {
    selectedId: firstText("selectedId", "selectedWorkspaceId", "activeId") ?? "",
    watchedId: firstText("watchedId", "watchedWorkspaceId") || null,
    activeId: firstText("activeId") ?? null,
    workspaces: entries.filter(isRecord) as WorkspaceEntry[],
  };
}

/** The ids stand under every name that some release reads them by. */
export const storedFormOf = ({ selectedId, watchedId, workspaces }: WorkspaceList) => ({
  selectedId,
  watchedId: watchedId || null,
  activeId: selectedId || null,
  workspaces,
  selectedWorkspaceId: selectedId,
  watchedWorkspaceId: watchedId ?? "",
});

/** Gives remote local-server entries their "rem_" ids, and leaves one entry of each id. */
export function repairList(list: WorkspaceList): WorkspaceList {
  const newIds = new Map<string, string>();
  // A later entry is the fresher one. It takes the earlier one's place, as in any Map.
  const byId = new Map<unknown, WorkspaceEntry>();
  for (const stored of list.workspaces) {
    const entry = reidentified(stored);
    if (stored.id && entry.id !== stored.id) newIds.set(stored.id, entry.id);
    byId.set(nonBlank(entry.id) ?? entry, entry);
  }
  return { ...withIdsReplaced(list, newIds), workspaces: [...byId.values()] };
}

/** The list with its selected and watched ids following entries that got a new id. */
export function withIdsReplaced(list: WorkspaceList, newIds: ReadonlyMap<string, string>) {
  const follow = (id: string) => newIds.get(id) ?? id;
  const { selectedId, watchedId, activeId } = list;
  return {
    ...list,
    selectedId: follow(selectedId),
    watchedId: watchedId && follow(watchedId),
    activeId: activeId && follow(activeId),
  };
}

function reidentified(entry: WorkspaceEntry): WorkspaceEntry {
  if (entry.workspaceType !== "remote" || entry.remoteType !== "ombrelay") return entry;
  const addresses = [textOf(entry.ombrelayHostUrl), textOf(entry.baseUrl)];
  const remoteId =
    nonBlank(entry.ombrelayWorkspaceId) ??
    addresses.map(parseOmbrelayWorkspaceIdFromUrl).find(Boolean);
  if (!remoteId) return entry;
  const host = addresses.map(stripOmbrelayWorkspaceMount).find(Boolean) ?? null;
  return {
    ...entry,
    id: ombrelayRemoteWorkspaceId(host ?? "", remoteId),
    baseUrl: host,
    ombrelayHostUrl: host,
    ombrelayWorkspaceId: remoteId,
  };
}
