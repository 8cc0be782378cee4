// The bound organisation and the facts of its models, as they were last fetched. Nothing here asks
// the model API: whoever fetched its list hands it in.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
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
  return typeof brivaneOrgId === "string" ? brivaneOrgId.trim() || null : null;
}

export const readBrivaneOrganization = async (config: ServerConfig) =>
  extractBrivaneOrganization(await readOmbrelayAppConfig(config));

/** Spares every model call the reading of the list. */
const remembered = perServer<{ organization: string; facts: FactsById }>();

/** Keeps the list of models as the model API gave it. */
export async function setBrivaneModelFacts(
  config: ServerConfig,
  organization: string,
  models: unknown[],
): Promise<FactsById> {
  const facts = parseModelFacts({ data: models });
  const brivaneModelFacts = { organization, models };
  await writeOmbrelayAppConfig(config, (current) => ({ ...current, brivaneModelFacts }));
  remembered.set(config, { organization, facts });
  return facts;
}

/** `settings` spares a read where the caller has them. */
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
