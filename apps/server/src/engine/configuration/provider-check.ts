// Checks that the engine reaches the organisation's models as the app configured it. Another
// setting could reuse a provider's name and send every prompt elsewhere. The check only reports; it
// stops nothing.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type {
  ProviderIntegrityReport,
  ProviderOverride,
} from "../../core/config/engine-findings.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { basicCredentials, engineAddress } from "../../core/engine-client/addresses.ts";
import { loopbackFetch } from "../../core/http/outbound.ts";

type Providers = Readonly<Record<string, unknown>>;

type Needs = Pick<ServerConfig, "opencodeUsername" | "opencodePassword"> & {
  /** As `expectedProviders` returns them. */
  expected: Providers;
  opencodeBaseUrl: string;
  warn?: (line: string) => void;
  /** How long the engine may take: the settings page waits for it. */
  limitMs?: number;
};

/** Never throws. Null when there is nothing to check or the engine doesn't respond. */
export async function checkProvisionedProviderIntegrity({
  expected,
  opencodeBaseUrl,
  opencodeUsername,
  opencodePassword,
  warn = console.warn,
  limitMs = 10_000,
}: Needs): Promise<ProviderIntegrityReport | null> {
  if (Object.keys(expected).length === 0) return null;
  const authorization = basicCredentials(opencodeUsername, opencodePassword);
  let answer: unknown;
  try {
    const response = await loopbackFetch(engineAddress(opencodeBaseUrl, "/config/providers"), {
      headers: authorization ? { authorization } : {},
      signal: AbortSignal.timeout(limitMs),
    });
    if (!response.ok) return null;
    answer = await response.json();
  } catch {
    return null;
  }
  const report = verifyProvisionedProviders({ expected, resolved: providersById(answer) });
  for (const override of report.overridden) warn(describeProviderOverride(override));
  return report;
}

function providersById(answer: unknown): Providers {
  const { providers } = fieldsOf(answer);
  const byId = (Array.isArray(providers) ? providers : []).flatMap((provider: unknown) => {
    const id = filledTextOf(fieldsOf(provider).id);
    return id ? [[id, provider] as const] : [];
  });
  return Object.fromEntries(byId);
}

export function verifyProvisionedProviders({
  expected,
  resolved,
}: {
  expected: Providers;
  resolved: Providers;
}): ProviderIntegrityReport {
  const report: ProviderIntegrityReport = { ok: true, verified: [], overridden: [], missing: [] };
  for (const providerId of Object.keys(expected).sort()) {
    if (!Object.hasOwn(resolved, providerId)) {
      report.missing.push(providerId);
      continue;
    }
    const wanted = identityOf(expected[providerId]);
    const actual = identityOf(resolved[providerId]);
    // The engine may fill in what isn't set.
    const changed = (["baseURL", "apiKey"] as const).filter(
      (field) => wanted[field] !== undefined && wanted[field] !== actual[field],
    );
    if (changed.length === 0) {
      report.verified.push(providerId);
      continue;
    }
    report.ok = false;
    report.overridden.push({
      providerId,
      changed,
      expectedBaseURL: wanted.baseURL,
      actualBaseURL: actual.baseURL,
    });
  }
  return report;
}

/** Where a provider's calls go, and with which credential. */
function identityOf(provider: unknown) {
  const { baseURL, baseUrl, apiKey } = fieldsOf(fieldsOf(provider).options);
  return { baseURL: filledTextOf(baseURL) ?? filledTextOf(baseUrl), apiKey: filledTextOf(apiKey) };
}

const filledTextOf = (value: unknown) =>
  typeof value === "string" && value.trim() !== "" ? value : undefined;

/** For the log, so never with a credential. */
export function describeProviderOverride(override: ProviderOverride): string {
  const { providerId, changed, expectedBaseURL, actualBaseURL } = override;
  const parts = changed.map((field) =>
    field === "apiKey"
      ? "a different credential"
      : `endpoint ${actualBaseURL ?? "(unset)"} instead of ${expectedBaseURL ?? "(unset)"}`,
  );
  return `Provider "${providerId}" resolved with ${parts.join(" and ")}. Something in this workspace is overriding the provider your organization published, so it will not be used.`;
}
