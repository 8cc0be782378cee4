// Binds the model proxy to one server: who may call, and the settings that each call follows.
import { environmentValue } from "@ombrelay/foundation/environment-values";
import { getBrivaneAccessTokenProvider } from "../desktop-slots/access-token.ts";
import { requireClient } from "../http/authentication.ts";
import { ApiError } from "../http/errors.ts";
import { externalFetch } from "../http/outbound.ts";
import type { ServerLogger } from "../http/server-log.ts";
import type { TokenService } from "../http/tokens.ts";
import { extractBrivaneOrganization, readBrivaneModelFacts } from "../models/facts-cache.ts";
import { handleBrivaneProxy } from "../models/gateway.ts";
import { extractBrivaneReasoningEffort } from "../models/reasoning-choices.ts";
import { readStoredModelLock, readStoredOrgModel } from "../state/app-rows.ts";
import { readOmbrelayAppConfig, type SettingsDocument } from "../state/settings-documents.ts";
import type { ModelCalls } from "../telemetry/model-calls.ts";
import type { ServerConfig } from "./server-config.ts";

type Needs = {
  config: ServerConfig;
  tokens: TokenService;
  logger: ServerLogger;
  modelCalls: ModelCalls;
};

export type ModelProxy = (request: Request, url: URL) => Promise<Response>;

export function createModelProxy({ config, tokens, logger, modelCalls }: Needs): ModelProxy {
  return (request, url) => {
    let read: Promise<SettingsDocument> | undefined;
    const settings = () => (read ??= readOmbrelayAppConfig(config));

    return handleBrivaneProxy({
      request,
      url,
      async authorize() {
        const { scope } = await requireClient(request, tokens);
        if (scope !== "viewer") return;
        throw new ApiError(403, "forbidden", "A viewer token cannot use the Brivane proxy.");
      },
      resolveOrganization: async () => extractBrivaneOrganization(await settings()),
      resolveReasoningEffort: async ({ sessionID }) =>
        extractBrivaneReasoningEffort(await settings(), sessionID),
      resolveModelFacts: async () => readBrivaneModelFacts(config, await settings()),
      resolveModelLock: () => readStoredModelLock(config),
      resolveOrgModel: () => readStoredOrgModel(config),
      logFirstRequest: logger.log,
      modelCalls,
      evalCallLog: environmentValue(process.env, "OMBRELAY_EVAL_MODEL_CALLS"),
      evalBodies: environmentValue(process.env, "OMBRELAY_EVAL_MODEL_BODIES"),
      getAccessToken: getBrivaneAccessTokenProvider(),
      upstreamFetch: externalFetch,
    });
  };
}
