import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { createDatabase } from "../../stand-ins/engine/src/store/database.ts";
import { newId } from "../../stand-ins/engine/src/store/ids.ts";
import { createMessageStore } from "../../stand-ins/engine/src/store/messages.ts";
import { createSessionStore } from "../../stand-ins/engine/src/store/sessions.ts";
import type { MessageInfo } from "../../stand-ins/engine/src/store/types.ts";

/**
 * Adds empty chats of one folder to the stand-in engine's database, and returns their ids.
 * `changedAt` says when each was last changed, in place of now.
 */
export function addChats(
  databaseFile: string,
  directory: string,
  count: number,
  changedAt?: (number: number) => number,
): string[] {
  const database = createDatabase(databaseFile);
  const store = createSessionStore(database);
  const ids = database.together(() =>
    Array.from({ length: count }, (_, number) => {
      const title = `Chat ${number}: what became of the plan we made in spring`;
      const common = { parentID: undefined, permission: undefined };
      const { id } = store.create({ directory, title, ...common });
      if (changedAt) {
        const change = "updated = ?1, data = json_set(data, '$.time.updated', ?1)";
        database.run(`UPDATE session SET ${change} WHERE id = ?2`, changedAt(number), id);
      }
      return id;
    }),
  );
  database.close();
  return ids;
}

/** Has a closed app ask its engine for the chats again, after some were added without its knowledge. */
export function forgetRecordedChats({ userData }: { userData: string }): void {
  using record = new DatabaseSync(join(userData, "server", "runtime.sqlite"));
  record.exec("DELETE FROM chat_lists");
}

export const titleOfLongChat = (count: number) => `A chat of ${count} messages`;

/** Adds a chat with that many messages, of which the member wrote every other one. */
export function addLongChat(databaseFile: string, directory: string, count: number) {
  const database = createDatabase(databaseFile);
  const messages = createMessageStore(database);
  const { id: sessionID } = createSessionStore(database).create({
    ...{ directory, title: titleOfLongChat(count) },
    ...{ parentID: undefined, permission: undefined },
  });
  database.together(() => {
    for (let number = 0; number < count; number++) {
      const messageID = newId("msg");
      const common = { id: messageID, sessionID, time: { created: number, completed: number } };
      const model = { providerID: "brivane", modelID: "any" };
      const info: MessageInfo =
        number % 2 === 0
          ? { ...common, role: "user", agent: "ombrelay", model }
          : { ...common, role: "assistant", agent: "ombrelay", parentID: "", ...model };
      const text = `Message ${number}: **water** the beds in the evening, and close the shed.`;
      messages.saveInfo(info);
      messages.savePart({ id: newId("prt"), messageID, sessionID, type: "text", text });
    }
  });
  database.close();
}
