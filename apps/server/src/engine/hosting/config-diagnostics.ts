// What the settings page shows of the engine's configuration: whether two of its parts work as the app
// set them up, and the places that it is made from.
import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import { engineServerUrl } from "../../agent/environment/engine-environment.ts";
import type {
  ConfigDiagnostics,
  ProviderIntegrityReport,
  ProviderIntegrityStatus,
  ShellRestoreStatus,
} from "../../core/config/engine-findings.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { entryExists } from "../../core/real-paths/real-paths.ts";
import { readRuntimeOpencodeConfig, runtimeProviderMap } from "../../core/state/engine-record.ts";
import { expectedProviders } from "../../core/state/model-provider.ts";
import { checkProvisionedProviderIntegrity } from "../configuration/provider-check.ts";

/** The newest result of each check. */
export const buildConfigDiagnosticsStatus = (config: ServerConfig): ConfigDiagnostics =>
  config.engineChecks ?? { providerIntegrity: null, shellRestore: null };

export function registerShellRestoreStatus(
  config: ServerConfig,
  shellRestore: ShellRestoreStatus,
): void {
  config.engineChecks = { ...buildConfigDiagnosticsStatus(config), shellRestore };
}

export function registerProviderIntegrityReport(
  config: ServerConfig,
  report: ProviderIntegrityReport,
  checkedAt: number = Date.now(),
): ProviderIntegrityStatus {
  const providerIntegrity = { checkedAt, report };
  config.engineChecks = { ...buildConfigDiagnosticsStatus(config), providerIntegrity };
  return providerIntegrity;
}

/** Runs the check again. If the engine doesn't respond, the last result is kept. */
export async function refreshProviderIntegrityStatus(
  config: ServerConfig,
): Promise<ProviderIntegrityStatus | null> {
  const { opencodeBaseUrl, opencodeUsername, opencodePassword, token } = config;
  if (opencodeBaseUrl) {
    // The app's own provider must point at this server, whatever the record says.
    const providers = runtimeProviderMap(await readRuntimeOpencodeConfig(config));
    const expected = expectedProviders(providers, { url: engineServerUrl(config), token });
    const engine = { opencodeBaseUrl, opencodeUsername, opencodePassword };
    const report = await checkProvisionedProviderIntegrity({ expected, ...engine });
    if (report) return registerProviderIntegrityReport(config, report);
  }
  return buildConfigDiagnosticsStatus(config).providerIntegrity;
}

type OwnConfigSource = {
  kind: "app" | "organisation" | "content";
  path: string;
  exists: boolean;
  entries: string[];
};

/** The three places of the app's own that the engine's configuration comes from. */
export async function ownConfigSources(
  { server, agent, content }: Roots,
  { recordKeys, orgSkillsRoot }: { recordKeys: string[]; orgSkillsRoot: string | undefined },
): Promise<OwnConfigSource[]> {
  const orgSkills = orgSkillsRoot ?? agent.orgSkills;
  const contentEntries = await subfolders(content.skills);
  if (await entryExists(content.agentsFile)) contentEntries.push("AGENTS.md");
  const source = (kind: OwnConfigSource["kind"], path: string, entries: string[]) => ({
    kind,
    path,
    exists: existsSync(path),
    entries,
  });
  return [
    source("app", server.runtimeConfigFile, recordKeys),
    source("organisation", orgSkills, await subfolders(orgSkills)),
    source("content", content.root, contentEntries),
  ];
}

/** Links aren't followed. */
async function subfolders(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries.flatMap((entry) => (entry.isDirectory() ? entry.name : [])).sort();
}
