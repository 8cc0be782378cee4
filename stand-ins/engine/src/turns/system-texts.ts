/** What the model is told before the conversation begins. */
import type { Agent } from "../setup/agents.ts";

/**
 * Stands in when an agent has no prompt or a blank one.
 */
const USUAL_PROMPT = `You are an assistant that works in the member's folder with the tools you are given.
Do what is asked with them, look before you change something, and answer shortly.`;

/** The agent's prompt, ended by the facts of its environment. Plugins know an agent's turn by this form. */
export function agentText(agent: Agent, directory: string, worktree: string) {
  // Gathered anew at each call, so the date is that of the moment, in local time. A worktree of
  // "/" is taken to mean that the folder is in no git repository.
  const facts = [
    `Working directory: ${directory}`,
    `Is directory a git repo: ${worktree === "/" ? "no" : "yes"}`,
    `Platform: ${process.platform}`,
    `Today's date: ${new Date().toDateString()}`,
  ];
  // The environment block closes the text, whichever prompt begins it, with one blank line between
  // them.
  return [
    agent.prompt?.trim() || USUAL_PROMPT,
    "",
    "Here is some useful information about the environment you are running in:",
    "<env>",
    ...facts.map((fact) => `  ${fact}`),
    "</env>",
  ].join("\n");
}

/**
 * The 50 characters are only a request to the model. What title.ts enforces is the first line that
 * isn't blank, cut to 80 characters.
 */
export const TITLE_PROMPT =
  "Write a title for the conversation that follows: at most 50 characters, in the member's language. Answer with the title alone.";

export const SUMMARY_PROMPT =
  "You are given a conversation between a member and an assistant that works with tools. Write a summary from which the assistant can go on without having seen the rest: what was asked, what was done, which files matter, what is left to do, and every wish of the member that still holds.";

export const LAST_STEP_TEXT =
  "This turn has reached its limit of steps, so no tools are offered now. Say what is done and what is left.";
