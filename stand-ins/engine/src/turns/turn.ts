/** One turn: model calls and tool calls in turn, until the member's message is answered. */
import type { Events } from "../events.ts";
import type { Instance } from "../instances.ts";
import { isLeftOut } from "../permissions/rules.ts";
import type { PluginHost } from "../plugins/host.ts";
import type { Agent } from "../setup/agents.ts";
import { chooseModel } from "../setup/providers.ts";
import type { MessageStore } from "../store/messages.ts";
import type { SessionStore } from "../store/sessions.ts";
import type { AssistantInfo, Message, Session, UserInfo } from "../store/types.ts";
import type { Tool } from "../tool.ts";
import { unlessAborted } from "../waiting.ts";
import { beginAnswer, type PartKeeper, takeAnswer } from "./answer-parts.ts";
import { type Compaction, isFull, sinceSummary } from "./compaction.ts";
import { describeFailure } from "./failures.ts";
import type { ModelCalls, ModelRequest } from "./model-call.ts";
import { toRequestMessages } from "./request-messages.ts";
import type { RunContext } from "./runs.ts";
import { agentText, LAST_STEP_TEXT } from "./system-texts.ts";
import type { Titles } from "./title.ts";
import type { createToolCalls } from "./tool-calls.ts";

/** An agent may set its own. */
const USUAL_STEPS = 250;

type Needs = {
  sessions: SessionStore;
  messages: MessageStore;
  events: Events;
  models: ModelCalls;
  titles: Titles;
  compaction: Compaction;
  partsOf(directory: string): PartKeeper;
  runCall: ReturnType<typeof createToolCalls>;
};
/**
 * What one round of the loop works with. It is built anew each round, so `session` and `history`
 * are what the stores gave when the round began.
 */
type Step = RunContext & {
  session: Session;
  history: Message[];
  user: UserInfo;
  count: number;
  instance: Instance;
};

