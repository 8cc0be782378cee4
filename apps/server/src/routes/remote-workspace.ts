// A workspace on another computer: an engine there, or a workspace of that computer's local server.
import { isPlainObject } from "@ombrelay/foundation/values/plain-object";
import { readStringField } from "../core/changes/write-steps.ts";
import type { WorkspaceInfo } from "../core/config/workspace-info.ts";
import { ApiError, invalidPayload } from "../core/http/errors.ts";
import { externalFetch } from "../core/http/outbound.ts";
import {
  ombrelayRemoteWorkspaceId,
  parseOmbrelayWorkspaceIdFromUrl,
  stripOmbrelayWorkspaceMount,
  workspaceIdForRemote,
} from "../core/workspaces/ids.ts";

/** The entry that a request describes. Another local server is asked when its id isn't given. */
export async function remoteWorkspaceOf(body: Record<string, unknown>): Promise<WorkspaceInfo> {
  const text = (field: string) => readStringField(body, field) || undefined;
  const baseUrl = text("baseUrl");
  if (!baseUrl) throw invalidPayload("baseUrl is required");
  if (!/^https?:\/\//i.test(baseUrl)) {
    throw invalidPayload("baseUrl must start with http:// or https://");
  }

  const directory = text("directory");
  const displayName = text("displayName");
  const ombrelayToken = text("ombrelayToken");
  const described = {
    path: directory ?? "",
    preset: "remote",
    workspaceType: "remote",
    directory,
    displayName,
    ombrelayToken,
    sandboxBackend: text("sandboxBackend"),
    sandboxRunId: text("sandboxRunId"),
    sandboxContainerName: text("sandboxContainerName"),
  };
  if (text("remoteType") === "opencode") {
    const id = workspaceIdForRemote(baseUrl, directory);
    const name = displayName ?? "Remote workspace";
    return { id, name, ...described, remoteType: "opencode", baseUrl };
  }

  const givenHost = text("ombrelayHostUrl");
  const hostUrl = stripOmbrelayWorkspaceMount(givenHost ?? baseUrl) ?? baseUrl;
  const remoteId =
    text("ombrelayWorkspaceId") ??
    parseOmbrelayWorkspaceIdFromUrl(givenHost) ??
    parseOmbrelayWorkspaceIdFromUrl(baseUrl);
  const remote = remoteId
    ? { id: remoteId, name: text("ombrelayWorkspaceName") }
    : await discoverWorkspace(hostUrl, {
        directory,
        token: ombrelayToken,
        hostToken: text("ombrelayHostToken"),
      });
  return {
    id: ombrelayRemoteWorkspaceId(hostUrl, remote.id),
    name: displayName ?? remote.name ?? "Remote workspace",
    ...described,
    remoteType: "ombrelay",
    baseUrl: hostUrl,
    ombrelayHostUrl: hostUrl,
    ombrelayWorkspaceId: remote.id,
    ombrelayWorkspaceName: remote.name,
  };
}

type Question = { directory?: string; token?: string; hostToken?: string };

async function discoverWorkspace(hostUrl: string, { directory, token, hostToken }: Question) {
  const headers = new Headers();
  if (token) headers.set("Authorization", `Bearer ${token}`);
  if (hostToken) headers.set("X-Ombrelay-Host-Token", hostToken);
  const answer = await askForWorkspaces(`${hostUrl.replace(/\/+$/, "")}/workspaces`, headers);
  const chosen = selectOmbrelayWorkspaceForConnection(answer, directory);
  const id = readStringField(chosen, "id");
  if (id) return { id, name: ombrelayWorkspaceDisplayName(chosen) };
  const message = directory
    ? `Ombrelay server has no workspace matching ${directory}.`
    : "Ombrelay server returned no workspaces.";
  throw new ApiError(400, "ombrelay_workspace_not_found", message);
}

const DISCOVERY_LIMIT_MS = 8000;

async function askForWorkspaces(address: string, headers: Headers): Promise<unknown> {
  const refusal = (why: string, ...rest: [details?: object, options?: ErrorOptions]) => {
    const message = `Ombrelay workspace discovery failed${why}`;
    return new ApiError(502, "ombrelay_workspace_discovery_failed", message, ...rest);
  };
  let response: Response;
  try {
    const signal = AbortSignal.timeout(DISCOVERY_LIMIT_MS);
    response = await externalFetch(address, { headers, signal });
    if (response.ok) return await response.json();
  } catch (error) {
    throw refusal("", { error: String(error) }, { cause: error });
  }
  throw refusal(` (${response.status} ${response.statusText || "HTTP error"})`);
}

/** The workspace in another local server's list that is meant: the one of the folder, else the active one. */
export function selectOmbrelayWorkspaceForConnection(answer: unknown, directory?: string) {
  if (!isPlainObject(answer)) return undefined;
  const { items, workspaces, activeId } = answer;
  const list = [items, workspaces].find(Array.isArray)?.filter(isPlainObject) ?? [];
  if (!directory) return list.find(({ id }) => id && id === activeId) ?? list[0];
  return list.find((workspace) =>
    [
      readStringField(workspace, "directory"),
      readStringField(workspace, "path"),
      readStringField(workspace["opencode"], "directory"),
    ].some((place) => place !== "" && comparable(place) === comparable(directory)),
  );
}

/** Another computer's folder may be written with either separator. */
const comparable = (folder: string) => folder.trim().replaceAll("\\", "/").replace(/\/+$/, "");

const ombrelayWorkspaceDisplayName = (workspace: unknown) =>
  ["displayName", "ombrelayWorkspaceName", "name", "id"]
    .map((field) => readStringField(workspace, field))
    .find(Boolean);
