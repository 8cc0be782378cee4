// The bound organisation and the facts about its models, as last fetched. This module never calls
// the model API: the code that fetches the list stores it here.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { nonBlank } from "@ombrelay/foundation/values/texts";
import { perServer } from "../../core/config/per-server.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import {
  readOmbrelayAppConfig,
  type SettingsDocument,
  writeOmbrelayAppConfig,
} from "../../core/state/settings-documents.ts";
import { type FactsById, parseModelFacts } from "./facts.ts";

/** The one organisation that the whole app acts for. */
export function extractBrivaneOrganization({ brivaneOrgId }: SettingsDocument): string | null {
  return nonBlank(brivaneOrgId) ?? null;
}

export const readBrivaneOrganization = async (config: ServerConfig) =>
  extractBrivaneOrganization(await readOmbrelayAppConfig(config));

/** Caches the parsed list, which every model call needs. */
const remembered = perServer<{ organization: string; facts: FactsById }>();

/**
 * Stores the list of models as the model API returned it, unless the app has gone over to another
 * organisation while the list was loading.
 */
export async function setBrivaneModelFacts(
  config: ServerConfig,
  organization: string,
  models: unknown[],
): Promise<FactsById> {
  const facts = parseModelFacts({ data: models });
  const brivaneModelFacts = { organization, models };
  let isCurrent = true;
  await writeOmbrelayAppConfig(config, (current) => {
    isCurrent = (extractBrivaneOrganization(current) ?? organization) === organization;
    return isCurrent ? { ...current, brivaneModelFacts } : current;
  });
  if (isCurrent) remembered.set(config, { organization, facts });
  return facts;
}

/** Pass `settings` when they are already loaded, to save a read. */
export async function getBrivaneModelFacts(
  config: ServerConfig,
  organization: string,
  settings?: SettingsDocument,
): Promise<FactsById> {
  const known = remembered.get(config);
  if (known?.organization === organization) return known.facts;
  const { brivaneModelFacts } = settings ?? (await readOmbrelayAppConfig(config));
  const stored = fieldsOf(brivaneModelFacts);
  if (stored.organization !== organization || !Array.isArray(stored.models)) return new Map();
  const facts = parseModelFacts({ data: stored.models });
  remembered.set(config, { organization, facts });
  return facts;
}

/** The facts of the bound organisation's models; none without an organisation. */
export async function readBrivaneModelFacts(config: ServerConfig, settings?: SettingsDocument) {
  const read = settings ?? (await readOmbrelayAppConfig(config));
  const organization = extractBrivaneOrganization(read);
  return organization ? getBrivaneModelFacts(config, organization, read) : new Map<string, never>();
}
