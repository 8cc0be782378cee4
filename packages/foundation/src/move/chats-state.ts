// "move-chats.json": the desktop's move writes it, and the local server reads it before an undo.
import { readJsonObject } from "../files/json-object.ts";
import { fieldsOf } from "../values/plain-object.ts";

export type ChatsState = {
  /** The old database, when it was set aside instead of moved. */
  keptAside: { reason: string; file: string } | null;
  noticeShown: boolean;
  /** Starts in a row at which no whole copy of the old database could be made. */
  damagedStarts: number;
  /** How far the undo history of each of the engine's projects has been copied. */
  snapshots: Record<string, "pending" | "done" | "failed">;
  /** The project of each moved chat. */
  sessions: Record<string, string>;
};

/** Never throws: whatever is missing or damaged reads as its default. */
export function readChatsState(file: string): ChatsState {
  const { keptAside, noticeShown, damagedStarts, snapshots, sessions } = readJsonObject(file) ?? {};
  return {
    keptAside: (keptAside ?? null) as ChatsState["keptAside"],
    noticeShown: noticeShown === true,
    damagedStarts: Number.isInteger(damagedStarts) ? (damagedStarts as number) : 0,
    snapshots: fieldsOf(snapshots) as ChatsState["snapshots"],
    sessions: fieldsOf(sessions) as ChatsState["sessions"],
  };
}
