// A workspace on another computer: an engine there, or a workspace of that computer's local server.

import { withBoundedBody } from "@ombrelay/foundation/async/bounded-read";
import {
  ombrelayRemoteWorkspaceId,
  parseOmbrelayWorkspaceIdFromUrl,
  stripOmbrelayWorkspaceMount,
  workspaceIdForRemote,
} from "@ombrelay/foundation/workspaces/ids";
import {
  DISCOVERY_LIMIT_MS,
  discoveryRequest,
  ombrelayWorkspaceDisplayName,
  selectOmbrelayWorkspaceForConnection,
} from "@ombrelay/foundation/workspaces/remote-choice";
import { readStringField } from "../core/changes/write-steps.ts";
import type { WorkspaceInfo } from "../core/config/workspace-info.ts";
import { ApiError, invalidPayload } from "../core/http/errors.ts";
import { externalFetch } from "../core/http/outbound.ts";

/** The entry that a request describes. Another local server is asked when its id isn't given. */
export async function remoteWorkspaceOf(body: Record<string, unknown>): Promise<WorkspaceInfo> {
  // An empty field becomes undefined, because the ?? chains below would stop at an empty string.
  const text = (field: string) => readStringField(body, field) || undefined;
  const baseUrl = text("baseUrl");
  if (!baseUrl) throw invalidPayload("baseUrl is required");
  if (!/^https?:\/\//i.test(baseUrl)) {
    throw invalidPayload("baseUrl must start with http:// or https://");
  }

  const directory = text("directory");
  const displayName = text("displayName");
  const ombrelayToken = text("ombrelayToken");
  // Shared by both kinds of entry. Without a directory the path is an empty string, while
  // directory itself stays undefined.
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
  // An engine is never asked anything: its id comes from the address and the folder alone.
  if (text("remoteType") === "opencode") {
    const id = workspaceIdForRemote(baseUrl, directory);
    const name = displayName ?? "Remote workspace";
    return { id, name, ...described, remoteType: "opencode", baseUrl };
  }

  const givenHost = text("ombrelayHostUrl");
  const hostUrl = stripOmbrelayWorkspaceMount(givenHost ?? baseUrl) ?? baseUrl;
  // The explicit field wins, then an id in the host address, then one in baseUrl. Only when all
  // three are missing is the other server asked.
  const remoteId =
    text("ombrelayWorkspaceId") ??
    parseOmbrelayWorkspaceIdFromUrl(givenHost) ??
    parseOmbrelayWorkspaceIdFromUrl(baseUrl);
  // A given id is taken as it is, without checking that the workspace exists. Its name may then be
  // undefined, and the entry falls back to "Remote workspace".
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
  const { address, headers } = discoveryRequest(hostUrl, { token, hostToken });
  const answer = await askForWorkspaces(address, headers);
  // The answer is still unchecked JSON, so a choice without a readable id is treated as no match.
  const chosen = selectOmbrelayWorkspaceForConnection(answer, directory);
  const id = readStringField(chosen, "id");
  if (id) return { id, name: ombrelayWorkspaceDisplayName(chosen) };
  const message = directory
    ? `Ombrelay server has no workspace matching ${directory}.`
    : "Ombrelay server returned no workspaces.";
  throw new ApiError(400, "ombrelay_workspace_not_found", message);
}

async function askForWorkspaces(
  address: string,
  headers: Record<string, string>,
): Promise<unknown> {
  // Every failed discovery gets the same status and code; only the message and the details tell
  // them apart.
  const refusal = (why: string, ...rest: [details?: object, options?: ErrorOptions]) => {
    const message = `Ombrelay workspace discovery failed${why}`;
    return new ApiError(502, "ombrelay_workspace_discovery_failed", message, ...rest);
  };
  let response: Response;
  try {
    const signal = AbortSignal.timeout(DISCOVERY_LIMIT_MS);
    response = await externalFetch(address, { headers, signal });
    // The await keeps the reading of the body inside the try. Without it, an answer that is too
    // long or isn't JSON would reject past the catch and lose its 502.
    if (response.ok) return await withBoundedBody(response).json();
  } catch (error) {
    throw refusal("", { error: String(error) }, { cause: error });
  }
  // Thrown outside the try, so the catch can't wrap it a second time. A wrong token gives " (401
  // Unauthorized)"; an empty status text becomes "HTTP error".
  throw refusal(` (${response.status} ${response.statusText || "HTTP error"})`);
}
