// The tool with which the agent gives its chat a goal, and the rounds that keep the chat working on
// it. The tool stores nothing: its completed calls in the chat are the goal's record.
import { nonBlank } from "@ombrelay/foundation/values/texts";
import * as z from "zod";
import { chatMessages } from "../../core/engine-client/chat-messages.ts";
import {
  goalState,
  MOST_GOAL_ROUNDS,
  nextGoalRound,
  ROUNDS_BEFORE_BLOCKED,
} from "../../core/engine-client/goal-rounds.ts";
import type { ToolContext } from "../engine-hooks.ts";
import type { PresentContext, PresentFeature } from "./feature.ts";

/**
 * Holds no state between calls: the tool and followUp each work the goal out from the chat's
 * messages.
 */
export function createGoals({
  client,
  chatOfCall,
}: Pick<PresentContext, "client" | "chatOfCall">): PresentFeature {
  // Gives the goal only while it is open and throws otherwise, so the rest of execute can rely on
  // having one. A failed read gets its own error, or it could pass for a chat without a goal.
  async function openGoalOf(chat: string) {
    const { data, error } = await client.call(
      "GET",
      `/session/${encodeURIComponent(chat)}/message`,
    );
    if (error)
      throw new Error("The goal could not be read. Try the call once more.", { cause: error });
    const goal = goalState(chatMessages(data));
    if (goal.status !== "open") throw new Error("This chat has no open goal.");
    return goal;
  }

  // Refusals are thrown, not returned: only a completed call counts when the goal is worked out
  // later, so a refused done leaves it open.
  async function execute(args: Record<string, unknown>, { sessionID }: ToolContext) {
    const { action, objective, reason } = args;
    // Handled before the lookup, as it needs no open goal. In a chat that has one, it starts the
    // count again at round 1.
    if (action === "open") {
      // The schema leaves objective and reason optional because each belongs to one action, so
      // they are insisted on here.
      if (!nonBlank(objective)) throw new Error("Give the goal an objective.");
      if ((await chatOfCall(sessionID)) !== sessionID) {
        throw new Error("A sub-agent can't open a goal. Finish your task and report back.");
      }
      return `The goal is open. Each time you end your turn you are sent on, at most ${MOST_GOAL_ROUNDS} times, until you call goal done.`;
    }
    const { rounds, memberSince } = await openGoalOf(sessionID);
    if (action === "resume") return "The goal is resumed.";
    if (action === "done") return "The goal is done. Tell the member the result.";
    if (!nonBlank(reason)) throw new Error("Give the reason why the goal is blocked.");
    // A member who wrote meanwhile may have said to stop.
    if (rounds < ROUNDS_BEFORE_BLOCKED && !memberSince) {
      // Two rounds without a message from the member end here; three rounds, or such a message
      // after fewer, get past.
      throw new Error(
        `A goal can be called blocked only after ${ROUNDS_BEFORE_BLOCKED} rounds, and this one has had ${rounds}. Try another way, or ask the member with the question tool.`,
      );
    }
    return "The goal is blocked. Tell the member what is done, what is left and what they can do.";
  }

  return {
    tools: {
      goal: {
        description:
          "Keeps you working on one objective over several turns, which follow one another at once. Open a goal for long work that one turn can't finish. Call done when all of it is done and checked, blocked when it can't be finished or has to wait for other people's answers, and resume when the member wants a stopped goal to go on.",
        args: {
          action: z.enum(["open", "resume", "done", "blocked"]),
          objective: z.string().optional().describe("For open: what must be true in the end"),
          reason: z.string().optional().describe("For blocked: what stands in the way"),
        },
        execute,
      },
    },
    // Undefined when no round is due, which leaves the idle chat to another feature that has a
    // text.
    followUp: (messages) => nextGoalRound(messages)?.text,
  };
}
