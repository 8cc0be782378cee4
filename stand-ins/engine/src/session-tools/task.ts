/*
 * Lets one agent hand work to another, which does it in a child session. A call checks the agent's
 * name, the permission and the nesting depth before it creates anything, then prompts the new
 * session and waits for its turn to end. The result is read back from the message store, not from
 * the run itself.
 */
import { z } from "zod";
import type { Setup } from "../setup/setup.ts";
import type { MessageStore } from "../store/messages.ts";
import type { SessionStore } from "../store/sessions.ts";
import { defineTool } from "../tools/define.ts";
import type { Prompts } from "../turns/prompts.ts";
import type { Runs } from "../turns/runs.ts";
import { unlessAborted } from "../waiting.ts";

/** How deeply sessions may be nested by delegating work. */
const MAX_DEPTH = 3;

type Needs = { sessions: SessionStore; messages: MessageStore; prompts(): Prompts; runs: Runs };

const input = z.object({
  agent: z.string().describe("The name of the agent"),
  description: z.string().describe("The work in a few words"),
  prompt: z.string().min(1).describe("The work, with all that the agent must know"),
});

/** Hands a piece of work to another agent, which does it in a session of its own. */
export function createTaskTool({ agents }: Setup, needs: Needs) {
  const { sessions, messages, prompts, runs } = needs;
  // Both "subagent" and "all" pass. `run` looks the name up in this same list, so a primary agent
  // can't be given work even if the model names it.
  const helpers = agents.filter(({ mode }) => mode !== "primary");
  const offered = helpers.map(({ name, description }) => `- ${name}: ${description ?? ""}`);
  return defineTool({
    name: "task",
    description: `Has another agent do a piece of work by itself and answers what it reports. It knows nothing of this conversation, so tell it all it needs. The agents:\n${offered.join("\n")}`,
    input,
    async run({ agent, description, prompt }, context) {
      const helper = helpers.find(({ name }) => name === agent);
      if (!helper) {
        const names = helpers.map(({ name }) => name).join(", ");
        throw new Error(`There is no agent "${agent}" for this. There are: ${names}.`);
      }
      await context.ask({ permission: "task", patterns: [agent], always: ["*"] });
      const parent = sessions.get(context.sessionID);
      // Depth counts the sessions above: a top session has 0, its child 1, the next 2. A session
      // at 3 is refused, so a chain holds at most four sessions.
      if (depthOf(parent.id) >= MAX_DEPTH) {
        throw new Error("This work was handed on often enough: do it yourself.");
      }
      const session = sessions.create({
        directory: context.directory,
        parentID: parent.id,
        title: description,
        // A session's rules also apply to its sub-agents.
        permission: parent.permission,
      });
      context.metadata({ title: description, metadata: { sessionID: session.id } });
      try {
        // An agent with a model of its own keeps it; others work with the asking agent's.
        const model = helper.model ? undefined : modelOf(context.sessionID, context.messageID);
        const asked = { parts: [{ type: "text" as const, text: prompt }], agent, model };
        const { done } = await prompts().take(session, asked);
        // There are two waits: `take` settles with an object whose `done` is a promise of its own,
        // and only waiting for that one is tied to the asking call's `abort`.
        await unlessAborted(context.abort, done);
      } finally {
        // Runs after success, failure and abort alike. Without it, a helper whose caller has given
        // up could go on working.
        await runs.abort(session.id);
      }
      return {
        title: description,
        output: reportOf(session.id),
        metadata: { sessionID: session.id },
      };
    },
  });

  function depthOf(id: string | undefined): number {
    // Climbs by `parentID` until a session has none. A session that isn't found also ends the
    // climb and adds nothing.
    const parent = id && sessions.find(id)?.parentID;
    return parent ? 1 + depthOf(parent) : 0;
  }

  function modelOf(sessionID: string, messageID: string) {
    const { info } = messages.get(sessionID, messageID);
    // Only an assistant's message is taken to name the model in use; for another role the choice
    // is left to `take`.
    if (info.role !== "assistant") return undefined;
    return { providerID: info.providerID, modelID: info.modelID };
  }

  function reportOf(sessionID: string) {
    const last = messages.list(sessionID, 1)[0];
    // A recorded error becomes a throw, so the asking agent's call fails instead of passing off a
    // half-finished text as the report.
    if (last?.info.role === "assistant" && last.info.error) {
      throw new Error(`The agent failed: ${last.info.error.data.message}`);
    }
    const texts = last?.parts.filter((part) => part.type === "text") ?? [];
    // The fixed sentence also covers a session without messages and a last message without text
    // parts.
    return texts.map(({ text }) => text).join("\n\n") || "(The agent reported nothing.)";
  }
}
