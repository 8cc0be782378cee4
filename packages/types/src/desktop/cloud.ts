import type { TaggedResult } from "./tagged-result.ts";

/** A result of the account API. */
export type AccountResult<Value> = TaggedResult<Value, "code" | "status" | "kind" | "network">;
/** A result of the cloud platform API. */
export type VantorResult<Value> = TaggedResult<Value, "code" | "status" | "reference">;

export type Memberships = {
  sub: string | null;
  /** The member's personal organisation comes first. */
  orgs: { id: string; role: string; name: string }[];
  asOf: string | null;
};

/** The cloud platform's response to one call, whatever its status. */
export type VantorAnswer = {
  status: number;
  /** Null for a body that is empty or not JSON. */
  json: unknown;
  /** The trace id of a failed call. */
  reference?: string;
  text?: string;
  bytes?: Uint8Array;
};

export type McpTokenMint = {
  token: string;
  expiresAt: string;
  expiresIn?: number;
  /** The cloud platform's own id of the organisation. */
  organizationId: string;
  scopes: string[];
  resource: string;
  /** The bound organisation that the token was made for. */
  brivaneOrgId?: string;
};

export type ConsoleDestination =
  "org-settings" | "dashboard" | "mcp-connection" | "artifact" | "connector-catalogue";

export type ConsoleRequest = {
  destination?: ConsoleDestination;
  mcpConnectionId?: string | null;
  mcpServerName?: string | null;
  mcpServerUrl?: string | null;
  artifactId?: string | null;
  /** Opens the console for this organisation instead of the bound one. */
  orgId?: string | null;
};

export type CloudChannels = {
  "ombrelay:brivane-auth:memberships"(options?: { force?: boolean }): AccountResult<Memberships>;
  "ombrelay:brivane-org:changed"(): { ok: true };
  "ombrelay:vantor:request"(input: {
    method?: string;
    path: string;
    body?: unknown;
    timeoutMs?: number;
  }): VantorResult<VantorAnswer>;
  "ombrelay:vantor:getDesktopConfig"(): VantorResult<unknown>;
  "ombrelay:vantor:mintMcpToken"(): VantorResult<McpTokenMint>;
  "ombrelay:vantor:approveMcpCapability"(input: {
    capability: string;
    body: Record<string, unknown>;
  }): VantorResult<unknown>;
  "ombrelay:vantor:getAppVersion"(): VantorResult<unknown>;
  "ombrelay:vantor:getResources"(): VantorResult<unknown>;
  "ombrelay:vantor:getMarketplaces"(): VantorResult<unknown>;
  "ombrelay:vantor:getMarketplaceResolved"(marketplaceId: string): VantorResult<unknown>;
  "ombrelay:vantor:getPluginResolved"(pluginId: string): VantorResult<unknown>;
  "ombrelay:vantor:startMcpConnect"(
    connectionId: string,
    language?: string,
  ): VantorResult<VantorAnswer>;
  "ombrelay:vantor:openConsole"(input?: ConsoleRequest): VantorResult<{ opened: true }>;
};
