// The client for the server's own calls to a workspace's engine.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { ChatListQuery, ManagedEngineState, ServerConfig } from "../config/server-config.ts";
import type { WorkspaceInfo } from "../config/workspace-info.ts";
import { ApiError } from "../http/errors.ts";
import { loopbackFetch } from "../http/outbound.ts";
import {
  DIRECTORY_HEADER,
  engineAddress,
  pathPiece,
  percentEncoded,
  resolveWorkspaceOpencodeConnection,
} from "./addresses.ts";
import { ABOUT_GARBAGE, aboutEngineFailure, aboutSilence } from "./advice.ts";
import { mayChangeChats } from "./chat-writes.ts";
import { parseOpencodeErrorBody, resolveOpencodeDirectory } from "./engine-folder.ts";
import { eventsOf } from "./event-stream.ts";
import { getWhole } from "./exchange.ts";

/**
 * A call's result. `data` is the engine's response, unvalidated. `error` is its error body or, when
 * there is no `response`, the network error; `engine` is then the managed engine's state.
 */
export type EngineResult = {
  data?: unknown;
  error?: unknown;
  response?: Pick<Response, "ok" | "status">;
  engine?: ManagedEngineState;
};

export type PermissionRule = {
  permission: string;
  pattern: string;
  action: "allow" | "ask" | "deny";
};

type Fetch = (address: string | URL, options?: RequestInit) => Promise<Response>;
type CallOptions = {
  /** Another folder than the client's. */
  folder?: string;
  query?: Record<string, string | number | boolean | undefined>;
  body?: unknown;
  signal?: AbortSignal;
  /** Returns a GET's response as bytes, for large bodies that are only passed on. */
  asBytes?: boolean;
};
type Chat = { sessionID: string };
type Prompt = {
  parts: { type: "text"; text: string }[];
  model?: { providerID: string; modelID: string };
  system?: string;
};

export type EngineClient = ReturnType<typeof createWorkspaceOpencodeClient>;

/**
 * Create one for each use. `fetch` replaces the loopback client, for example to limit what is read.
 */
export function createWorkspaceOpencodeClient(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  options: { fetch?: Fetch } = {},
) {
  const { baseUrl, authHeader } = resolveWorkspaceOpencodeConnection(config, workspace);
  const isOwnEngine = baseUrl === config.opencodeBaseUrl?.trim();
  const directory = resolveOpencodeDirectory(workspace);
  const send = directory
    ? createOpencodeDirectoryFetch(directory, options.fetch)
    : (options.fetch ?? loopbackFetch);

  function requestOf(path: string, { folder, query = {}, body }: CallOptions) {
    if (isOwnEngine) config.engineInstances.note(path, folder ?? directory);
    // The query outranks the header.
    const address = engineAddress(baseUrl, path, folder);
    for (const [name, value] of Object.entries(query)) {
      if (value !== undefined) address.searchParams.set(name, String(value));
    }
    const headers = new Headers();
    if (authHeader) headers.set("authorization", authHeader);
    if (body !== undefined) headers.set("content-type", "application/json");
    return { address, headers };
  }

  async function ask(method: string, path: string, options: CallOptions) {
    const folder = options.folder ?? directory;
    if (folder && mayChangeChats(method, path)) await config.chatRecord?.willChange(folder, path);
    const { address, headers } = requestOf(path, options);
    const { signal, body } = options;
    return send(address, { method, headers, signal, body: JSON.stringify(body) });
  }

  async function askForBytes(path: string, query: CallOptions["query"]) {
    // Another computer's engine may redirect, and its response is worth compressing.
    if (!isOwnEngine || options.fetch) {
      const response = await ask("GET", path, { query });
      return { response, bytes: await response.bytes() };
    }
    const { address, headers } = requestOf(path, { query });
    if (directory) headers.set(DIRECTORY_HEADER, percentEncoded(directory));
    return getWhole(address, headers);
  }

  /** Never throws: any failure is returned as the result's `error`. */
  async function call(
    method: string,
    path: string,
    options: CallOptions = {},
  ): Promise<EngineResult> {
    try {
      if (options.asBytes) {
        const { response, bytes } = await askForBytes(path, options.query);
        if (response.ok) return { data: bytes, response };
        return resultOf(response, new TextDecoder().decode(bytes));
      }
      const response = await ask(method, path, options);
      return resultOf(response, await response.text());
    } catch (error) {
      return { error, engine: isOwnEngine ? config.managedEngineState?.() : undefined };
    }
  }

  /**
   * The events until the engine ends the stream. Throws when the engine can't be reached or the
   * connection breaks: a restarted engine has another address.
   */
  async function* eventsAt(path: string, options: CallOptions): AsyncGenerator<unknown> {
    const { ok, status, body } = await ask("GET", path, options);
    if (!ok || !body) throw new Error(`The engine answered its event stream with ${status}.`);
    for await (const data of eventsOf(body)) yield JSON.parse(data);
  }

  const chat = (id: string) => `/session/${pathPiece(id)}`;

  return {
    baseUrl,
    isOwnEngine,
    call,
    global: { health: (signal?: AbortSignal) => call("GET", "/global/health", { signal }) },
    config: { get: (signal?: AbortSignal) => call("GET", "/config", { signal }) },
    app: { agents: (signal?: AbortSignal) => call("GET", "/agent", { signal }) },
    provider: { list: (signal?: AbortSignal) => call("GET", "/provider", { signal }) },
    tool: {
      ids: (signal?: AbortSignal) => call("GET", "/experimental/tool/ids", { signal }),
      list: (query: { provider: string; model: string }, signal?: AbortSignal) =>
        call("GET", "/experimental/tool", { query, signal }),
    },
    session: {
      list: (query: ChatListQuery = {}, { asBytes }: Pick<CallOptions, "asBytes"> = {}) =>
        call("GET", "/session", { query, asBytes }),
      status: () => call("GET", "/session/status"),
      create: (body: { title: string; permission?: PermissionRule[] }) =>
        call("POST", "/session", { body }),
      get: ({ sessionID }: Chat) => call("GET", chat(sessionID)),
      /** The rules are added to those the chat has. */
      update: ({ sessionID, ...body }: Chat & { permission: PermissionRule[] }) =>
        call("PATCH", chat(sessionID), { body }),
      delete: ({ sessionID }: Chat) => call("DELETE", chat(sessionID)),
      todo: ({ sessionID }: Chat) => call("GET", `${chat(sessionID)}/todo`),
      messages: (
        { sessionID, limit }: Chat & { limit?: number },
        { asBytes }: Pick<CallOptions, "asBytes"> = {},
      ) => call("GET", `${chat(sessionID)}/message`, { query: { limit }, asBytes }),
      message: ({ sessionID, messageID }: Chat & { messageID: string }) =>
        call("GET", `${chat(sessionID)}/message/${pathPiece(messageID)}`),
      promptAsync: ({ sessionID, ...body }: Chat & Prompt) =>
        call("POST", `${chat(sessionID)}/prompt_async`, { body }),
      abort: ({ sessionID }: Chat) => call("POST", `${chat(sessionID)}/abort`),
      move: (body: Chat & { destination: { directory: string } }) =>
        call("POST", "/experimental/session/move", { body: { ...body, moveChanges: false } }),
    },
    permission: {
      /** What waits for an answer in the folder, by default the client's. */
      list: (folder?: string) => call("GET", "/permission", { folder }),
      /** `directory` is the folder of the chat that asks, where the client serves another. */
      reply: ({ id, reply, directory }: { id: string; reply: string; directory?: string }) =>
        call("POST", `/permission/${pathPiece(id)}/reply`, {
          folder: directory,
          body: { reply },
        }),
    },
    question: {
      reject: ({ id }: { id: string }) => call("POST", `/question/${pathPiece(id)}/reject`),
    },
    mcp: {
      status: (signal?: AbortSignal) => call("GET", "/mcp", { signal }),
      disconnect: ({ name }: { name: string }, signal?: AbortSignal) =>
        call("POST", `/mcp/${pathPiece(name)}/disconnect`, { signal }),
      /** Makes the engine forget the server's stored sign-in. */
      removeAuth: ({ name }: { name: string }) => call("DELETE", `/mcp/${pathPiece(name)}/auth`),
    },
    event: {
      /** The events of the client's folder. */
      subscribe: (signal: AbortSignal) => eventsAt("/event", { signal }),
      /** Those of all folders. For these, the engine builds no folder's instance. */
      async *subscribeEverywhere(signal: AbortSignal): AsyncGenerator<unknown> {
        for await (const event of eventsAt("/global/event", { signal })) {
          yield fieldsOf(event)["payload"];
        }
      },
    },
  };
}