export function createTurn(needs: Needs) {
  const { sessions, messages, events, models, titles, compaction, partsOf, runCall } = needs;

  /** One model call and its tool calls. Returns whether the model should get their results. */
  async function takeStep(step: Step) {
    const { session, user, signal } = step;
    const info = beginAnswer(user);
    // `fill` writes into this same `info`, so the second call saves and announces the tokens,
    // finish or error that the step added.
    const keep = () => {
      messages.saveInfo(info);
      events.publish(session.directory, "message.updated", { sessionID: session.id, info });
    };
    // The answer is stored before the request is composed, so a failure there, such as a missing
    // agent, also has a message to be recorded on.
    keep();
    try {
      return await fill(info, step);
    } catch (error) {
      info.error = describeFailure(error, signal);
      throw error;
    } finally {
      info.time.completed = Date.now();
      keep();
    }
  }

  // Sends the request, takes in the answer, then runs its tool calls. What it has set on `info`
  // before a failure is still saved by `takeStep`.
  async function fill(info: AssistantInfo, step: Step) {
    const { session, history, signal } = step;
    const { directory } = session;
    const made = await unlessAborted(signal, compose(step));
    const { request, offered, agent, plugins, mayGoOnRefused } = made;
    const parts = partsOf(directory);
    const answer = await takeAnswer(info, models.stream(request), parts);
    info.tokens = answer.usage && { ...answer.usage, window: request.model.limit?.context };

    // A function rather than a list, because the session is looked up again at each call: a
    // permission stored while the tools run can still count.
    const rules = () => rulesFor(agent, sessions.find(session.id));
    const turn = { info, directory, plugins, tools: offered, rules, history, parts, signal };
    const refusals = await Promise.all(answer.calls.map((asked) => runCall(asked, turn)));
    // Without this check, an abort that no tool call threw for would set `finish` and let the loop
    // go on.
    signal.throwIfAborted();
    info.finish = answer.finish;
    // With two calls of which one was refused this is false, so the model isn't called for their
    // results, unless the setup lets it go on. An answer without calls also gives false.
    return answer.calls.length > 0 && (mayGoOnRefused || !refusals.includes(true));
  }

  /** Builds the model request, which plugins may change. */
  async function compose(step: Step) {
    const { session, history, user, instance } = step;
    const { setup, plugins, call } = await prepare(step);
    const agent = setup.agents.find(({ name }) => name === user.agent);
    if (!agent) throw new Error(`There is no agent "${user.agent}".`);

    const rules = rulesFor(agent, session);
    // `count` starts at 1, so an agent with `steps: 3` can get tools in rounds 1 and 2, and none
    // from round 3 on.
    const isLast = step.count >= (agent.steps ?? USUAL_STEPS);
    const tools = isLast ? [] : await instance.tools(rules);
    const offered = tools.filter((tool) => !isLeftOut(rules, tool.name));

    const names = { sessionID: session.id, agent: agent.name, ...user.model };
    // Plugins take files out before they first wait, so the title's call never holds their bytes.
    const replaced = plugins.trigger("message.items", names, { messages: history });
    titles.nameIfNeeded(session, history, plugins, call);
    // The request below is built from this same `history`, so the plugins must be done with it
    // first.
    await replaced;
    const system = [
      agentText(agent, session.directory, instance.worktree),
      ...setup.instructions,
      ...(user.system ? [user.system] : []),
      ...(isLast ? [LAST_STEP_TEXT] : []),
    ];
    const [texts, definitions, { headers }] = await Promise.all([
      plugins.trigger("system.texts", names, { system }),
      Promise.all(offered.map((tool) => describe(tool, plugins))),
      plugins.trigger("model.headers", names, { headers: {} }),
    ]);
    // The first text stays a message of its own and the rest become one: A, B and C give A, then B
    // and C with a blank line between. Empty texts are dropped, so a single text gives a single
    // message.
    const [first = "", ...others] = texts.system;
    const told = [first, others.join("\n\n")].filter((text) => text !== "");
    const request: ModelRequest = {
      ...call,
      headers,
      tools: definitions,
      temperature: agent.temperature,
      top_p: agent.top_p,
      messages: [
        ...told.map((content) => ({ role: "system" as const, content })),
        ...toRequestMessages(history, seesImages(call.model)),
      ],
    };
    const mayGoOnRefused = setup.config.experimental?.continue_loop_on_deny ?? false;
    return { request, offered, agent, plugins, mayGoOnRefused };
  }

  // Each round reads the stores again, then either makes room or takes a step. It returns once the
  // model needs no more results and the last message isn't the member's. A failed step or an abort
  // rejects it.
  return async function answerMember(sessionID: string, instance: Instance, context: RunContext) {
    let goesOn = false;
    // A round that only makes room counts too, and so uses up one of the agent's steps.
    for (let count = 1; ; count++) {
      const session = sessions.get(sessionID);
      const history = sinceSummary(messages.list(sessionID));
      // A message that arrived during the last step is answered by the next one.
      if (!goesOn && history.at(-1)?.info.role !== "user") return;
      const user = history.findLast(({ info }) => info.role === "user")!.info as UserInfo;
      const step = { ...context, session, history, user, count, instance };
      // Making room leaves `goesOn` as it was: if tool results were waiting for the model, the
      // next round still goes on instead of returning.
      if (isFull(history)) {
        const { plugins, call } = await unlessAborted(context.signal, prepare(step));
        await compaction.makeRoom(session, history, user, plugins, call);
      } else goesOn = await takeStep(step);
    }
  };
}

/** An agent's rules, and behind them those of the session. */
const rulesFor = (agent: Agent, session: Session | undefined) => [
  ...agent.permission,
  ...(session?.permission ?? []),
];

async function prepare({ instance, user, signal, setStatus }: Step) {
  const [setup, plugins] = await Promise.all([instance.setup, instance.plugins]);
  const { provider, model } = chooseModel(setup.providers, nameOf(user));
  return { setup, plugins, call: { provider, model, signal, onStatus: setStatus } };
}

async function describe(tool: Tool, plugins: PluginHost) {
  const { name, description, parameters } = tool;
  // The plugins' changes are for this call; the tool's own definition stays as it is.
  const definition = { description, parameters: structuredClone(parameters) };
  return { name, ...(await plugins.trigger("tool.describe", { tool: name }, definition)) };
}

/**
 * Without a `providerID` the message counts as naming no model, and `chooseModel` gets undefined.
 */
function nameOf({ model }: UserInfo) {
  return model.providerID ? model : undefined;
}

/**
 * A model that doesn't list its inputs counts as seeing images; only a list without "image", such
 * as ["text"], gives false.
 */
function seesImages(model: Record<string, unknown>) {
  const { modalities } = model as { modalities?: { input?: string[] } };
  return modalities?.input?.includes("image") ?? true;
}
