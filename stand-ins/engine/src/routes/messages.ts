import type { Engine } from "../engine.ts";
import { Failure } from "../http/failure.ts";
import { numberIn, textIn } from "../http/queries.ts";
import type { Route } from "../http/routing.ts";
import { chooseModel } from "../setup/providers.ts";
import type { UserInfo } from "../store/types.ts";
import { sinceSummary } from "../turns/compaction.ts";
import { readPrompt } from "../turns/prompts.ts";

export function messageRoutes(engine: Engine): Route[] {
  const { sessions, messages, prompts, commands, runs, undo, instances, compaction } = engine;

  function atRest(id: string) {
    if (runs.isBusy(id)) throw new Failure(400, "BusyError", "The session is at work.");
    return sessions.get(id);
  }
  const latest = (sessionID: string) => messages.list(sessionID, 1)[0];

  return [
    [
      "GET",
      "/session/:/message",
      ({ param, query }) => messages.list(sessions.get(param(0)).id, numberIn(query, "limit")),
    ],
    ["GET", "/session/:/message/:", ({ param }) => messages.get(param(0), param(1))],
    [
      "POST",
      "/session/:/message",
      async ({ param, body }) => {
        const { done } = await prompts.take(sessions.get(param(0)), readPrompt(await body()));
        await done;
        return latest(param(0));
      },
    ],
    [
      "POST",
      "/session/:/prompt_async",
      async ({ param, body }) => {
        await prompts.take(sessions.get(param(0)), readPrompt(await body()));
      },
    ],
    [
      "POST",
      "/session/:/command",
      async ({ param, body }) => {
        const asked = await body();
        const parts = Array.isArray(asked.parts) ? asked.parts : [];
        // A command's own text is a part too, so none needs to come with it.
        const prompt = parts.length > 0 ? readPrompt(asked) : { parts: [] };
        const name = (textIn(asked, "command") ?? "").replace(/^\//, "");
        const words = textIn(asked, "arguments") ?? "";
        const session = sessions.get(param(0));
        const { done } = await commands.runCommand(session, name, words, prompt);
        await done;
        return latest(session.id);
      },
    ],
    [
      "POST",
      "/session/:/shell",
      async ({ param, body }) => {
        const line = textIn(await body(), "command");
        if (!line?.trim()) throw new Failure(400, "BadRequestError", '"command" is missing.');
        return commands.runShellLine(atRest(param(0)), line);
      },
    ],
    ["POST", "/session/:/abort", ({ param }) => runs.abort(sessions.get(param(0)).id)],
    [
      "POST",
      "/session/:/revert",
      async ({ param, body }) =>
        undo.revert(atRest(param(0)), textIn(await body(), "messageID") ?? ""),
    ],
    ["POST", "/session/:/unrevert", ({ param }) => undo.unrevert(atRest(param(0)))],
    [
      "POST",
      "/session/:/summarize",
      async ({ param }) => {
        const session = atRest(param(0));
        const instance = instances.of(session.directory);
        const [{ providers }, plugins] = await Promise.all([instance.setup, instance.plugins]);
        const history = sinceSummary(messages.list(session.id));
        const user = history.findLast(({ info }) => info.role === "user")?.info as UserInfo;
        if (!user) throw new Failure(400, "BadRequestError", "There is nothing to summarise.");
        const call = chooseModel(providers, user.model);
        await runs.start(session, ({ signal, setStatus }) =>
          compaction.summarise(session, history, user, plugins, {
            ...call,
            signal,
            onStatus: setStatus,
          }),
        );
      },
    ],
  ];
}
