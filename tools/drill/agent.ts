// Sets the agent to work as the window does.
import { setTimeout as pause } from "node:timers/promises";
import type { Ask } from "./caller.ts";
import { listProcesses } from "./processes.ts";
import { MEMBER_WORD } from "./secrets.ts";

const LOOK_EVERY_MS = 50;
const TURN_LIMIT_MS = 20_000;

export type Agent = ReturnType<typeof createAgent>;

export function createAgent(ask: Ask, workspace: string) {
  const here = `/workspace/${workspace}`;
  let longCommands = 0;

  /** In a chat of its own. */
  async function prompt(text: string) {
    const { item } = await ask<{ item: { id: string } }>(`POST ${here}/sessions`, {
      title: `${MEMBER_WORD}: ${text.slice(0, 60)}`,
    });
    const inEngine = `${here}/opencode/session/${item.id}`;
    await ask(`POST ${inEngine}/prompt_async`, { parts: [{ type: "text", text }] });
    return { id: item.id, inEngine };
  }

  /** Done when a tool call has completed, or when the chat holds the expected words. */
  async function work(text: string, expected = '"status":"completed"'): Promise<void> {
    const { id, inEngine } = await prompt(text);
    try {
      const end = Date.now() + TURN_LIMIT_MS;
      while ((await ask<Record<string, unknown>>(`GET ${here}/opencode/session/status`))[id]) {
        if (Date.now() > end) throw new Error("The agent wasn't done in time.");
        await pause(LOOK_EVERY_MS);
      }
      const said = JSON.stringify(await ask(`GET ${inEngine}/message`));
      if (said.includes(expected)) return;
      const [error = ""] = /"error":.{0,300}/.exec(said) ?? [];
      throw new Error(`The agent didn't do it. ${error}`);
    } finally {
      // With a model that hangs it would work on.
      await ask(`DELETE ${here}/sessions/${id}`).catch(() => {});
    }
  }

  return {
    work,
    write: (name: string, words: string) => work(`write ${words} to ${name}`),

    /** Leaves a command running that would outlive the drill. */
    async startLongCommand(): Promise<void> {
      // The tool call counts as running before its process exists, so the process is waited for.
      const command = `sleep 3000.${process.pid}${(longCommands += 1)}`;
      await prompt(`run \`${command}\``);
      const end = Date.now() + TURN_LIMIT_MS;
      while (!(await listProcesses()).some((one) => one.command === command)) {
        if (Date.now() > end) throw new Error("The agent didn't start the command in time.");
        await pause(LOOK_EVERY_MS);
      }
    },
  };
}
