// A plugin as it arrives for an install, from a marketplace, a colleague's share or GitHub.
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { nonBlank, oneOf, textOf } from "@ombrelay/foundation/values/texts";
import { ApiError } from "../../core/http/errors.ts";

const OBJECT_TYPES = [
  "skill",
  "agent",
  "command",
  "tool",
  "mcp",
  "hook",
  "context",
  "custom",
] as const;

export const PLUGIN_STATES = ["active", "frozen"] as const;
const CONFIRMATIONS = ["pending", "confirmed", "declined"] as const;

export type ObjectType = (typeof OBJECT_TYPES)[number];
export type PluginState = (typeof PLUGIN_STATES)[number];
type PluginOwner = { kind: "organization" } | { kind: "member"; displayName: string | null };

/** What the cloud says about a plugin. The install record keeps it as it came. */
export type PluginStanding = {
  owner?: PluginOwner;
  state?: PluginState;
  /** The member's answer to a colleague's share. */
  confirmation?: (typeof CONFIRMATIONS)[number];
  executableContentId?: string;
};

export type ConfigObjectVersion = {
  id: string;
  rawSourceText: string | null;
  /** An MCP object's parsed configuration. */
  normalizedPayloadJson: Record<string, unknown> | null;
  contentSha256?: string;
};

/** One part of a plugin: a skill's file, an agent, a command, MCP servers and so on. */
export type CloudConfigObject = {
  id: string;
  objectType: ObjectType;
  title: string;
  description: string | null;
  /** Its path in the plugin's source. */
  currentRelativePath: string | null;
  status: string;
  updatedAt: string | null;
  latestVersion: ConfigObjectVersion | null;
};

export type CloudPluginResolved = {
  plugin: PluginStanding & {
    id: string;
    name: string;
    description: string | null;
    updatedAt: string | null;
  };
  memberships: { configObjectId: string; configObject?: CloudConfigObject }[];
};

/** A blank id is refused, because the record couldn't name what was installed under it. */
export function readCloudPluginResolved(value: unknown): CloudPluginResolved {
  const { plugin, memberships } = fieldsOf(value);
  const fields = fieldsOf(plugin);
  const id = nonBlank(fields.id);
  const name = textOf(fields.name);
  if (!id || name === undefined || !Array.isArray(memberships)) {
    throw new ApiError(400, "invalid_cloud_plugin", "resolved cloud plugin is required");
  }
  return {
    plugin: {
      id,
      name,
      description: textOf(fields.description) ?? null,
      updatedAt: textOf(fields.updatedAt) ?? null,
      ...standingOf(fields),
    },
    memberships: memberships.map(fieldsOf).flatMap(({ configObjectId, configObject }) => {
      if (typeof configObjectId !== "string") return [];
      return [{ configObjectId, configObject: configObjectOf(fieldsOf(configObject)) }];
    }),
  };
}

/**
 * Fields without a valid value are left out. A word that this version doesn't know is taken for the
 * stricter one, since it decides what may run unasked.
 */
export function standingOf(fields: Record<string, unknown>): PluginStanding {
  const owner = ownerOf(fieldsOf(fields.owner));
  const state = oneOf(PLUGIN_STATES, fields.state);
  const confirmation =
    oneOf(CONFIRMATIONS, fields.confirmation) ?? (nonBlank(fields.confirmation) && "pending");
  const executableContentId = nonBlank(fields.executableContentId);
  return {
    ...(owner && { owner }),
    ...(state && { state }),
    ...(confirmation && { confirmation }),
    ...(executableContentId && { executableContentId }),
  };
}

function ownerOf({ kind, displayName }: Record<string, unknown>): PluginOwner | undefined {
  if (kind === "organization") return { kind };
  return nonBlank(kind)
    ? { kind: "member", displayName: nonBlank(displayName) ?? null }
    : undefined;
}

function configObjectOf(fields: Record<string, unknown>): CloudConfigObject | undefined {
  const { id, title } = fields;
  const objectType = oneOf(OBJECT_TYPES, fields.objectType);
  if (typeof id !== "string" || !id.trim() || typeof title !== "string" || !objectType) return;
  return {
    id,
    objectType,
    title,
    description: textOf(fields.description) ?? null,
    currentRelativePath: textOf(fields.currentRelativePath) ?? null,
    status: textOf(fields.status) ?? "active",
    updatedAt: textOf(fields.updatedAt) ?? null,
    latestVersion: versionOf(fieldsOf(fields.latestVersion)),
  };
}

function versionOf(fields: Record<string, unknown>): ConfigObjectVersion | null {
  const { id, normalizedPayloadJson: payload } = fields;
  if (typeof id !== "string") return null;
  const contentSha256 = textOf(fields.contentSha256) ?? "";
  return {
    id,
    rawSourceText: textOf(fields.rawSourceText) ?? null,
    normalizedPayloadJson: isRecord(payload) ? payload : null,
    ...(/^[0-9a-f]{64}$/.test(contentSha256) && { contentSha256 }),
  };
}
