// Asks a small model of the maker which jobs a chat's messages ask for.
import { withBoundedBody } from "@ombrelay/foundation/async/bounded-read";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { chatModels, type FactsById, takesReasoningEffort } from "../../agent/models/facts.ts";
import {
  extractBrivaneOrganization,
  readBrivaneModelFacts,
} from "../../agent/models/facts-cache.ts";
import { handleBrivaneProxy } from "../../agent/models/gateway.ts";
import type { UpstreamFetch } from "../../agent/models/model-api.ts";
import { PROMPT_SECTIONS } from "../../agent/prompts/section-texts.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { getBrivaneAccessTokenProvider } from "../../core/desktop-slots/access-token.ts";
import { REMOTE_ADDRESS_HEADER } from "../../core/http/listener.ts";
import { BRIVANE_PROXY_PREFIX } from "../../core/state/model-provider.ts";
import {
  readOmbrelayAppConfig,
  type SettingsDocument,
} from "../../core/state/settings-documents.ts";
import type { IsWanted } from "./outbox.ts";

/**
 * The clock starts before the proxy handler asks for a token, so a slow renewal uses up part of
 * this minute.
 */
const LABEL_LIMIT_MS = 60_000;

/** There is no fallback: labels aren't worth the price of a larger model. */
const usageLabelModel = (facts: FactsById) => chatModels(facts).find(({ id }) => /flash/i.test(id));

/** The model's answer; null when the organisation has no labelling model. */
export async function askForLabel(
  config: ServerConfig,
  fetch: UpstreamFetch,
  request: string,
  isWanted: IsWanted,
) {
  const settings = await readOmbrelayAppConfig(config);
  const facts = await readBrivaneModelFacts(config, settings);
  // Empty facts say nothing about which models exist, so this throws, while known facts without a
  // match return null below. The caller can thus tell "not yet" from "none".
  if (facts.size === 0) throw new Error("the models are not known yet");
  const model = usageLabelModel(facts);
  if (!model) return null;
  return completeThroughBrivaneProxy(config, settings, fetch, {
    model: model.id,
    system: PROMPT_SECTIONS["usage-job-label"],
    user: request,
    signal: AbortSignal.timeout(LABEL_LIMIT_MS),
    reasoningEffort: takesReasoningEffort(model) ? "low" : undefined,
    isWanted,
  });
}

type Completion = {
  model: string;
  system: string;
  user: string;
  signal: AbortSignal;
  /**
   * Undefined for a model that doesn't take it; JSON.stringify then drops the key, so the body has
   * no reasoning_effort at all.
   */
  reasoningEffort?: string;
  isWanted: IsWanted;
};

/** One reply, by way of the handler that the engine's model calls pass. It makes no span. */
async function completeThroughBrivaneProxy(
  config: ServerConfig,
  settings: SettingsDocument,
  upstreamFetch: UpstreamFetch,
  { model, system, user, signal, reasoningEffort, isWanted }: Completion,
): Promise<string> {
  // The handler is called as a function, so no connection to this address is opened here. It only
  // needs a full URL under the proxy prefix.
  const url = new URL(`http://127.0.0.1${BRIVANE_PROXY_PREFIX}/chat/completions`);
  const messages = [
    { role: "system", content: system },
    { role: "user", content: user },
  ];
  // The parsing below needs one whole JSON reply, hence stream: false. The remote address header
  // is set by hand, as this request doesn't arrive over a socket.
  const answer = await handleBrivaneProxy({
    url,
    request: new Request(url, {
      method: "POST",
      headers: { "content-type": "application/json", [REMOTE_ADDRESS_HEADER]: "127.0.0.1" },
      body: JSON.stringify({ model, stream: false, messages, reasoning_effort: reasoningEffort }),
      signal,
    }),
    authorize: async () => {}, // the call is the server's own
    resolveOrganization: async () => extractBrivaneOrganization(settings),
    resolveModelFacts: () => readBrivaneModelFacts(config, settings),
    // isWanted is asked after the await, not before: if the member leaves during a renewal, the
    // fresh token is withheld, nothing goes upstream and the call ends in an error.
    async getAccessToken(options) {
      const token = await getBrivaneAccessTokenProvider()?.(options);
      return isWanted() ? token : null;
    },
    upstreamFetch: async (...call) => withBoundedBody(await upstreamFetch(...call)),
  });
  // Each level goes through fieldsOf, so a reply without choices or a message leaves content
  // undefined instead of raising a TypeError. A body that isn't JSON already rejects here, before
  // the status is looked at.
  const { choices } = fieldsOf(await answer.json());
  const { content } = fieldsOf(fieldsOf(Array.isArray(choices) && choices[0])["message"]);
  // An ok answer without text content falls through to the throw as well, so the error can carry
  // status 200.
  if (answer.ok && typeof content === "string") return content;
  throw new Error(`brivaneai answered ${answer.status}`);
}
