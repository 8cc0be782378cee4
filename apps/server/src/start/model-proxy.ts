// Binds the model proxy to one server: who may call, and the settings that each call follows.
import { appVariable } from "@ombrelay/foundation/process/app-variables";
import { extractBrivaneOrganization, readBrivaneModelFacts } from "../agent/models/facts-cache.ts";
import { fetchBrivaneModels } from "../agent/models/fetch-models.ts";
import { handleBrivaneProxy } from "../agent/models/gateway.ts";
import type { ModelCalls } from "../agent/models/model-calls.ts";
import {
  extractBrivaneReasoningEffort,
  readReasoningChoices,
} from "../agent/models/reasoning-choices.ts";
import type { ServerConfig } from "../core/config/server-config.ts";
import { getBrivaneAccessTokenProvider } from "../core/desktop-slots/access-token.ts";
import { findChatUpwards } from "../core/engine-client/chat-ancestors.ts";
import { createWorkspaceOpencodeClient } from "../core/engine-client/client.ts";
import { requireClient } from "../core/http/authentication.ts";
import { ApiError } from "../core/http/errors.ts";
import type { HttpRequest, HttpResponse } from "../core/http/messages.ts";
import { externalFetch } from "../core/http/outbound.ts";
import type { ServerLogger } from "../core/http/server-log.ts";
import type { TokenService } from "../core/http/tokens.ts";
import { readStoredModelLock, readStoredOrgModel } from "../core/state/app-rows.ts";
import { readOmbrelayAppConfig, type SettingsDocument } from "../core/state/settings-documents.ts";

type Needs = {
  config: ServerConfig;
  tokens: TokenService;
  logger: ServerLogger;
  modelCalls: ModelCalls;
};

export type ModelProxy = (request: HttpRequest, url: URL) => Promise<HttpResponse>;

/**
 * Builds the handler for model calls. What it is given here lasts as long as the server, while the
 * settings are read anew for each request, so a changed choice counts from the next call on.
 */
export function createModelProxy({ config, tokens, logger, modelCalls }: Needs): ModelProxy {
  return (request, url) => {
    // Keeps the promise and not its result, so that resolvers which ask at the same moment share
    // one read.
    let read: Promise<SettingsDocument> | undefined;
    const settings = () => (read ??= readOmbrelayAppConfig(config));
    const organisation = async () => extractBrivaneOrganization(await settings());

    return handleBrivaneProxy({
      request,
      url,
      // A token that `requireClient` accepts may still be a viewer's, which is refused here with
      // 403. Returning without a value lets the call go on.
      async authorize() {
        const { scope } = await requireClient(request, tokens);
        if (scope !== "viewer") return;
        throw new ApiError(403, "forbidden", "A viewer token cannot use the Brivane proxy.");
      },
      resolveOrganization: organisation,
      async resolveReasoningEffort({ sessionID }) {
        // Hides the outer `read` on purpose of one document: the chat is searched for and its
        // level looked up in the same settings.
        const read = await settings();
        return extractBrivaneReasoningEffort(read, await chatWithLevel(config, read, sessionID));
      },
      resolveModelFacts: async () => readBrivaneModelFacts(config, await settings()),
      async refreshModelFacts() {
        await fetchBrivaneModels({ config, brivaneFetch: externalFetch, signal: request.signal });
        // The kept settings are from before the fetch. Unless they are dropped,
        // `resolveModelFacts` would go on answering from them for the rest of this request. If the
        // fetch throws, they stay.
        read = undefined;
      },
      // The lock and the organisation's model are stored by organisation, so both wait for the
      // settings to say which one it is.
      resolveModelLock: async () => readStoredModelLock(config, await organisation()),
      resolveOrgModel: async () => readStoredOrgModel(config, await organisation()),
      logFirstRequest: logger.log,
      modelCalls,
      evalCallLog: appVariable("OMBRELAY_EVAL_MODEL_CALLS"),
      evalBodies: appVariable("OMBRELAY_EVAL_MODEL_BODIES"),
      getAccessToken: getBrivaneAccessTokenProvider(),
      upstreamFetch: externalFetch,
    });
  };
}

/** A sub-agent works at the level that the member chose for the chat above it. */
async function chatWithLevel(
  config: ServerConfig,
  settings: SettingsDocument,
  chat: string | null,
): Promise<string | null> {
  const { bySession } = readReasoningChoices(settings);
  const { engineInstances, workspaces } = config;
  // Any folder in which the engine works will do, since it finds a chat by its id.
  const used = workspaces.find((one) => engineInstances.isOurs(one) && engineInstances.has(one));
  // Saves a call to the engine where it can't change the level: without a chat, without an engine
  // to ask, or while no chat has a level of its own.
  if (!chat || !used || Object.keys(bySession).length === 0) return chat;
  const client = createWorkspaceOpencodeClient(config, used);
  // Goes from the chat to its parents and stops at the first with a stored choice. With a choice
  // for `ses_top` alone, its child `ses_sub` yields `ses_top`. `hasOwn` keeps names that objects
  // inherit from counting as chats.
  const found = findChatUpwards(client, chat, (one) => Object.hasOwn(bySession, one));
  // A failed search, or one that finds nothing, falls back to the chat itself, so that an engine
  // which can't answer doesn't make the model call fail.
  return (await found.catch(() => undefined)) ?? chat;
}
