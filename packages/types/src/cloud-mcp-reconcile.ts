// What the window and the desktop need to keep the capability rail's token fresh: the body of the
// server's reconcile route, and when to mint the next token.

import { withoutTrailingSlashes } from "@ombrelay/foundation/values/addresses";
import type { McpTokenMint } from "./desktop/cloud.ts";
import { OMBRELAY_CLOUD_MCP_NAME } from "./mcp-tool-names.ts";

export const CLOUD_MCP_SERVER_NAME = OMBRELAY_CLOUD_MCP_NAME;
export const CLOUD_MCP_REMINT_LEAD_MAX_MS = 3 * 60_000;

/** The cloud lets a connection's tool run for 300 s; the engine would give up after 60. */
const RAIL_CALL_TIMEOUT_MS = 310_000;

type AppBuild = { version?: string; buildSha?: string };

export type CloudMcpReconcileInput = {
  workspaceId: string;
  token: McpTokenMint;
  org: { id: string; slug?: string | null; name?: string | null };
  /** The rail's address, for a token whose `resource` gives none. */
  fallbackUrl?: string | null;
  trigger?: string;
  app?: AppBuild;
  connectCatalogEnabled?: boolean;
  providerModel?: { provider: string; model: string };
};

/** Null without a workspace or an address. */
export function buildCloudMcpReconcilePayload(input: CloudMcpReconcileInput) {
  const { token, org, providerModel } = input;
  const workspaceId = input.workspaceId.trim();
  const resource = resolveCloudMcpResourceUrl(token.resource);
  const url = resource ? `${resource}/agent` : input.fallbackUrl?.trim();
  if (!workspaceId || !url) return null;
  return {
    workspaceId,
    name: CLOUD_MCP_SERVER_NAME,
    config: {
      type: "remote",
      enabled: true,
      url,
      headers: { Authorization: `Bearer ${token.token}` },
      oauth: false,
      timeout: RAIL_CALL_TIMEOUT_MS,
    },
    tokenMetadata: {
      organizationId: token.organizationId,
      expiresAt: token.expiresAt,
      resource: token.resource,
      scopes: token.scopes.join(" "),
      ...(token.brivaneOrgId && { brivaneOrgId: token.brivaneOrgId }),
    },
    org: { id: org.id.trim(), slug: org.slug?.trim() || null, name: org.name?.trim() || null },
    ...appFields(input.app),
    connectCatalogEnabled: input.connectCatalogEnabled ?? true,
    trigger: input.trigger ?? "desktop-repair",
    ...(providerModel && { provider: providerModel.provider, model: providerModel.model }),
  };
}

function appFields({ version, buildSha }: AppBuild = {}) {
  if (!version && !buildSha) return undefined;
  const app: AppBuild = { ...(version && { version }), ...(buildSha && { buildSha }) };
  return { app, ...(version && { appVersion: version }), ...(buildSha && { buildSha }) };
}

/** Older cloud builds minted tokens for the web app's bare origin, where no MCP is served. */
export function isLegacyWebAppMcpUrl(address?: string | null): boolean {
  const url = URL.parse(address ?? "");
  return (
    !!url && url.hostname.startsWith("app.") && withoutTrailingSlashes(url.pathname) === "/mcp"
  );
}

/** A token's `resource` as a usable address without trailing slashes, or null. */
export function resolveCloudMcpResourceUrl(resource?: string | null): string | null {
  const url = URL.parse(resource?.trim() ?? "");
  if (url?.protocol !== "http:" && url?.protocol !== "https:") return null;
  if (isLegacyWebAppMcpUrl(url.href)) url.pathname = "/api/vantor/mcp";
  return withoutTrailingSlashes(url.href);
}

/**
 * How long before a token expires to mint the next. It must be in place in time: the engine goes on
 * reporting "connected" with an expired token.
 */
export const cloudMcpRemintLeadMs = (lifetimeSeconds?: number | null): number =>
  lifetimeSeconds
    ? Math.min(CLOUD_MCP_REMINT_LEAD_MAX_MS, (lifetimeSeconds * 1000) / 5)
    : CLOUD_MCP_REMINT_LEAD_MAX_MS;
