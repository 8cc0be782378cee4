// Sets the agent to work as the window does.
import { setTimeout as pause } from "node:timers/promises";
import type { Ask } from "./caller.ts";

const LOOK_EVERY_MS = 50;
const TURN_LIMIT_MS = 10_000;

export type Agent = ReturnType<typeof createAgent>;

export function createAgent(ask: Ask, workspace: string) {
  const here = `/workspace/${workspace}`;

  /** In a chat of its own; answers the chat's address in the engine. */
  async function prompt(text: string): Promise<{ id: string; chat: string }> {
    const { item } = await ask<{ item: { id: string } }>(`POST ${here}/sessions`, { title: text });
    const chat = `${here}/opencode/session/${item.id}`;
    await ask(`POST ${chat}/prompt_async`, { parts: [{ type: "text", text }] });
    return { id: item.id, chat };
  }

  return {
    /** Done when the file is written. */
    async write(name: string, words: string): Promise<void> {
      const { id, chat } = await prompt(`write ${words} to ${name}`);
      try {
        const end = Date.now() + TURN_LIMIT_MS;
        while ((await ask<Record<string, unknown>>(`GET ${here}/opencode/session/status`))[id]) {
          if (Date.now() > end) throw new Error("The agent wasn't done in time.");
          await pause(LOOK_EVERY_MS);
        }
        const said = JSON.stringify(await ask(`GET ${chat}/message`));
        if (!said.includes('"status":"completed"')) throw new Error("The agent wrote nothing.");
      } finally {
        // With a model that hangs it would work on.
        await ask(`DELETE ${here}/sessions/${id}`).catch(() => {});
      }
    },

    /** Leaves a command running that would outlive the drill. */
    startLongCommand: () => prompt("run `sleep 3000`"),
  };
}
