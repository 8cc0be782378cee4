/** Takes a session's prompts and runs them. */
import { z } from "zod";
import type { Undo } from "../changes/undo.ts";
import type { Events } from "../events.ts";
import { readShape } from "../http/queries.ts";
import type { Instances } from "../instances.ts";
import { chooseModel, modelNamed } from "../setup/providers.ts";
import type { Setup } from "../setup/setup.ts";
import { newId } from "../store/ids.ts";
import type { MessageStore } from "../store/messages.ts";
import type { SessionStore } from "../store/sessions.ts";
import type { Message, ModelName, Session, UserInfo } from "../store/types.ts";
import { takeFile } from "./prompt-files.ts";
import type { Runs } from "./runs.ts";
import type { createTurn } from "./turn.ts";

/**
 * An empty list of parts is refused, so a stored prompt has at least one part.
 */
const promptShape = z.object({
  parts: z
    .array(
      z.discriminatedUnion("type", [
        z.object({
          type: z.literal("text"),
          text: z.string(),
          synthetic: z.boolean().optional(),
          ignored: z.boolean().optional(),
        }),
        z.object({
          type: z.literal("file"),
          url: z.string(),
          mime: z.string().optional(),
          filename: z.string().optional(),
        }),
      ]),
    )
    .min(1),
  model: z.object({ providerID: z.string(), modelID: z.string() }).optional(),
  agent: z.string().optional(),
  system: z.string().optional(),
});
export type Prompt = z.infer<typeof promptShape>;

type Needs = {
  sessions: SessionStore;
  messages: MessageStore;
  undo: Undo;
  events: Events;
  instances: Instances;
  runs: Runs;
  answerMember: ReturnType<typeof createTurn>;
};
export type Prompts = ReturnType<typeof createPrompts>;

export function createPrompts(needs: Needs) {
  // Messages, sessions and runs are shared by both methods: addMessage only stores, while take
  // also starts a run.
  const { sessions, messages, events, instances, runs, undo, answerMember } = needs;

  /** Stores what the member says, with the files as they are now. */
  async function addMessage(session: Session, prompt: Prompt): Promise<Message> {
    // Reading starts for every part at once, and text passes through unchanged. A folder comes
    // back as a text part, so the type of a part may differ from the one that was sent.
    const read = prompt.parts.map(async (part) => (part.type === "file" ? takeFile(part) : part));
    // Promise.all keeps the order, so the parts stay as the member arranged them. A file that
    // can't be read rejects here, before anything of this message is stored.
    const [setup, ...parts] = await Promise.all([instances.of(session.directory).setup, ...read]);
    const agent = prompt.agent ?? usualAgent(setup);
    const id = newId("msg");
    const place = { messageID: id, sessionID: session.id };
    const info: UserInfo = {
      id,
      sessionID: session.id,
      role: "user",
      time: { created: Date.now() },
      agent,
      model: modelFor(setup, agent, prompt.model),
      ...(prompt.system && { system: prompt.system }),
    };
    // The new ids come last in the spread, so they win over fields of the same name in a part.
    const message = { info, parts: parts.map((part) => ({ ...part, ...place, id: newId("prt") })) };
    // The session is read anew, because the waits above may have left the argument outdated.
    undo.settle(sessions.get(session.id));
    messages.add(message);
    sessions.update(session.id, () => ({})); // now the latest of its folder
    events.publish(session.directory, "message.updated", { sessionID: session.id, info });
    return message;
  }

  return {
    addMessage,
    /** Stores the message and starts the turn; `done` resolves when the session is idle again. */
    async take(session: Session, prompt: Prompt) {
      // The message has to be stored first: answerMember gets the session's id and not the
      // message.
      const message = await addMessage(session, prompt);
      const instance = instances.of(session.directory);
      // Not awaited, so the caller gets the message while the turn is going on. If the session is
      // busy, the promise is that of the current run, which takes this work up next.
      const done = runs.start(session, (context) =>
        instance.use(() => answerMember(session.id, instance, context)),
      );
      // `done` is wrapped in an object because an async function that returned the bare promise
      // would wait for the whole turn.
      return { message, done };
    },
  };
}

export const readPrompt = (body: unknown): Prompt => readShape(promptShape, body);

function usualAgent({ config, agents }: Setup) {
  const first = agents.find(({ mode }) => mode !== "subagent");
  // The configured agent wins, then the first that is no subagent, then the fixed name.
  return config.default_agent ?? first?.name ?? "build";
}

/** What the prompt names, else the agent, else the configuration. The turn tells when there is none. */
function modelFor({ config, providers, agents }: Setup, agent: string, asked?: ModelName) {
  const own = agents.find(({ name }) => name === agent)?.model;
  // The first that names a model wins: with none in the prompt, an agent's own model goes before
  // the configured one. An agent name that isn't found simply adds no model.
  const named = asked ?? modelNamed(own) ?? modelNamed(config.model);
  if (named) return named;
  try {
    const { provider, model } = chooseModel(providers);
    return { providerID: provider.id, modelID: model.id };
  } catch {
    // Empty names let the member's message be stored even though no model can be chosen.
    return { providerID: "", modelID: "" };
  }
}
