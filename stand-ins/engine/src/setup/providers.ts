/** The model providers of the configuration, and the model a prompt gets. */
import { Failure } from "../http/failure.ts";
import type { ModelName } from "../store/types.ts";
import type { Config, ModelConfig, ProviderConfig } from "./config-file.ts";
import { withReferences } from "./config-file.ts";
import type { Environment } from "./places.ts";

export type Provider = ProviderConfig & {
  id: string;
  name: string;
  options: NonNullable<ProviderConfig["options"]>;
  models: Record<string, ModelConfig & { id: string }>;
};

/**
 * References are resolved in `options` alone, and only for providers that pass the filter. An
 * unreadable file named by one of these rejects the whole list, while one named by a disabled
 * provider is never opened.
 */
export async function readProviders(
  config: Config,
  environment: Environment,
  configFile: string | undefined,
): Promise<Provider[]> {
  // Without `enabled_providers` each provider may pass, but an empty list lets none through. Being
  // listed as disabled outweighs being listed as enabled.
  const offered = Object.entries(config.provider ?? {}).filter(
    ([id]) =>
      (config.enabled_providers?.includes(id) ?? true) && !config.disabled_providers?.includes(id),
  );
  return Promise.all(
    offered.map(async ([id, provider]) => ({
      ...provider,
      id,
      name: provider.name ?? id,
      options: await withReferences(provider.options ?? {}, environment, configFile),
      models: Object.fromEntries(
        Object.entries(provider.models ?? {}).map(([model, facts]) => [
          model,
          { ...facts, id: model },
        ]),
      ),
    })),
  );
}

/** The first name that is given; without any, the first model there is. */
export function chooseModel(providers: Provider[], ...names: (ModelName | undefined)[]) {
  // Callers pass names in order of preference. The first defined one is final: if its model isn't
  // offered, the call fails rather than trying the next name.
  const named = names.find((name) => name !== undefined);
  const provider = named
    ? providers.find(({ id }) => id === named.providerID)
    : providers.find(({ models }) => Object.keys(models).length > 0);
  // Without a name, the provider was picked for having at least one model, so its first key
  // exists.
  const modelID = named?.modelID ?? Object.keys(provider?.models ?? {})[0];
  const model = modelID === undefined ? undefined : provider?.models[modelID];
  if (provider && model) return { provider, model };
  const message = named
    ? `The model ${named.providerID}/${named.modelID} is not offered.`
    : "No model is offered.";
  throw new Failure(400, "ProviderModelNotFoundError", message);
}

/** Reads "provider/model"; a model's own name may hold slashes. */
export function modelNamed(text: unknown): ModelName | undefined {
  if (typeof text !== "string") return undefined;
  const slash = text.indexOf("/");
  // Refuses both "x" (-1) and "/x" (0). "a/b/c" passes, with provider "a" and model "b/c".
  if (slash < 1) return undefined;
  return { providerID: text.slice(0, slash), modelID: text.slice(slash + 1) };
}
