// The stand-in engine, with many chats of one project in its store.
import { createEngine } from "../../../stand-ins/engine/src/engine.ts";
import { placesOf } from "../../../stand-ins/engine/src/setup/places.ts";
import { createDatabase } from "../../../stand-ins/engine/src/store/database.ts";
import { createSessionStore } from "../../../stand-ins/engine/src/store/sessions.ts";

const [directory = "", username = "", password = "", chats] = process.argv.slice(2);
const environment = { ...process.env, OPENCODE_TEST_HOME: directory, XDG_DATA_HOME: directory };

const database = createDatabase(`${placesOf(environment).data}/opencode.db`);
const store = createSessionStore(database);
database.together(() => {
  for (let number = 0; number < Number(chats); number++) {
    const title = `Chat ${number}: what became of the plan we made in spring`;
    store.create({ directory, title, parentID: undefined, permission: undefined });
  }
});
database.close();

const credentials = { username, password };
const engine = createEngine({ environment, workingFolder: directory, credentials });
const address = await engine.listen(0, "127.0.0.1");
process.once("disconnect", () => process.exit());
process.send?.(Number(new URL(address).port));
