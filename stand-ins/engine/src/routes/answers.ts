/** Where the member answers what a run waits for. */
import type { Engine } from "../engine.ts";
import { Failure } from "../http/failure.ts";
import { textIn } from "../http/queries.ts";
import type { Call, Route } from "../http/routing.ts";

export function answerRoutes({ asks, questions }: Engine): Route[] {
  async function reply(id: string, { body }: Call) {
    const answer = await body();
    const word = textIn(answer, "reply") ?? textIn(answer, "response");
    if (!word) throw new Failure(400, "BadRequestError", '"reply" is missing.');
    asks.reply(id, word, textIn(answer, "message"));
  }

  return [
    ["GET", "/permission", ({ directory }) => asks.list(directory)],
    ["POST", "/permission/:/reply", (call) => reply(call.param(0), call)],
    ["POST", "/session/:/permissions/:", (call) => reply(call.param(1), call)],
    ["GET", "/question", ({ directory }) => questions.list(directory)],
    [
      "POST",
      "/question/:/reply",
      async ({ param, body }) => {
        const answer = await body();
        questions.reply(param(0), answer.answers ?? answer);
      },
    ],
    ["POST", "/question/:/reject", ({ param }) => questions.reject(param(0))],
  ];
}
