/*
 * Lists the models and answers chat completions, either through another model or with a reply made
 * here. Both endpoints check the caller's organisation first. A chat request is then parsed and,
 * if another model is set, handed to it; otherwise the reply and its token counts are worked out
 * here and sent whole or as a stream of events. One prompt cache serves all callers for as long as
 * the service lives.
 */
import { ReadableStream } from "node:stream/web";
import type { Members } from "../members.ts";
import { readChatRequest, tokensIn } from "../model/chat-request.ts";
import { completionOf } from "../model/completion.ts";
import { MODELS } from "../model/models.ts";
import { askOtherModel, type OtherModel } from "../model/other-model.ts";
import { createPromptCache } from "../model/prompt-cache.ts";
import { replyTo } from "../model/reply.ts";
import { errorObject, type Service } from "../service.ts";

type Needs = {
  members: Members;
  otherModel?: OtherModel | undefined;
  /** Between the pieces of a streamed response. */
  pauseMs: number;
};

export function createModelApi({ members, otherModel, pauseMs }: Needs): Service {
  const cache = createPromptCache();

  /** The organisation may be missing, so that an engine can call without the app in between. */
  const check = (request: Request) => members.organizationOf(request, "x-brivane-org");

  return {
    showsContent: true,
    errorBody: errorObject,
    endpoints: {
      "GET /v1/models": (request) => {
        check(request);
        return Response.json({ data: MODELS });
      },
      "POST /v1/chat/completions": async (call) => {
        check(call);
        const { request, model, effort } = readChatRequest(await call.text());
        // Returns before the prompt cache is touched. The signal goes along, so that a caller who
        // hangs up can end the other model's work too.
        if (otherModel) return await askOtherModel(otherModel, request, call.signal);

        // The order in which the real gateway reads a request, and caches it.
        const [first, ...rest] = request.messages;
        // The tools stand between the first message and the rest: messages A, B, C with tools T
        // give `[A,T,[B,C]]`. A message added at the end leaves the text before it unchanged, so a
        // longer conversation still shares its beginning with the earlier one.
        const prompt = JSON.stringify([first, request.tools, rest]);
        const completion = completionOf(replyTo(request, effort), {
          model: model.id,
          promptTokens: tokensIn(prompt),
          cachedTokens: tokensIn(cache.cachedPart(prompt)),
          room: request.max_tokens ?? Number.POSITIVE_INFINITY,
        });
        if (!request.stream) return Response.json(completion.whole());
        return new Response(ReadableStream.from(completion.events(pauseMs)), {
          headers: { "content-type": "text/event-stream", "cache-control": "no-cache" },
        });
      },
    },
  };
}
