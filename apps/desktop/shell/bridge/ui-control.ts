// A loopback HTTP server through which another program of the member drives the app's window. A
// private discovery file names its address and the token that it asks for.
import { once } from "node:events";
import { rm } from "node:fs/promises";
import { createServer, type IncomingMessage, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { writePrivateFile } from "@ombrelay/foundation/files/private-files";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { jsonText } from "@ombrelay/foundation/values/json-text";
import { newSecret, secretsMatch } from "@ombrelay/foundation/values/secrets";
import type { UiControlDiscovery } from "@ombrelay/types/desktop/ui-control";
import type { WebContents } from "electron";
import { controlScript, isControlRoute } from "./ui-control-scripts.ts";

const VERSION = 2;
const MAX_BODY_CHARACTERS = 128_000;
const HEADERS = { "Content-Type": "application/json; charset=utf-8", "Cache-Control": "no-store" };

type PageWindow = { webContents: Pick<WebContents, "executeJavaScript"> };

type Needs = {
  appName: string;
  appIdentifier: string;
  platform: NodeJS.Platform;
  discoveryFile: string;
  /** The process's environment, through which the engine learns the discovery file's path. */
  env: Record<string, string | undefined>;
  /** The window used last, or a new one. */
  getWindow(): PageWindow | Promise<PageWindow>;
};

export function createUiControlServer(needs: Needs) {
  const { appName, appIdentifier, platform, discoveryFile, env, getWindow } = needs;
  const token = newSecret();
  // A quit may come while the start is still writing the file, which would then be left behind.
  const lifecycle = createJobQueue();
  let running: Server | undefined;

  async function answer(request: IncomingMessage): Promise<[status: number, payload: unknown]> {
    const route = `${request.method} ${request.url?.split("?")[0]}`;
    if (route === "GET /health") return [200, { ok: true, app: appName, version: VERSION }];
    if (!secretsMatch(request.headers.authorization, `Bearer ${token}`)) {
      return [401, { ok: false, error: "Unauthorized" }];
    }
    if (!isControlRoute(route)) return [404, { ok: false, error: "Not found" }];
    const body = request.method === "POST" ? await readJsonBody(request) : undefined;
    const { webContents } = await getWindow();
    return [200, await webContents.executeJavaScript(controlScript(route, body), true)];
  }

  async function start() {
    if (running) return;
    const server = createServer(async (request, response) => {
      const send = (status: number, payload: unknown) => {
        const text = JSON.stringify(payload ?? null);
        response.writeHead(status, HEADERS).end(text);
      };
      try {
        send(...(await answer(request)));
      } catch (error) {
        send(500, { ok: false, error: messageOf(error) });
      }
    });
    await once(server.listen(0, "127.0.0.1"), "listening");
    try {
      await announce(server);
    } catch (error) {
      await close(server);
      throw error;
    }
    running = server;
  }

  async function announce(server: Server) {
    const port = (server.address() as AddressInfo | null)?.port;
    if (!port) throw new Error("Could not start Brivane Plenvo UI control bridge.");
    const discovery: UiControlDiscovery = {
      version: VERSION,
      app: appName,
      identifier: appIdentifier,
      platform,
      baseUrl: `http://127.0.0.1:${port}`,
      token,
    };
    await writePrivateFile(discoveryFile, jsonText(discovery));
    env["OMBRELAY_UI_CONTROL_DISCOVERY"] = discoveryFile;
  }

  async function stop() {
    const server = running;
    running = undefined;
    if (!server) return;
    // A file that stays is harmless: it names a closed port, and the next start replaces it.
    await rm(discoveryFile, { force: true }).catch(() => {});
    await close(server);
  }

  return { start: () => lifecycle.run(start), stop: () => lifecycle.run(stop) };
}

/** Also ends open connections: a request that waits for the page would hold up the quit. */
async function close(server: Server): Promise<void> {
  const closed = once(server.close(), "close");
  server.closeAllConnections();
  await closed;
}

async function readJsonBody(request: IncomingMessage): Promise<unknown> {
  let text = "";
  for await (const piece of request.setEncoding("utf8")) {
    text += piece;
    if (text.length > MAX_BODY_CHARACTERS) {
      request.socket.destroy();
      throw new Error("Request body too large");
    }
  }
  try {
    return text.trim() ? JSON.parse(text) : {};
  } catch (cause) {
    throw new Error("Request body must be JSON", { cause });
  }
}
