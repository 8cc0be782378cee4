// The loopback server of the viewer and the control. It commands the whole app, so every request
// must carry the token, name this server as its host, and come from no other origin.
import { createHash, timingSafeEqual } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { json } from "node:stream/consumers";
import type { Runtime } from "../runtime.ts";
import { createControls } from "./controls.ts";
import type { Viewer } from "./viewer.ts";

const digest = (text: string) => createHash("sha256").update(text).digest();

export async function startRemote(
  runtime: Runtime,
  { port = 0, token }: { port?: number; token: string },
) {
  // A run that nobody looks at never loads the viewer.
  let viewer: Promise<Viewer> | undefined;
  const openViewer = () =>
    (viewer ??= import("./viewer.ts").then(({ createViewer }) => createViewer(runtime)));
  const controls = createControls(runtime, async () => (await viewer)?.isOpen() ?? false);

  /** The path after the token, or nothing for a request that must be refused. */
  function admit({ url = "", headers: { host = "", origin } }: IncomingMessage) {
    const [, given = "", path] = /^\/([^/]*)(\/[^?]*)/.exec(url) ?? [];
    const isOwnHost = /^(127\.0\.0\.1|localhost|\[::1\])(:\d+)?$/.test(host);
    const isOwnOrigin = origin === undefined || origin === `http://${host}`;
    const hasToken = timingSafeEqual(digest(given), digest(token));
    return isOwnHost && isOwnOrigin && hasToken ? path : undefined;
  }

  async function control(request: IncomingMessage, response: ServerResponse) {
    try {
      const { name, args } = (await json(request)) as { name: string; args: unknown[] };
      if (!Object.hasOwn(controls, name)) throw new Error(`The control has no "${name}".`);
      response.end(JSON.stringify({ value: await Reflect.get(controls, name)(...args) }));
    } catch (error) {
      response.end(JSON.stringify({ error: (error as Error).message }));
    }
  }

  const server = createServer((request, response) => {
    const path = admit(request);
    if (!path) response.writeHead(403).end("Open the address that the app printed at its start.");
    else if (path === "/control" && request.method === "POST") void control(request, response);
    else void openViewer().then(({ serve }) => serve(path, request, response));
  });
  server.on("upgrade", (request, socket, head) => {
    socket.on("error", () => socket.destroy());
    if (admit(request) !== "/socket") socket.end("HTTP/1.1 403 Forbidden\r\n\r\n");
    else void openViewer().then(({ connect }) => connect(request, socket, head));
  });

  // On a busy machine a test's next call may come late, just as its connection would be closed.
  server.keepAliveTimeout = 0;
  const used = await listen(server, port).catch(() => listen(server, 0));
  const address = `http://127.0.0.1:${used}/${token}/`;
  return { port: used, control: `${address}control`, viewer: address };
}

async function listen(server: Server, port: number): Promise<number> {
  await once(server.listen(port, "127.0.0.1"), "listening");
  return (server.address() as AddressInfo).port;
}
