import { createDatabase } from "../../stand-ins/engine/src/store/database.ts";
import { createSessionStore } from "../../stand-ins/engine/src/store/sessions.ts";

/** Adds empty chats of one folder to the stand-in engine's database. */
export function addChats(databaseFile: string, directory: string, count: number) {
  const database = createDatabase(databaseFile);
  const store = createSessionStore(database);
  database.together(() => {
    for (let number = 0; number < count; number++) {
      const title = `Chat ${number}: what became of the plan we made in spring`;
      store.create({ directory, title, parentID: undefined, permission: undefined });
    }
  });
  database.close();
}
