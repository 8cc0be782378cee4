// The shell's only way to the maker's cloud platform API, which the code calls Vantor.

import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { McpTokenMint } from "@ombrelay/types/desktop/cloud";
import type { RunAllowances } from "@ombrelay/types/scheduled-tasks";
import { startMcpConnect } from "./connect-return.ts";
import { type ConsoleOptions, createConsoleCalls } from "./console-calls.ts";
import { vantorError } from "./vantor-errors.ts";
import {
  createVantorRequests,
  type RequestOptions,
  route,
  successOf,
  type VantorRequest,
} from "./vantor-requests.ts";

const READ_TIMEOUT_MS = 30_000;
const WRITE_TIMEOUT_MS = 60_000;
/** Each change that the agent wants to make needs the member's approval instead of a scope. */
const MCP_TOKEN_READ_SCOPES = ["mcp:read"];
/**
 * An agent token lives 15 minutes and dies with the access token it was made from, which the
 * session renews 5 minutes before its end.
 */
const MCP_TOKEN_MIN_BRIVANE_VALIDITY_MS = 20 * 60_000;

export type VantorOptions = RequestOptions &
  ConsoleOptions & {
    /** The edition whose newest version to ask for; unset in the normal app. */
    appVersionApp?: string | undefined;
  };

export type VantorClient = ReturnType<typeof createVantorClient>;

export function createVantorClient(options: VantorOptions) {
  const requests = createVantorRequests(options);
  const { request, requestOk, freshOrgId } = requests;
  const getJson = (path: string) => requestOk({ path });
  const read = (path: string, keep?: Pick<VantorRequest, "text" | "bytes">) =>
    request({ path, timeoutMs: READ_TIMEOUT_MS, ...keep });
  const write = (method: string, path: string, body: unknown, forOrgId?: string) =>
    request({ method, path, body, timeoutMs: WRITE_TIMEOUT_MS }, forOrgId);

  return {
    request: (call: VantorRequest) => request(call),
    ...createConsoleCalls(requests, options),
    startMcpConnect: startMcpConnect.bind(null, requests),

    // These return the body of a success, and throw for any other status.
    getResources: () => getJson("/v1/resources"),
    getMarketplaces: () => getJson("/v1/marketplaces?status=active&limit=100"),
    getMarketplaceResolved: (id: unknown) => getJson(route`/v1/marketplaces/${id}/resolved`),
    getPluginResolved: (id: unknown) => getJson(route`/v1/plugins/${id}/resolved`),
    async readPluginFileBytes(pluginId: string, objectId: string) {
      const path = route`/v1/plugins/${pluginId}/config-objects/${objectId}/bytes`;
      return successOf(await read(path, { bytes: true })).bytes!;
    },
    /** A public manifest: works signed out. */
    async getAppVersion() {
      const query = options.appVersionApp ? route`?app=${options.appVersionApp}` : "";
      return successOf(await requests.sendAsIs(`/v1/app-version${query}`)).json;
    },

    // These too, and they read the organisation afresh: they must never act for one just left.
    async getDesktopConfig() {
      const orgId = await freshOrgId();
      if (!orgId) throw vantorError("missing_org");
      return await requestOk({ path: "/v1/me/desktop-config" }, orgId);
    },
    async mintMcpToken({ unattended }: { unattended?: RunAllowances } = {}) {
      const orgId = await freshOrgId();
      const call = {
        method: "POST",
        path: "/v1/mcp/token",
        body: { scopes: MCP_TOKEN_READ_SCOPES, unattended },
        minValidityMs: MCP_TOKEN_MIN_BRIVANE_VALIDITY_MS,
      };
      const mint = fieldsOf(await requestOk(call, orgId));
      return { ...mint, ...(orgId && { brivaneOrgId: orgId }) } as McpTokenMint;
    },
    async approveMcpCapability({ capability, body }: { capability: string; body: unknown }) {
      const call = { method: "POST", path: "/v1/mcp/approvals", body: { capability, body } };
      return await requestOk(call, await freshOrgId());
    },

    // These return the response whatever its status: the local server explains the refusals.
    getArtifactCapabilities: () => request({ path: "/v1/artifacts/capabilities" }),
    findArtifactByPath: (pathKey: string) =>
      request({ path: route`/v1/artifacts?pathKey=${pathKey}` }),
    publishArtifact: (
      body: unknown,
      { move, organisation }: { move?: boolean; organisation?: string } = {},
    ) => write("POST", move ? "/v1/artifacts?for=move" : "/v1/artifacts", body, organisation),
    withdrawArtifact: (id: string, via: "member" | "agent" = "member") =>
      write("DELETE", route`/v1/artifacts/${id}`, { via }),
    importArtifactRecords: (id: string, body: unknown) =>
      write("POST", route`/v1/artifacts/${id}/records/import`, body),
    readArtifact: (id: string) => read(route`/v1/artifacts/${id}`),
    listArtifactFiles: (id: string) => read(route`/v1/artifacts/${id}/files`),
    readArtifactRecords: (id: string) => read(route`/v1/artifacts/${id}/records`),
    async readArtifactContent(id: string) {
      const { status, text } = await read(route`/v1/artifacts/${id}/content`, { text: true });
      return { status, text: text! };
    },
  };
}
