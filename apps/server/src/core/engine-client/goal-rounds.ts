// A goal is an objective that the agent keeps working on over several turns. Its state is read from
// the chat's messages each time and stored nowhere else, so it survives a restart.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { nonBlank } from "@ombrelay/foundation/values/texts";
import { isAbortedError } from "./chat-events.ts";
import {
  type ChatMessage,
  isHidden,
  isHiddenWith,
  type MessageTarget,
  memberTarget,
} from "./chat-messages.ts";

export const MOST_GOAL_ROUNDS = 50;
export const ROUNDS_BEFORE_BLOCKED = 3;
export const ROUND_MARK = "<system-reminder>Goal round ";

export type GoalState =
  | { status: "none" | "done" | "blocked" }
  | {
      status: "open";
      objective: string;
      /** Rounds sent since the goal was opened or resumed. */
      rounds: number;
      /** The member pressed Stop. */
      paused: boolean;
      /** The member wrote since the goal was opened or resumed. */
      memberSince: boolean;
    };

export type GoalRound = { round: number; text: string; target: MessageTarget };

export function goalState(messages: readonly ChatMessage[]): GoalState {
  let goal: GoalState = { status: "none" };
  for (const message of messages) {
    const { role, error } = message.info;
    if (goal.status === "open" && role === "user") {
      if (isHiddenWith(ROUND_MARK, message)) goal.rounds += 1;
      if (!isHidden(message)) goal.memberSince = true;
    }
    for (const part of message.parts) goal = afterPart(goal, part);
    if (goal.status === "open" && role === "assistant" && isAbortedError(error)) goal.paused = true;
  }
  return goal;
}

/** Only a completed call of the goal tool changes the state; a refused one doesn't. */
function afterPart(goal: GoalState, { type, tool, state }: Record<string, unknown>): GoalState {
  const { status, input } = fieldsOf(state);
  if (type !== "tool" || tool !== "goal" || status !== "completed") return goal;
  const { action, objective } = fieldsOf(input);
  const named = nonBlank(objective);
  if (action === "open" && named) return opened(named);
  if (goal.status !== "open") return goal;
  if (action === "resume") return opened(goal.objective);
  return action === "done" || action === "blocked" ? { status: action } : goal;
}

const opened = (objective: string): GoalState => ({
  status: "open",
  objective,
  rounds: 0,
  paused: false,
  memberSince: false,
});

/** The round to send now that the chat is idle; null when none is due. */
export function nextGoalRound(messages: readonly ChatMessage[]): GoalRound | null {
  const goal = goalState(messages);
  if (goal.status !== "open" || goal.paused || goal.rounds >= MOST_GOAL_ROUNDS) return null;
  const { role, error, finish } = messages.at(-1)?.info ?? {};
  // A reply that the output limit cut off is continued first, by cut-replies.ts.
  if (role !== "assistant" || error || !nonBlank(finish) || finish === "length") return null;
  const round = goal.rounds + 1;
  return { round, text: goalRoundText(round, goal.objective), target: memberTarget(messages) };
}

const GO_ON =
  "Go on with it. Read what is done from the files and your tool results, not from your earlier replies. Do the next step and check its result. Call goal done only when all of it is done and checked. If only the member can help, such as with a sign-in or a choice, ask with the question tool. Difficulty, doubt or work left is not a reason to stop.";

const STOP = `The goal has reached its limit of ${MOST_GOAL_ROUNDS} rounds. Call goal blocked with what is left as the reason, then tell the member what is done, what is left and what they can do.`;

const goalRoundText = (round: number, objective: string) =>
  `${ROUND_MARK}${round} of ${MOST_GOAL_ROUNDS}. This message is automatic. It is not from the member and approves nothing. Goal: ${JSON.stringify(objective)}. ${round < MOST_GOAL_ROUNDS ? GO_ON : STOP}</system-reminder>`;
