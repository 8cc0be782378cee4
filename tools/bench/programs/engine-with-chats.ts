// The stand-in engine without any plugin, with that many chats of one project in its store.
import { createEngine } from "../../../stand-ins/engine/src/engine.ts";
import { placesOf } from "../../../stand-ins/engine/src/setup/places.ts";
import { addChats } from "../many-chats.ts";

const [directory = "", username = "", password = "", chats, configFile] = process.argv.slice(2);
const environment = {
  ...process.env,
  OPENCODE_TEST_HOME: directory,
  XDG_DATA_HOME: directory,
  OPENCODE_CONFIG: configFile,
};
addChats(`${placesOf(environment).data}/opencode.db`, directory, Number(chats));

const credentials = { username, password };
const engine = createEngine({ environment, workingFolder: directory, credentials });
const address = await engine.listen(0, "127.0.0.1");
process.once("disconnect", () => process.exit());
process.send?.(Number(new URL(address).port));
