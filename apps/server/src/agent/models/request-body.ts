// What goes to the model API as the body of a call.
import { isDeepStrictEqual } from "node:util";
import { parseJsonObject } from "@ombrelay/foundation/files/json-object";
import { REQUEST_BODY_MAX_BYTES_PROXY, readBoundedBody } from "../../core/http/bodies.ts";
import type { HttpRequest } from "../../core/http/messages.ts";
import type { ModelPick } from "../../core/state/app-rows.ts";
import { BRIVANE_SESSION_HEADER } from "../prompts/engine-requests.ts";
import {
  enforcedContextWindow,
  type FactsById,
  resolveReasoningEffortToSend,
  sentModelId,
} from "./facts.ts";
import {
  type ChatBody,
  fillsWindow,
  isAgentTurn,
  prepareChatRequest,
  withModelLock,
} from "./rewrites.ts";

type Resolver<Value> = () => Promise<Value | null | undefined>;

/**
 * The settings by which chat requests are rewritten. One that returns nothing or throws is ignored.
 */
export type ChatSettings = {
  /** The level that the member chose for a chat. */
  resolveReasoningEffort?(call: { sessionID: string | null }): Promise<string | null>;
  resolveModelFacts?: Resolver<FactsById>;
  /** Asks the model API for its list of models anew, which `resolveModelFacts` then returns. */
  refreshModelFacts?(): Promise<unknown>;
  /** The model that members are locked to. */
  resolveModelLock?: Resolver<ModelPick>;
  /** The organisation's own model. */
  resolveOrgModel?: Resolver<ModelPick>;
};

export type Prepared = {
  /** The exact bytes to send, on every attempt. */
  sent?: Uint8Array<ArrayBuffer>;
  /** The parsed body, when it is a JSON object. */
  body?: ChatBody;
  /** Whether the chat is longer than its model can read, which the model API refuses. */
  isTooLong?(): boolean;
  /**
   * For a chat request that the model API refused: it may have been rewritten by an outdated list of
   * models. Returns what the current list makes of it; undefined when that is the same.
   */
  prepareAnew?(): Promise<Prepared | undefined>;
};

/**
 * Reads the body once, for all attempts. A chat request's body is rewritten according to `chat`.
 */
export async function prepareBody(
  request: HttpRequest,
  chat: ChatSettings | false,
): Promise<Prepared> {
  if (request.method === "GET" || request.method === "HEAD") return {};
  const overflow = "payload_too_large";
  const { buffer: sent } = await readBoundedBody(request, REQUEST_BODY_MAX_BYTES_PROXY, overflow);
  const received = parseJsonObject(new TextDecoder().decode(sent));
  if (!chat || !received) return { sent, body: received };

  async function prepare(settings: ChatSettings, body: ChatBody): Promise<Prepared> {
    const { prepared, window } = await prepareChat(request, body, settings);
    return {
      sent: prepared === body ? sent : Buffer.from(JSON.stringify(prepared)),
      body: prepared,
      isTooLong: () => fillsWindow(prepared, window),
    };
  }
  const first = await prepare(chat, received);
  return {
    ...first,
    async prepareAnew() {
      await unlessFailing(chat.refreshModelFacts);
      const next = await prepare(chat, received);
      return isDeepStrictEqual(next.body, first.body) ? undefined : next;
    },
  };
}

async function prepareChat(request: HttpRequest, received: ChatBody, settings: ChatSettings) {
  const chat = request.headers.get(BRIVANE_SESSION_HEADER);
  const isTurn = isAgentTurn(request);
  const { resolveReasoningEffort, resolveModelFacts, resolveModelLock, resolveOrgModel } = settings;
  const chosen = await unlessFailing(() => resolveReasoningEffort?.({ sessionID: chat }));
  const facts = (await unlessFailing(resolveModelFacts)) ?? new Map();
  const lock = isTurn ? await unlessFailing(resolveModelLock) : undefined;
  const orgModel = await unlessFailing(resolveOrgModel);

  const { body, pick } = isTurn
    ? withModelLock(received, chat, lock ?? null)
    : { body: received, pick: null };
  const known = typeof body["model"] === "string" && facts.get(body["model"]);
  const window = known ? enforcedContextWindow(known) : null;
  const prepared = prepareChatRequest(body, {
    resolveLevel(model) {
      // The lock fixes the model but not the level: the member's own choice comes first.
      const usual = pick ?? (model === orgModel?.chat ? orgModel : undefined);
      return resolveReasoningEffortToSend({ facts, model, stored: chosen ?? usual?.effort });
    },
    window,
    mayRaiseLimit: isTurn,
    resolveModel: (model) => sentModelId(facts, model),
  });
  return { prepared, window };
}

/** A preference that can't be read must not make the chat fail. */
async function unlessFailing<Value>(read?: () => Value): Promise<Awaited<Value> | undefined> {
  try {
    return await read?.();
  } catch {
    return undefined;
  }
}
