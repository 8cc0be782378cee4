// The bound organisation and the facts about its models, as last fetched. This module never calls
// the model API: the code that fetches the list stores it here.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { nonBlank } from "@ombrelay/foundation/values/texts";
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

/**
 * Stores the list of models as the model API returned it, unless the app has gone over to another
 * organisation while the list was loading.
 */
export async function setBrivaneModelFacts(
  config: ServerConfig,
  organization: string,
  models: unknown[],
): Promise<void> {
  await writeOmbrelayAppConfig(config, (current) => {
    const isCurrent = (extractBrivaneOrganization(current) ?? organization) === organization;
    return isCurrent ? { ...current, brivaneModelFacts: { organization, models } } : current;
  });
}

/**
 * The facts of the bound organisation's models; none without an organisation. Pass `settings` when
 * they are already loaded, to save a read.
 */
export async function readBrivaneModelFacts(
  config: ServerConfig,
  settings?: SettingsDocument,
): Promise<FactsById> {
  const read = settings ?? (await readOmbrelayAppConfig(config));
  const { organization, models } = fieldsOf(read.brivaneModelFacts);
  const isBound = organization === extractBrivaneOrganization(read);
  return parseModelFacts({ data: isBound ? models : [] });
}