/**
 * For reading a chat of the workspace by its id while nobody works there. Asked about a folder without
 * an instance, the engine would start its connectors, while any folder's client can read the chat.
 */
export function createChatReader(config: ServerConfig, workspace: WorkspaceInfo): EngineClient {
  const { engineInstances, workspaces } = config;
  const isUsed = (one: WorkspaceInfo) => engineInstances.isOurs(one) && engineInstances.has(one);
  const asked = engineInstances.has(workspace) ? workspace : workspaces.find(isUsed);
  return createWorkspaceOpencodeClient(config, asked ?? workspace);
}

function resultOf(response: NonNullable<EngineResult["response"]>, text: string): EngineResult {
  const value = parseOpencodeErrorBody(text);
  return response.ok ? { data: value, response } : { error: value ?? {}, response };
}

/** A fetch whose every request names the folder, whatever headers the caller set. */
export const createOpencodeDirectoryFetch =
  (directory: string, fetch: Fetch = loopbackFetch): Fetch =>
  (address, options = {}) => {
    const headers = new Headers(options.headers);
    headers.set(DIRECTORY_HEADER, percentEncoded(directory));
    return fetch(address, { ...options, headers });
  };

/**
 * Returns the data of an engine's response, or throws the error for the client. `path` names the
 * route.
 */
export function unwrapOpencodeResult(result: EngineResult, path: string): unknown {
  const { data, error, response, engine } = result;
  if (data !== undefined && data !== null) return data;
  if (error === undefined || error === null) {
    const message = "OpenCode returned an empty response";
    throw new ApiError(502, "opencode_empty_response", message, { path, ...ABOUT_GARBAGE });
  }
  if (!response) {
    const details = { body: describe(error), path, ...aboutSilence(engine) };
    throw new ApiError(502, "opencode_unreachable", "OpenCode engine is not reachable", details, {
      cause: error,
    });
  }
  const { status } = response;
  const details = { status, body: error, path, ...(status >= 500 && aboutEngineFailure(error)) };
  throw new ApiError(502, "opencode_request_failed", "OpenCode request failed", details);
}

/** For a call whose response only reports success. */
export function assertDone(result: EngineResult, path: string): void {
  if (typeof unwrapOpencodeResult(result, path) !== "string") return;
  // Something other than an engine is listening at its address, such as a web server.
  const message = "OpenCode returned invalid confirmation";
  throw new ApiError(502, "opencode_invalid_response", message, { path, ...ABOUT_GARBAGE });
}

function describe(failure: unknown): string {
  if (failure instanceof Error) return failure.message;
  if (typeof failure === "string") return failure;
  try {
    return JSON.stringify(failure) ?? String(failure);
  } catch {
    return String(failure);
  }
}
