// The client of the local server, and through it of the engine.
import type { DesktopBridge } from "@ombrelay/types/desktop/bridge";
import { createFailure } from "./failure.ts";

type Connection = { baseUrl: string; headers: Record<string, string> };
type Method = "GET" | "POST" | "PUT" | "PATCH" | "DELETE";

/** Such as "GET /status". */
export type ServerRoute = `${Method} /${string}`;
export type Server = ReturnType<typeof createServer>;

export function createServer(bridge: DesktopBridge) {
  const connected = Promise.withResolvers<void>();
  let connection: Connection;

  /** Every start of the server has an address and tokens of its own. */
  async function connect() {
    const [{ baseUrl, clientToken, hostToken }, memberKey] = await Promise.all([
      bridge.invokeDesktop("ombrelayServerInfo"),
      bridge.publishedArtifacts.memberKey(),
    ]);
    if (!baseUrl) throw unreachable();
    const headers = {
      authorization: `Bearer ${clientToken}`,
      "x-ombrelay-host-token": hostToken ?? "",
      "x-brivane-member": memberKey ?? "",
    };
    connection = { baseUrl, headers };
    connected.resolve();
  }

  /** Waits for the server's start. A `FormData` goes as it is, any other body as JSON. */
  async function send(route: ServerRoute, body?: object, signal?: AbortSignal): Promise<Response> {
    await connected.promise;
    const used = connection;
    const response = await fetchFrom(used, route, body, signal).catch(async () => {
      signal?.throwIfAborted();
      // Only another server gets the request again: the same one may have acted on it.
      await connect();
      if (connection.baseUrl === used.baseUrl) throw unreachable();
      return fetchFrom(connection, route, body, signal);
    });
    if (response.ok) return response;
    throw await failureOf(response);
  }

  async function ask<Answer = unknown>(route: ServerRoute, body?: object): Promise<Answer> {
    const text = await (await send(route, body)).text();
    return text ? JSON.parse(text) : (undefined as Answer);
  }

  /** Asks a route below "/workspace/ID". */
  const askIn = <Answer = unknown>(projectId: string, route: ServerRoute, body?: object) =>
    ask<Answer>(below(`/workspace/${encodeURIComponent(projectId)}`, route), body);

  /** Asks one of the engine's own routes, about the project's folder. */
  const askEngine = <Answer = unknown>(projectId: string, route: ServerRoute, body?: object) =>
    askIn<Answer>(projectId, below("/opencode", route), body);

  return { connect, send, ask, askIn, askEngine };
}

const below = (mount: string, route: ServerRoute) =>
  route.replace(" ", () => ` ${mount}`) as ServerRoute;

const unreachable = () =>
  createFailure({
    code: "server_unreachable",
    message: "The app's local server doesn't answer. Try again in a moment.",
  });

function fetchFrom(to: Connection, route: ServerRoute, body?: object, signal?: AbortSignal) {
  const gap = route.indexOf(" ");
  const isJson = body !== undefined && !(body instanceof FormData);
  return fetch(to.baseUrl + route.slice(gap + 1), {
    method: route.slice(0, gap),
    headers: { ...to.headers, ...(isJson && { "content-type": "application/json" }) },
    body: isJson ? JSON.stringify(body) : body,
    signal,
  });
}

async function failureOf(response: Response) {
  const { status, headers } = response;
  // The server sends `code` and `message`, the engine `name` and `data.message`.
  const said = (await response.json().catch(() => null)) ?? {};
  return createFailure({
    message: said.message ?? said.data?.message ?? `The request failed with status ${status}.`,
    code: said.code ?? said.name,
    details: said.details,
    reference: said.reference ?? headers.get("x-request-id") ?? undefined,
    status,
  });
}
