// Workspaces on other computers: an engine there, or a workspace of that computer's local server.
// The desktop only stores them; the window connects.
import { withBoundedBody } from "@ombrelay/foundation/async/bounded-read";
import { APP_IDENTITY } from "@ombrelay/foundation/build/build-identity";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { nonBlank } from "@ombrelay/foundation/values/texts";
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
import type { WorkspaceEntry, WorkspaceList } from "@ombrelay/types/desktop/workspaces";
import { trimmedText } from "../bridge/arguments.ts";
import { buildEntry } from "./entries.ts";
import type { ListFile } from "./list-file.ts";
import { withIdsReplaced } from "./list-form.ts";
import { requiredText } from "./required-text.ts";

/**
 * Values as the page sent them or the list stored them, of unchecked types, so they are read
 * through helpers such as nonBlank.
 */
type Fields = Record<string, unknown>;

/** The desktop runtime's fetch, which knows the system's proxy and certificates. */
export type InternetFetch = (address: string, init: RequestInit) => Promise<Response>;

export function createRemoteWorkspaces({ list, fetch }: { list: ListFile; fetch: InternetFetch }) {
  // Returns the server's answer unchecked. It throws one error when there is no readable answer,
  // and another, with the status, when the server refuses.
  async function fetchOmbrelayWorkspaceList(hostUrl: string, fields: Fields): Promise<unknown> {
    const credentials = { token: fields.ombrelayToken, hostToken: fields.ombrelayHostToken };
    const { address, headers } = discoveryRequest(hostUrl, credentials);
    const signal = AbortSignal.timeout(DISCOVERY_LIMIT_MS);
    // The tokens travel in the headers, so cookies stay out. Nothing may come from a cache:
    // assertIdIsFree takes an answer as proof that the server is still there.
    const init = { headers, signal, credentials: "omit", cache: "no-store" } as const;
    const { displayName } = APP_IDENTITY;
    let response: Response;
    try {
      response = withBoundedBody(await fetch(address, init));
      // The await matters: without it a body that isn't JSON would reject outside this try and
      // miss the message below.
      if (response.ok) return await response.json();
    } catch (cause) {
      throw new Error(`${displayName} could not read the workspaces of ${hostUrl}`, { cause });
    }
    const status = `${response.status} ${response.statusText || "HTTP error"}`;
    // A refusal may come with a page that isn't JSON. That must not hide the status, so a failed
    // parse just leaves the cause empty.
    const refusal = fieldsOf(await response.json().catch(() => undefined));
    throw new Error(`${displayName} workspace discovery failed (${status})`, {
      cause: nonBlank(refusal.message),
    });
  }

  async function discoverOmbrelayWorkspace(hostUrl: string, fields: Fields) {
    const directory = nonBlank(fields.directory);
    const answer = await fetchOmbrelayWorkspaceList(hostUrl, fields);
    const chosen = selectOmbrelayWorkspaceForConnection(answer, directory);
    // A chosen item without a usable id ends in the same error as no item at all.
    const id = trimmedText(chosen?.id);
    if (id) return { id, name: ombrelayWorkspaceDisplayName(chosen) };
    const lack = directory ? `has no workspace matching ${directory}` : "returned no workspaces";
    throw new Error(`${APP_IDENTITY.displayName} server ${lack}.`);
  }

  /** The fields that name a remote local server's workspace. Without an id the server is asked. */
  async function serverWorkspaceOf(fields: Fields, knownId: string | undefined) {
    const address = nonBlank(fields.ombrelayHostUrl) ?? trimmedText(fields.baseUrl);
    const hostUrl = stripOmbrelayWorkspaceMount(address) ?? address;
    // With a known id no request is made, and the name is whatever the fields already hold.
    const remote = knownId
      ? { id: knownId, name: fields.ombrelayWorkspaceName }
      : await discoverOmbrelayWorkspace(hostUrl, fields);
    return {
      id: ombrelayRemoteWorkspaceId(hostUrl, remote.id),
      remoteType: "ombrelay",
      baseUrl: hostUrl,
      directory: nonBlank(fields.directory),
      ombrelayHostUrl: hostUrl,
      ombrelayWorkspaceId: remote.id,
      ombrelayWorkspaceName: remote.name,
    };
  }

  /**
   * Folders of one path have one id on every server. A known address that no longer answers is taken for
   * this server's old one, whose entry is replaced.
   */
  async function assertIdIsFree({ id, baseUrl }: WorkspaceEntry): Promise<void> {
    const known = (await list.read()).workspaces.find((entry) => entry.id === id);
    // The same address under the same id is the same workspace, so creating it again simply renews
    // its entry.
    if (!known?.baseUrl || known.baseUrl === baseUrl) return;
    // The known entry is passed as the fields, so its server gets its own tokens and not those of
    // the new one.
    const answer = await fetchOmbrelayWorkspaceList(known.baseUrl, known).catch(() => undefined);
    if (!answer) return;
    throw new Error(
      `The list has this workspace already, at ${known.baseUrl}. Remove that one first, or change its address.`,
    );
  }

  // Lays the patch over the old entry. An engine's entry is done then and keeps its id, even with
  // another directory; a server's is built again, since its id follows from its address.
  async function patchedEntry(old: WorkspaceEntry, patch: Fields): Promise<WorkspaceEntry> {
    const patched: Fields = { ...old, ...patch };
    if (patched.remoteType === "opencode") return patched as WorkspaceEntry;
    // The entry holds the address twice. When only this one is changed, the other is out of date.
    const isMoved = nonBlank(patched.baseUrl) && patched.baseUrl !== old.baseUrl;
    if (isMoved && patched.ombrelayHostUrl === old.ombrelayHostUrl) {
      requiredAddress(patched);
      patched.ombrelayHostUrl = null;
    }
    // Here an address wins over the stored id: a changed address must move the entry.
    const knownId = mountedId(patched) ?? nonBlank(patched.ombrelayWorkspaceId);
    // The derived fields come last, so the new id and the bare host replace what the patch and the
    // old entry held.
    return buildEntry({ ...patched, ...(await serverWorkspaceOf(patched, knownId)) });
  }

  return {
    // The address is checked, the server asked and the id compared before the list is changed, so
    // a failure in any of these adds no entry.
    async createRemoteWorkspace(input: Fields): Promise<WorkspaceList> {
      const baseUrl = requiredAddress(input);
      const remote =
        input.remoteType === "opencode"
          ? remoteEngineOf(baseUrl, input)
          : await serverWorkspaceOf(input, nonBlank(input.ombrelayWorkspaceId) ?? mountedId(input));
      const displayName = nonBlank(input.displayName);
      // Later spreads win: an id or workspaceType in the page's input gives way to the values
      // worked out here.
      const entry = buildEntry({
        ...input,
        ...remote,
        displayName,
        name: displayName ?? nonBlank(remote.ombrelayWorkspaceName) ?? "Remote workspace",
        path: remote.directory,
        preset: "remote",
        workspaceType: "remote",
      });
      // Must stay outside the change below: reading the list can queue a repair, which couldn't
      // start while a change that waits for it holds the queue.
      await assertIdIsFree(entry);
      // `current` is the list when this change gets its turn, not the one compared above. An entry
      // of the same id is dropped, and the new one goes last and is selected.
      return list.change((current) => ({
        ...current,
        selectedId: entry.id,
        workspaces: [...current.workspaces.filter(({ id }) => id !== entry.id), entry],
      }));
    },

    async updateRemoteWorkspace(input: Fields): Promise<WorkspaceList> {
      const id = requiredText(input, "workspaceId");
      // An entry's id is never the page's to set.
      const { workspaceId: _, id: __, ...patch } = input;
      // The entry is looked up inside the change, so it is the newest one. If patchedEntry throws,
      // the change ends before the list is written.
      return list.change(async (current) => {
        const old = current.workspaces.find((entry) => entry.id === id);
        if (!old) return current;
        const next = await patchedEntry(old, patch);
        // The entry keeps its place. If its new id is already another entry's, that other one
        // goes: when rem_abc becomes rem_xyz, an older rem_xyz is dropped. `old` is compared as an
        // object because it still has its old id.
        const workspaces = current.workspaces
          .filter((entry) => entry === old || entry.id !== next.id)
          .map((entry) => (entry === old ? next : entry));
        return { ...withIdsReplaced(current, new Map([[id, next.id]])), workspaces };
      });
    },
  };
}

/**
 * Returns the trimmed address. Text without a scheme, such as new.example:2, is refused just like
 * ftp.
 */
function requiredAddress(fields: Fields): string {
  const baseUrl = requiredText(fields, "baseUrl");
  if (/^https?:\/\//.test(baseUrl)) return baseUrl;
  throw new Error("baseUrl must start with http:// or https://");
}

const mountedId = ({ ombrelayHostUrl, baseUrl }: Fields) =>
  [ombrelayHostUrl, baseUrl].map(nonBlank).map(parseOmbrelayWorkspaceIdFromUrl).find(Boolean);

/**
 * The id comes from the address and directory together, so the same pair again replaces its entry
 * and no server is asked. remoteType isn't set here; it stays as the input has it.
 */
function remoteEngineOf(baseUrl: string, input: Fields) {
  const directory = nonBlank(input.directory);
  return {
    id: workspaceIdForRemote(baseUrl, directory),
    baseUrl,
    directory,
    ombrelayHostUrl: nonBlank(input.ombrelayHostUrl),
    ombrelayWorkspaceId: nonBlank(input.ombrelayWorkspaceId),
    ombrelayWorkspaceName: input.ombrelayWorkspaceName,
  };
}
