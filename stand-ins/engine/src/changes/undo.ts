/** Reverts what a session changed in its folder, from one of its messages on. */
import { Failure } from "../http/failure.ts";
import type { Database } from "../store/database.ts";
import type { MessageStore } from "../store/messages.ts";
import type { SessionStore } from "../store/sessions.ts";
import type { Session } from "../store/types.ts";
import type { Snapshots } from "./snapshots.ts";

/** The tools whose work in the folder can be taken back. */
const CHANGING_TOOLS = new Set(["bash", "write", "edit", "apply_patch"]);

type Needs = {
  database: Database;
  sessions: SessionStore;
  messages: MessageStore;
  snapshots: Snapshots;
};
type Change = { before: string; after: string };
export type Undo = ReturnType<typeof createUndo>;

export function createUndo({ database, sessions, messages, snapshots }: Needs) {
  async function unrevert(session: Session) {
    if (!session.revert) return session;
    const { directory, revert } = session;
    const files = await snapshots.changedFiles(directory, revert.before, revert.after);
    await snapshots.restore(directory, files, revert.before);
    return sessions.update(session.id, () => ({ revert: undefined }));
  }

  return {
    unrevert,

    /** Does the work of a tool call and notes what it changed. */
    async noting<Result>(
      tool: string,
      directory: string,
      messageID: string,
      work: () => Promise<Result>,
    ) {
      if (!CHANGING_TOOLS.has(tool)) return work();
      const before = await snapshots.take(directory);
      try {
        return await work();
      } finally {
        const after = before && (await snapshots.take(directory));
        if (after && before !== after) {
          const sql = "INSERT INTO change (message_id, before, after) VALUES (?, ?, ?)";
          database.run(sql, messageID, before, after);
        }
      }
    },

    async revert(asked: Session, messageID: string) {
      messages.get(asked.id, messageID);
      const session = await unrevert(asked);
      const { id, directory } = session;
      const changes = database.rows<Change>(
        `SELECT before, after FROM change JOIN message ON message.id = message_id
         WHERE session_id = ? AND message.position >= (SELECT position FROM message WHERE id = ?)
         ORDER BY change.position DESC`,
        id,
        messageID,
      );
      // The earliest change of a file comes last, and so decides what it is restored to.
      const stood = new Map<string, string>();
      for (const { before, after } of changes) {
        for (const file of await snapshots.changedFiles(directory, before, after)) {
          stood.set(file, before);
        }
      }
      const now = await snapshots.take(directory);
      if (now === undefined) {
        throw new Failure(400, "UndoError", "No copies of this folder's files are kept.");
      }
      for (const [snapshot, files] of Map.groupBy(stood.keys(), (file) => stood.get(file)!)) {
        await snapshots.restore(directory, files, snapshot);
      }
      const revert = { messageID, before: now, after: (await snapshots.take(directory)) ?? now };
      return sessions.update(id, () => ({ revert }));
    },

    /** Drops the undo history when a session leaves the folder in which it changed things. */
    forget(session: Session) {
      const sql =
        "DELETE FROM change WHERE message_id IN (SELECT id FROM message WHERE session_id = ?)";
      database.run(sql, session.id);
    },

    /** Reverted messages are deleted for good once the session continues. */
    settle(session: Session) {
      if (!session.revert) return;
      messages.removeFrom(session.id, session.revert.messageID);
      sessions.update(session.id, () => ({ revert: undefined }));
    },
  };
}
