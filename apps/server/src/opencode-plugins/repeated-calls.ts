// The engine is told never to ask the member about an agent that repeats itself, so the agent is told.
import { type EngineHooks, idleChatOf } from "./engine-hooks.ts";

const IN_A_ROW = 3;

export const REPEATED_CALL_NOTE =
  "You have made this same call three times in a row: unless you are waiting for something to change, try another way or tell the member what is in the way.";

type Row = { tool: string; args: string; count: number; isNoteDue: boolean };

export function createRepeatedCallHooks() {
  /** By chat, until it is idle: its latest call and how often that was made in a row. */
  const rows = new Map<string, Row>();
  return {
    // Counted before the call, since a call that fails never reaches the hook after it.
    async "tool.execute.before"({ tool, sessionID }, output) {
      if (!sessionID) return;
      const args = JSON.stringify(output.args);
      const last = rows.get(sessionID);
      const count = last?.tool === tool && last.args === args ? last.count + 1 : 1;
      rows.set(sessionID, { tool, args, count, isNoteDue: count % IN_A_ROW === 0 });
    },

    "tool.execute.answer"({ tool, sessionID }, output) {
      const row = rows.get(sessionID);
      if (!row?.isNoteDue || row.tool !== tool) return;
      row.isNoteDue = false;
      output.text += `\n\n${REPEATED_CALL_NOTE}`;
    },

    event({ event }) {
      const chat = idleChatOf(event);
      if (chat) rows.delete(chat);
    },
  } satisfies EngineHooks;
}
