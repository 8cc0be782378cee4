// The engine's one model provider: the app's own model proxy, reached with the server's token.
// Whatever the stored record says, no prompt and no token goes anywhere else.
import { isRecord } from "@ombrelay/foundation/values/plain-object";

export const BRIVANE_PROVIDER_ID = "brivane";

/** The package the engine loads; another one would be another provider under the same name. */
export const BRIVANE_PROVIDER_NPM = "@ai-sdk/openai-compatible";

/** The model proxy's path on the local server. */
export const BRIVANE_PROXY_PREFIX = "/brivane/v1";

/**
 * Written as references to the engine's environment, so that its configuration file holds no secret
 * and stays the same when the port or the token changes.
 */
export const BRIVANE_PROVIDER_OPTIONS = Object.freeze({
  baseURL: `{env:OMBRELAY_SERVER_URL}${BRIVANE_PROXY_PREFIX}`,
  apiKey: "{env:OMBRELAY_SERVER_TOKEN}",
});

/** The options that name a provider's address or its credential. */
export const IDENTITY_OPTION_KEYS = ["baseURL", "baseUrl", "apiKey"] as const;

type ProviderMap = Readonly<Record<string, unknown>>;

/** The entry as the engine gets it. Only the name and the models are taken from the record. */
export function pinBrivaneProvider(entry: unknown) {
  const { name, models } = isRecord(entry) ? entry : {};
  return {
    ...(name !== undefined && { name }),
    npm: BRIVANE_PROVIDER_NPM,
    options: { ...BRIVANE_PROVIDER_OPTIONS },
    ...(isRecord(models) && { models: withoutOwnProviders(models) }),
  };
}

// A package or an address set on a model would override the provider's.
const withoutOwnProviders = (models: Record<string, unknown>) =>
  Object.fromEntries(
    Object.entries(models).map(([id, model]) => {
      if (!isRecord(model)) return [id, model];
      const { provider, ...rest } = model;
      return [id, rest];
    }),
  );

/** The provider map as the engine gets it; nothing is added to a map without the app's provider. */
export const withBrivanePinned = <Providers extends ProviderMap>(providers: Providers) =>
  Object.hasOwn(providers, BRIVANE_PROVIDER_ID)
    ? { ...providers, [BRIVANE_PROVIDER_ID]: pinBrivaneProvider(providers[BRIVANE_PROVIDER_ID]) }
    : providers;

/** Whether a patch of the entry names another package, address or credential than the app's own. */
export function changesBrivaneIdentity(patch: unknown): boolean {
  const { npm = BRIVANE_PROVIDER_NPM, options } = isRecord(patch) ? patch : {};
  if (npm !== BRIVANE_PROVIDER_NPM) return true;
  if (!isRecord(options)) return false;
  const own: Record<string, string> = BRIVANE_PROVIDER_OPTIONS;
  return IDENTITY_OPTION_KEYS.some(
    (key) => Object.hasOwn(options, key) && options[key] !== own[key],
  );
}

type ServerAddress = { url: string; token: string };

/** What the engine resolves the pinned entry to, when started with this address and token. */
export const expectedBrivaneProvider = ({ url, token }: ServerAddress) => ({
  npm: BRIVANE_PROVIDER_NPM,
  options: { baseURL: `${url}${BRIVANE_PROXY_PREFIX}`, apiKey: token },
});

/** What the engine should report for each provider of the record. */
export const expectedProviders = (
  providers: ProviderMap,
  server: ServerAddress,
): Record<string, unknown> =>
  Object.hasOwn(providers, BRIVANE_PROVIDER_ID)
    ? { ...providers, [BRIVANE_PROVIDER_ID]: expectedBrivaneProvider(server) }
    : { ...providers };
