// The server's other app-wide state. It lives in rows beside the engine's record, so that none of
// it reaches the engine. Rows that affect the engine's configuration notify the record's listeners.

import {
  APP_LOCALE_PREFERENCE_ID,
  APP_MCP_TOOL_SETTINGS_ID,
  APP_TELEMETRY_ID,
} from "@ombrelay/foundation/database/row-keys";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { nonBlank, textFieldsOf } from "@ombrelay/foundation/values/texts";
import { isTelemetryLevel, type TelemetryLevel } from "@ombrelay/telemetry";
import { MCP_TOOL_SETTINGS, type McpToolSetting } from "@ombrelay/types/mcp-tool-settings";
import type { ServerConfig } from "../config/server-config.ts";
import {
  type PublishPermission,
  type RuntimeOpencodeConfig,
  readRuntimeOpencodeConfig,
  runtimeRows,
  writeRuntimeOpencodeConfig,
} from "./engine-record.ts";
import type { JsonRow } from "./json-rows.ts";
import type { OrgControlValues } from "./organisation-controls.ts";

export { APP_LOCALE_PREFERENCE_ID, APP_MCP_TOOL_SETTINGS_ID, APP_TELEMETRY_ID };
export const CLOUD_MCP_TOKEN_ORG_ID = "__ombrelay_cloud_mcp_token_org__";
export const APP_CONNECTORS_MEMBER_ID = "__ombrelay_connectors_member__";
export const APP_USAGE_ID = "__ombrelay_usage__";
export const APP_ARTIFACTS_CAPABILITY_ID = "__ombrelay_artifacts_capability__";
export const APP_ORG_CONTROLS_ID = "__ombrelay_org_controls__";

const { read, readText, update } = runtimeRows;

/** For writes that are skipped when nothing changes, and otherwise notify the listeners. */
const UNLESS_KNOWN = { unlessSame: "meaning", notify: true } as const;

// The language chosen in Settings. None means never chosen, which isn't the same as English.

const localeRow: JsonRow<string | undefined> = {
  key: APP_LOCALE_PREFERENCE_ID,
  fromDocument: (document) => nonBlank(fieldsOf(document).locale),
  toDocument: (locale) => ({ locale: locale ?? null }),
};

export const readStoredLocale = (config: ServerConfig) => read(config, localeRow);

export async function writeStoredLocale(config: ServerConfig, locale: string | null | undefined) {
  const options = { unlessSame: "text", notify: true } as const;
  const { value, changed } = await update(config, localeRow, () => nonBlank(locale), options);
  return { locale: value, changed };
}

// The organisation that the capability rail's token was made for.

export type CloudMcpTokenOrg = {
  brivaneOrgId: string;
  /** Ties the record to one token: the next may be another organisation's. */
  tokenHash: string;
};

const tokenOrgRow: JsonRow<CloudMcpTokenOrg | undefined> = {
  key: CLOUD_MCP_TOKEN_ORG_ID,
  fromDocument: (document) => textFieldsOf(document, "brivaneOrgId", "tokenHash"),
};

export const readCloudMcpTokenOrg = (config: ServerConfig) => read(config, tokenOrgRow);

export async function writeCloudMcpTokenOrg(config: ServerConfig, record: CloudMcpTokenOrg) {
  await update(config, tokenOrgRow, () => record);
}

// The member who signed in at the connectors. The engine keeps those sign-ins without a name.

const connectorsMemberRow: JsonRow<string | undefined> = {
  key: APP_CONNECTORS_MEMBER_ID,
  fromDocument: (document) => nonBlank(fieldsOf(document).memberId),
  toDocument: (memberId) => ({ memberId }),
};

export const readConnectorsMember = (config: ServerConfig) => read(config, connectorsMemberRow);

export async function writeConnectorsMember(config: ServerConfig, memberId: string) {
  await update(config, connectorsMemberRow, () => memberId);
}

// Telemetry: the member's choice of a lower level, and the last level that applied.

export type StoredTelemetry = { choice: TelemetryLevel | null; lastLevel: TelemetryLevel | null };

const levelOrNull = (value: unknown) => (isTelemetryLevel(value) ? value : null);

