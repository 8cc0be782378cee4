// What the organisation offers in the cloud, each resource with the text of its last change.
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { nonBlank, textsIn } from "@ombrelay/foundation/values/texts";
import { listOf, mapOf } from "../stored-values.ts";

type Fields = Record<string, unknown>;

export type ResourceSnapshot = NonNullable<ReturnType<typeof normalizeResourceSnapshot>>;

/** Undefined for a value that is no snapshot. Malformed entries in one are dropped. */
export function normalizeResourceSnapshot(value: unknown) {
  const fields = fieldsOf(value);
  const { resources } = fields;
  const organizationId = nonBlank(fields.organizationId);
  const orgMemberId = nonBlank(fields.orgMemberId);
  if (!organizationId || !orgMemberId || !isRecord(resources)) return undefined;
  const providers = Object.entries(fieldsOf(resources.llmProviders)).flatMap(([id, changed]) => {
    const text = nonBlank(changed);
    return text ? [[id.trim(), text] as const] : [];
  });
  return {
    organizationId,
    orgMemberId,
    teamIds: textsIn(fields.teamIds),
    resources: {
      llmProviders: Object.fromEntries(providers),
      marketplaces: mapOf(resources.marketplaces, null, marketplaceOf),
    },
  };
}

function marketplaceOf(fields: Fields) {
  const lastUpdatedAt = nonBlank(fields.lastUpdatedAt);
  return lastUpdatedAt ? { lastUpdatedAt, plugins: listOf(fields.plugins, pluginOf) } : undefined;
}

function pluginOf(fields: Fields) {
  const [pluginId, lastUpdatedAt] = [nonBlank(fields.pluginId), nonBlank(fields.lastUpdatedAt)];
  if (!pluginId || !lastUpdatedAt) return undefined;
  return { pluginId, lastUpdatedAt, configItems: listOf(fields.configItems, configItemOf) };
}

function configItemOf(fields: Fields) {
  const configItemId = nonBlank(fields.configItemId);
  const lastUpdatedAt = nonBlank(fields.lastUpdatedAt);
  return configItemId && lastUpdatedAt ? { configItemId, lastUpdatedAt } : undefined;
}
