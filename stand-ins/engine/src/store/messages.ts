/*
 * Keeps messages and their parts as JSON in separate tables and joins them by message id when they
 * are read. Saving is an upsert by id that replaces only the JSON, so a message or part saved
 * again keeps its place in the order. The "running" table holds the sessions marked as working;
 * for those still in it, endCutOffTurns closes what was left open as an error.
 */
import { Failure } from "../http/failure.ts";
import type { Database } from "./database.ts";
import type { AssistantInfo, Message, MessageInfo, Part } from "./types.ts";

export type MessageStore = ReturnType<typeof createMessageStore>;
type Row = { id: string; data: string };

export function createMessageStore(database: Database) {
  // The map keeps the order of the rows, and one query fetches the parts of them all, with the ids
  // passed as a single JSON list. No rows give no messages.
  function withParts(rows: Row[]): Message[] {
    const messages = new Map<string, Message>(
      rows.map((row) => [row.id, { info: JSON.parse(row.data), parts: [] }]),
    );
    const ids = JSON.stringify([...messages.keys()]);
    const parts = database.rows<{ message_id: string; data: string }>(
      `SELECT message_id, data FROM part
       WHERE message_id IN (SELECT value FROM json_each(?)) ORDER BY position`,
      ids,
    );
    for (const part of parts) messages.get(part.message_id)?.parts.push(JSON.parse(part.data));
    return [...messages.values()];
  }

  function saveInfo(info: MessageInfo) {
    database.run(
      `INSERT INTO message (id, session_id, time_created, data) VALUES (?, ?, ?, ?)
       ON CONFLICT (id) DO UPDATE SET data = excluded.data`,
      info.id,
      info.sessionID,
      info.time.created,
      JSON.stringify(info),
    );
    // The session's model is that of the user message saved last; an assistant message leaves it
    // alone.
    if (info.role !== "user") return;
    const model = JSON.stringify(info.model);
    database.run("UPDATE session SET model = ? WHERE id = ?", model, info.sessionID);
  }

  const savePart = (part: Part) =>
    database.run(
      `INSERT INTO part (id, message_id, data) VALUES (?, ?, ?)
       ON CONFLICT (id) DO UPDATE SET data = excluded.data`,
      part.id,
      part.messageID,
      JSON.stringify(part),
    );

  const markIdle = (sessionID: string) =>
    database.run("DELETE FROM running WHERE session_id = ?", sessionID);

  /** Oldest first; with a limit, the newest ones. */
  function list(sessionID: string, limit = -1) {
    // SQLite takes a negative limit as none. With limit 2 on messages 1 to 4 the query gives 4, 3,
    // and the reversal below makes that 3, 4.
    const rows = database.rows<Row>(
      "SELECT id, data FROM message WHERE session_id = ? ORDER BY position DESC LIMIT ?",
      sessionID,
      limit,
    );
    return withParts(rows.reverse());
  }

  return {
    list,
    saveInfo,
    savePart,
    get(sessionID: string, id: string) {
      const sql = "SELECT id, data FROM message WHERE session_id = ? AND id = ?";
      const message = withParts(database.rows<Row>(sql, sessionID, id))[0];
      if (!message) throw new Failure(404, "NotFoundError", `There is no message ${id}.`);
      return message;
    },
    add(message: Message) {
      database.together(() => {
        saveInfo(message.info);
        message.parts.forEach(savePart);
      });
    },
    /** Removes a message and every later one of its session. */
    removeFrom(sessionID: string, id: string) {
      // An unknown id yields no position to compare with, so nothing is removed.
      database.run(
        `DELETE FROM message
         WHERE session_id = ? AND position >= (SELECT position FROM message WHERE id = ?)`,
        sessionID,
        id,
      );
    },
    markRunning: (id: string) => database.run("INSERT OR IGNORE INTO running VALUES (?)", id),
    markIdle,
    /** Ends what an earlier engine left open when it stopped in the middle of a turn. */
    endCutOffTurns() {
      const cutOff = database.rows<{ session_id: string }>("SELECT session_id FROM running");
      for (const { session_id } of cutOff) {
        for (const message of list(session_id)) {
          if (message.info.role === "assistant" && !message.info.time.completed) {
            // Parts go first: the completed time in the info makes another pass skip this message,
            // so it must not be stored before they are.
            endCutOff(message.info, message.parts).forEach(savePart);
            saveInfo(message.info);
          }
        }
        // Comes last, so that a stop halfway leaves the session listed for the next pass.
        markIdle(session_id);
      }
    },
  };
}

/**
 * Changes the given info and parts in place and returns just the tool parts it ended, which are
 * the ones to save again. An error that the message already has is kept.
 */
function endCutOff(info: AssistantInfo, parts: Part[]) {
  const message = "The engine stopped before this was finished.";
  info.time.completed = Date.now();
  info.error ??= { name: "UnknownError", data: { message } };
  return parts.filter((part) => {
    if (part.type !== "tool" || !["pending", "running"].includes(part.state.status)) return false;
    const now = Date.now();
    part.state = {
      ...part.state,
      status: "error",
      error: message,
      time: { start: part.state.time?.start ?? now, end: now },
    };
    return true;
  });
}