const telemetryRow: JsonRow<StoredTelemetry> = {
  key: APP_TELEMETRY_ID,
  fromDocument(document) {
    const { choice, lastLevel } = fieldsOf(document);
    return { choice: levelOrNull(choice), lastLevel: levelOrNull(lastLevel) };
  },
};

export const readStoredTelemetry = (config: ServerConfig) => read(config, telemetryRow);

export async function writeStoredTelemetry(config: ServerConfig, stored: StoredTelemetry) {
  await update(config, telemetryRow, () => stored);
}

// This computer's state for usage counting, which validates it.

const usageRow: JsonRow<unknown> = { key: APP_USAGE_ID, fromDocument: (document) => document };

/** Throws for a damaged row, so that usage counting doesn't overwrite it. */
export async function readStoredUsage(config: ServerConfig): Promise<unknown> {
  const text = await readText(config, APP_USAGE_ID);
  return text === undefined ? null : JSON.parse(text);
}

export async function writeStoredUsage(config: ServerConfig, stored: object) {
  await update(config, usageRow, () => stored);
}

// How the member set the tools of the MCP servers they added.

/** A tool without a setting asks first. */
type StoredToolSetting = Exclude<McpToolSetting, "ask_first">;

export const isMcpToolSetting = (value: unknown): value is McpToolSetting =>
  MCP_TOOL_SETTINGS.some((setting) => setting === value);

/** By server, then by tool. */
export type McpToolSettings = Record<string, Record<string, StoredToolSetting>>;

const isStoredTool = (tool: [string, unknown]): tool is [string, StoredToolSetting] =>
  isMcpToolSetting(tool[1]) && tool[1] !== "ask_first";

const toolSettingsOf = (document: unknown): McpToolSettings =>
  Object.fromEntries(
    Object.entries(fieldsOf(document)).flatMap(([server, value]) => {
      const tools = Object.entries(fieldsOf(value)).filter(isStoredTool);
      return tools.length > 0 ? [[server, Object.fromEntries(tools)]] : [];
    }),
  );

const toolSettingsRow: JsonRow<McpToolSettings> = {
  key: APP_MCP_TOOL_SETTINGS_ID,
  fromDocument: toolSettingsOf,
};

export const readStoredMcpToolSettings = (config: ServerConfig) => read(config, toolSettingsRow);

export async function writeStoredMcpToolSetting(
  config: ServerConfig,
  server: string,
  tool: string,
  setting: McpToolSetting,
) {
  const withSetting = (before: McpToolSettings) => {
    const tools = Object.entries(fieldsOf(before[server]));
    // Setting it again must not move it to the end, which would count as a change.
    if (tools.some(([name, held]) => name === tool && held === setting)) return before;
    const others = tools.filter(([name]) => name !== tool);
    return toolSettingsOf({
      ...before,
      [server]: Object.fromEntries([...others, [tool, setting]]),
    });
  };
  const { changed } = await update(config, toolSettingsRow, withSetting, UNLESS_KNOWN);
  return { changed };
}

/**
 * For a server that the member removed, since the next of that name may be another program; without a
 * name for all servers, since the next member is to be asked anew.
 */
export async function forgetMcpToolAllowances(config: ServerConfig, server?: string) {
  const withoutAllowances = (before: McpToolSettings) => {
    const left = Object.entries(before).map(([name, tools]) => {
      const kept = Object.entries(tools).filter(
        ([, setting]) => setting === "blocked" || (server !== undefined && name !== server),
      );
      return [name, Object.fromEntries(kept)];
    });
    return toolSettingsOf(Object.fromEntries(left));
  };
  const { changed } = await update(config, toolSettingsRow, withoutAllowances, UNLESS_KNOWN);
  return { changed };
}

// Whether the organisation's cloud offers Artifacts.

export type ArtifactsOffer = "offered" | "not-offered" | "unknown";

const AVAILABLE = { offered: true, "not-offered": false, unknown: null };

const offerRow: JsonRow<ArtifactsOffer> = {
  key: APP_ARTIFACTS_CAPABILITY_ID,
  fromDocument(document) {
    const { available } = fieldsOf(document);
    if (typeof available !== "boolean") return "unknown";
    return available ? "offered" : "not-offered";
  },
  toDocument: (offer) => ({ available: AVAILABLE[offer] }),
};

