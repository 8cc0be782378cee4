// The desktop's server with the stand-in engine, signed in to the stand-in cloud.
import { mkdir, mkdtemp, realpath, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { delimiter, dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { buildCloudMcpReconcilePayload } from "@ombrelay/types/cloud-mcp-reconcile";
import type { McpTokenMint } from "@ombrelay/types/desktop/cloud";
import { type Cloud, startCloud } from "cloud-stand-in";
import type { ArtifactsPort } from "../../../core/desktop-slots/artifacts-port.ts";
import type { EmbeddedServerOptions } from "../../../start/embedded.ts";
import type { CloudMcpHealth } from "../health/report.ts";

/**
 * Runs the real server inside the test's process, on a temporary home folder, and returns helpers
 * that call it over HTTP. The order of the start matters: the environment is filled first, then
 * the server's modules are loaded, then the server starts, and last the organisation and the model
 * are set through its own routes. The helpers share the first server's address and the project's
 * id, and stopping also removes the folder.
 */
const STAND_IN = new URL(
  "../../../../../../stand-ins/engine/bin/opencode-stand-in.mjs",
  import.meta.url,
);
export const MODEL = { provider: "brivane", model: "zur-5.3-flash" };

/** At most one in a process, which must not have loaded the build settings yet. */
export async function startRailServer(options: Partial<EmbeddedServerOptions> = {}) {
  const cloud = await startCloud();
  const started = await startServerOf(cloud, options);
  // Replaces the stop() that came with the server. The cloud goes last, and also when stopping the
  // server fails.
  return { ...started, cloud, stop: () => started.stop().finally(cloud.stop) };
}

/** The same for a cloud that runs elsewhere. */
export async function startServerOf(
  cloud: Pick<Cloud, "modelApi" | "platform" | "accessToken" | "organizationId"> & {
    rail: { uploadOrigin: string };
  },
  options: Partial<EmbeddedServerOptions> = {},
) {
  // The system's temporary folder can lie behind a link. With the real path, the paths that tests
  // build from home and site equal those the server reports after following links.
  const home = await realpath(await mkdtemp(join(tmpdir(), "rail-server-")));
  const site = join(home, "site");
  await mkdir(site);
  process.env.BRIVANE_UPSTREAM_BASE = cloud.modelApi;
  process.env.BRIVANE_UPLOAD_ORIGIN = cloud.rail.uploadOrigin;
  // Loaded only now, since these modules may read the two addresses above as they load.
  const { ROOTS_ENV_NAMES } = await import("@ombrelay/foundation/layout/folder-layout");
  const { closeRuntimeDatabasesUnder } = await import("../../../core/state/runtime-database.ts");
  const { startEmbeddedServer } = await import("../../../start/embedded.ts");
  // Roots inherited from the shell could lead the server to real data. They are deleted before the
  // assignment below, which would otherwise lose any value it sets under the same names.
  for (const name of [...ROOTS_ENV_NAMES, "XDG_CONFIG_HOME"]) delete process.env[name];
  Object.assign(process.env, {
    HOME: home,
    USERPROFILE: home,
    OMBRELAY_MACHINE_ROOT: join(home, "machine"),
    OMBRELAY_CONTENT_ROOT: join(home, "content"),
    // The engine's program runs on the Node that runs the test.
    PATH: [dirname(process.execPath), process.env.PATH].join(delimiter),
  });

  // The caller's options come last and win over these. startAgain() uses the same object, but port
  // 0 asks for any free port, so the address can differ.
  const settings: EmbeddedServerOptions = {
    workspaces: [site],
    port: 0,
    token: "T",
    hostToken: "H",
    approvalMode: "auto",
    logRequests: false,
    manageOpencode: true,
    opencodeBin: fileURLToPath(STAND_IN),
    brivaneAccessToken: async () => cloud.accessToken,
    tesselApiOrigins: () => [new URL(cloud.platform).origin],
    artifacts: { memberKey: "M" } as ArtifactsPort,
    ...options,
  };
  const server = await startEmbeddedServer(settings);
  // The server that stop() has to end. After startAgain() it is the new one, while `server` and
  // the default address of `ask` still belong to the first.
  let running = server;
  const workspaceId = server.config.workspaces[0]?.id ?? "";

  /** Calls a route as the app's window. "~" stands for the project's path. */
  async function ask<Body = Record<string, unknown>>(
    route: string,
    body?: object | string,
    url: string = server.url,
  ) {
    // "POST ~/engine/reload" gives the method POST and the path /workspace/, the project's id and
    // /engine/reload. A space inside the path would cut it short.
    const [method, path = ""] = route.split(" ");
    const response = await fetch(url + path.replace("~", `/workspace/${workspaceId}`), {
      method,
      headers: {
        authorization: "Bearer T",
        "x-ombrelay-host-token": "H",
        "x-brivane-member": "M",
        "content-type": "application/json",
      },
      body: typeof body === "string" ? body : JSON.stringify(body),
    });
    // The status isn't checked, so an error's body comes back like any other and tests can read
    // its `code`. A route that answers without JSON makes this throw.
    return (await response.json()) as Body;
  }

  /** Calls the cloud as the member. */
  async function askCloud(path: string, body: object) {
    const response = await fetch(cloud.platform + path, {
      method: "POST",
      headers: {
        authorization: `Bearer ${cloud.accessToken}`,
        "x-ombrelay-org-id": cloud.organizationId,
      },
      body: JSON.stringify(body),
    });
    return response.json();
  }

  /** A reconcile's body with a new token. */
  async function mint(brivaneOrgId = cloud.organizationId) {
    const minted = (await askCloud("/v1/mcp/token", { scopes: ["mcp:read"] })) as McpTokenMint;
    // The cloud mints for the organisation named in askCloud's header. The argument changes only
    // which organisation the payload claims.
    const token = { ...minted, brivaneOrgId };
    const org = { id: brivaneOrgId };
    return buildCloudMcpReconcilePayload({ workspaceId, token, org, providerModel: MODEL })!;
  }

  const reconcile = async (body?: object) =>
    ask<CloudMcpHealth>("POST ~/mcp/brivane-cloud/reconcile", body ?? (await mint()));

  await ask("PATCH /app/config", { ombrelay: { brivaneOrgId: cloud.organizationId } });
  const models = { [MODEL.model]: { name: "Flash", tool_call: true } };
  // The model has to be listed, with tool calls on, before a test's turn can name it.
  await ask("PATCH /runtime-config/providers", { provider: { brivane: { models } } });

  return {
    server,
    home,
    site,
    ask,
    askCloud,
    mint,
    reconcile,
    health: (query = "") => ask<CloudMcpHealth>(`GET ~/mcp/brivane-cloud/health?${query}`),
    /** Stops the server and returns a new one on the same data. Only `ask` reaches it, by its URL. */
    async startAgain() {
      // The old server must be down before another one opens the same data.
      await running.stop();
      running = await startEmbeddedServer(settings);
      return running;
    },
    async stop() {
      await running.stop();
      // Comes between the two other steps: the server no longer needs its databases, and files
      // still open could keep the folder from being deleted on Windows.
      closeRuntimeDatabasesUnder(home);
      await rm(home, { recursive: true, maxRetries: 10 });
    },
  };
}

export { until } from "../../../testing/until.ts";
