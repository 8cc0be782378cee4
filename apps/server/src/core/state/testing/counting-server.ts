// A second process on the same database. It increments a counter in a settings document and prints
// each number once it is written. Arguments: the folder of the server's state, and how often to
// count.
import { writeSync } from "node:fs";
import { closeRuntimeDatabasesUnder } from "../runtime-database.ts";
import { writeOmbrelayWorkspaceConfig } from "../settings-documents.ts";
import { serverWith } from "./temporary-server.ts";

const [, , folder = "", times] = process.argv;
const config = serverWith(folder);
for (let counted = 0; counted < Number(times); counted += 1) {
  const { count } = await writeOmbrelayWorkspaceConfig(config, "ws_shared", (document) => ({
    count: Number(document.count ?? 0) + 1,
  }));
  writeSync(1, `${count}\n`);
}
closeRuntimeDatabasesUnder(folder);