export const readStoredArtifactsOffer = (config: ServerConfig) => read(config, offerRow);

export const readStoredArtifactsAvailable = async (config: ServerConfig) =>
  (await readStoredArtifactsOffer(config)) === "offered";

/** `next` computes the new value from the stored one. */
export async function updateStoredArtifactsOffer(
  config: ServerConfig,
  next: (before: ArtifactsOffer) => ArtifactsOffer,
) {
  const { before, value, changed } = await update(config, offerRow, next, UNLESS_KNOWN);
  return { before, offer: value, changed };
}

export async function writeStoredArtifactsOffer(config: ServerConfig, offer: ArtifactsOffer) {
  const { changed } = await updateStoredArtifactsOffer(config, () => offer);
  return { offer, changed };
}

// The organisation's controls as the cloud last reported them. They still apply while it is
// unreachable.

export type ModelPick = { chat: string; effort: string };

type OrgControls = {
  controls: OrgControlValues;
  /** The pick members are locked to. */
  model?: ModelPick;
  /** The organisation's own model, with which a chat begins. */
  orgModel?: ModelPick;
  /** Whose models these are. Earlier versions didn't say. */
  organisation?: string;
};

const isBooleanEntry = (entry: [string, unknown]): entry is [string, boolean] =>
  typeof entry[1] === "boolean";

function orgControlsOf(document: unknown): OrgControls {
  const { controls, model, orgModel, organisation } = fieldsOf(document);
  return {
    controls: Object.fromEntries(Object.entries(fieldsOf(controls)).filter(isBooleanEntry)),
    model: textFieldsOf(model, "chat", "effort"),
    orgModel: textFieldsOf(orgModel, "chat", "effort"),
    organisation: nonBlank(organisation),
  };
}

const orgControlsRow: JsonRow<OrgControls> = {
  key: APP_ORG_CONTROLS_ID,
  fromDocument: orgControlsOf,
};

export const readStoredOrgControls = async (config: ServerConfig) =>
  (await read(config, orgControlsRow)).controls;

/**
 * After a change of organisation the former one's controls hold until the new one's are known, so
 * that an outage allows nothing. Its models don't: the new organisation may not have them, and every
 * chat would fail.
 */
async function readModels(
  config: ServerConfig,
  bound: string | null,
): Promise<Partial<OrgControls>> {
  const stored = await read(config, orgControlsRow);
  return (stored.organisation ?? bound) === bound ? stored : {};
}

/** `organisation` is the one that the app acts for now. */
export const readStoredModelLock = async (config: ServerConfig, organisation: string | null) =>
  (await readModels(config, organisation)).model;
export const readStoredOrgModel = async (config: ServerConfig, organisation: string | null) =>
  (await readModels(config, organisation)).orgModel;

type StatedModels = { lock?: ModelPick; org?: ModelPick; organisation?: string | null };

export async function writeStoredOrgControls(
  config: ServerConfig,
  controls: OrgControlValues,
  { lock, org, organisation }: StatedModels = {},
) {
  // Normalised like the stored row, or an extra field from the cloud would count as a change every
  // time.
  const next = orgControlsOf({ controls, model: lock, orgModel: org, organisation });
  const { changed } = await update(config, orgControlsRow, () => next, UNLESS_KNOWN);
  return { changed };
}

// The organisation's publish policy, the one piece of this state that the engine's record holds.

export const readRuntimePublishPermission = async (
  config: ServerConfig,
): Promise<PublishPermission> => publishPolicyOf(await readRuntimeOpencodeConfig(config));

const publishPolicyOf = ({ permission }: RuntimeOpencodeConfig) => permission?.publish ?? "allow";

export async function writeRuntimePublishPermission(
  config: ServerConfig,
  publish: PublishPermission,
) {
  if ((await readRuntimePublishPermission(config)) === publish) return { publish, changed: false };
  const written = await writeRuntimeOpencodeConfig(config, ({ permission, ...record }) => ({
    ...record,
    permission: {
      external_directory: permission?.external_directory,
      // The engine's configuration says "allow" wherever the tool is offered.
      publish: publish === "allow" ? undefined : publish,
    },
  }));
  return { publish: publishPolicyOf(written.config), changed: written.changed };
}
