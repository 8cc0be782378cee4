// A whole server on a free port, with folders of its own until the test ends.
import { mkdir, mkdtemp, realpath, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { ROOTS_ENV_NAMES } from "@ombrelay/foundation/layout/folder-layout";
import type { CliOptions, ServerConfig } from "../core/config/server-config.ts";
import { type ArtifactsPort, setArtifactsPort } from "../core/desktop-slots/artifacts-port.ts";
import { MEMBER_HEADER } from "../core/desktop-slots/member-request.ts";
import { patientClients } from "../core/http/patient.ts";
import { closeRuntimeDatabasesUnder } from "../core/state/runtime-database.ts";
import type { TelemetryStartOptions } from "../features/telemetry/start.ts";
import { resolveServerConfig } from "../start/configuration.ts";
import { type ServerHandle, startServer } from "../start/server.ts";

const TOKEN = "client-token";
const HOST_TOKEN = "host-token";
const MEMBER_KEY = "member-key";

/** What each kind of caller sends; "window" is the desktop's own, and any other text is a token. */
const CALLERS: Record<string, Record<string, string>> = {
  nobody: {},
  client: { authorization: `Bearer ${TOKEN}` },
  window: { authorization: `Bearer ${TOKEN}`, [MEMBER_HEADER]: MEMBER_KEY },
  host: { "x-ombrelay-host-token": HOST_TOKEN },
};

type Asked = { as?: string; body?: unknown; headers?: Record<string, string> };

/** `body` is the parsed JSON, or the text of any other response. */
export type Answered = { status: number; headers: Headers; body: Record<string, unknown> };

type Settings = {
  /** Start options. By default the server has one project, "site", and approves every write. */
  options?: Partial<CliOptions>;
  /** Fields that the embedding program sets. */
  config?: Partial<ServerConfig>;
  /** Stands in for the desktop: what the test needs of it, or {} for its window's requests alone. */
  artifactsPort?: Partial<ArtifactsPort>;
  /** What an embedding program has the server report. */
  telemetry?: TelemetryStartOptions;
};

export type RunningServer = Awaited<ReturnType<typeof runServer>>;

export async function runServer(
  t: TestContext,
  { options, config, artifactsPort, telemetry }: Settings = {},
) {
  const folder = await realpath(await mkdtemp(join(tmpdir(), "running-server-")));
  let server: ServerHandle | undefined;
  t.after(async () => {
    await server?.stop();
    if (artifactsPort) setArtifactsPort(null);
    closeRuntimeDatabasesUnder(folder);
    await rm(folder, { recursive: true, maxRetries: 10 });
  });
  const site = join(folder, "site");
  await mkdir(site);

  // No variable of this machine may lead to its real folders.
  for (const name of ROOTS_ENV_NAMES) delete process.env[name];
  const environment = {
    OMBRELAY_MACHINE_ROOT: join(folder, "machine"),
    OMBRELAY_CONTENT_ROOT: join(folder, "content"),
  };
  Object.assign(process.env, environment);

  const standard: CliOptions = {
    workspaces: [site],
    port: 0,
    token: TOKEN,
    hostToken: HOST_TOKEN,
    approvalMode: "auto",
    logRequests: false,
  };
  const settings = await resolveServerConfig({ ...standard, ...options }, environment);
  Object.assign(settings, config);
  if (artifactsPort) {
    setArtifactsPort({ memberKey: MEMBER_KEY, ...artifactsPort } as ArtifactsPort);
  }
  // As at an engine's start. The first outgoing call's time limit would otherwise cover the loading.
  await patientClients();
  server = await startServer(settings, { telemetry });
  const address = `http://127.0.0.1:${server.port}`;

  /** Calls a route, such as "GET /status". */
  async function ask(route: string, asked: Asked = {}): Promise<Answered> {
    const { as = "client", body, headers } = asked;
    const [method, path = ""] = route.split(" ");
    const response = await fetch(address + path, {
      method,
      headers: { ...(CALLERS[as] ?? { authorization: `Bearer ${as}` }), ...headers },
      body: typeof body === "string" ? body : JSON.stringify(body),
    });
    const text = await response.text();
    const isJson = response.headers.get("content-type")?.startsWith("application/json");
    const { status } = response;
    return { status, headers: response.headers, body: isJson ? JSON.parse(text) : text };
  }

  const { memberLeft, organisationChanged, stop } = server;
  return {
    config: settings,
    address,
    folder,
    site,
    ask,
    memberLeft,
    organisationChanged,
    stop,
  };
}
