// What the bootstrap settings may hold, and which servers they may name.
import { APP_IDENTITY } from "@ombrelay/foundation/build/build-identity";
import { RETIRED_ORIGINS } from "@ombrelay/foundation/build/build-settings";
import { BRIVANE_SERVICE_ORIGINS } from "@ombrelay/foundation/build/cloud-addresses";
import { MAX_APP_NAME_LENGTH } from "@ombrelay/foundation/build/display-name";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { nonBlank } from "@ombrelay/foundation/values/texts";
import type {
  ClaimLink,
  DesktopBootstrapConfig,
  PreparedSkill,
} from "@ombrelay/types/desktop/bootstrap";

/** Keeps only the known fields, and the optional ones only when they say something. */
export function normalizeDesktopBootstrapConfig(
  input: unknown,
  forceRequireSignin: boolean,
): DesktopBootstrapConfig {
  const fields = fieldsOf(input);
  const baseUrl = nonBlank(fields.baseUrl);
  if (!baseUrl) throw new Error("baseUrl is required");
  const claimLinks = Array.isArray(fields.claimLinks) ? fields.claimLinks.flatMap(claimLinkOf) : [];
  return withoutUndefined({
    baseUrl,
    apiBaseUrl: nonBlank(fields.apiBaseUrl),
    requireSignin: forceRequireSignin || fields.requireSignin === true,
    brandAppName: nonBlank(fields.brandAppName)?.slice(0, MAX_APP_NAME_LENGTH),
    brandLogoUrl: nonBlank(fields.brandLogoUrl),
    brandIconUrl: nonBlank(fields.brandIconUrl),
    writtenAt: nonBlank(fields.writtenAt),
    claimLinks: claimLinks.length > 0 ? claimLinks : undefined,
    prepared: preparedSkillOf(fields.prepared),
  });
}

const withoutUndefined = <Fields extends object>(fields: Fields) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Fields;

const textsOf = <Name extends string>(value: unknown, ...names: Name[]) =>
  Object.fromEntries(names.map((name) => [name, nonBlank(fieldsOf(value)[name]) ?? ""])) as Record<
    Name,
    string
  >;

function claimLinkOf(value: unknown): ClaimLink[] {
  const link = textsOf(value, "id", "role", "token", "url", "expiresAt");
  const isComplete = link.id && link.role && link.url && link.expiresAt;
  return isComplete ? [withoutUndefined({ ...link, token: link.token || undefined })] : [];
}

function preparedSkillOf(value: unknown): PreparedSkill | undefined {
  const required = textsOf(value, "orgId", "orgName", "skillId", "skillTitle", "skillPath");
  if (!Object.values(required).every(Boolean)) return undefined;
  return { ...required, ...textsOf(value, "orgSlug", "skillsDir", "preparedAt") };
}

export class PackagedBootstrapOriginError extends Error {
  override name = "PackagedBootstrapOriginError";
}

/** Both addresses are sent the member's token, so a packaged build allows only the maker's own. */
export function assertPackagedDesktopBootstrapConfig(settings: DesktopBootstrapConfig): void {
  for (const address of [settings.baseUrl, settings.apiBaseUrl]) {
    if (address === undefined) continue;
    const url = URL.parse(address);
    // The scheme counts too: a blob address has the origin of the address inside it.
    const isPlainHttps = url?.protocol === "https:" && !url.username && !url.password;
    if (isPlainHttps && BRIVANE_SERVICE_ORIGINS.includes(url.origin)) continue;
    throw new PackagedBootstrapOriginError(
      `${APP_IDENTITY.displayName} connects only to Brivane's own server, not to ${describeBootstrapUrl(url)}.`,
    );
  }
}

/** Shows neither a path, a query nor credentials. */
function describeBootstrapUrl(url: URL | null): string {
  if (url?.username || url?.password) return "an address with credentials in it";
  return url && /^https?:$/.test(url.protocol) ? url.origin : "an unrecognised address";
}

/** Such settings would outlive every upgrade and keep the app on a server that never responds. */
export function assertNotRetiredDesktopBootstrapConfig({ baseUrl }: DesktopBootstrapConfig): void {
  if (RETIRED_ORIGINS.includes(URL.parse(baseUrl)?.origin ?? "")) {
    throw new Error(`baseUrl points at a retired deployment: ${baseUrl}`);
  }
}
