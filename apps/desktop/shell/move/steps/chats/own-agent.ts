// The agent of the app's own chats. The old chat database may hold only those of other programs.
import { createReadStream, existsSync } from "node:fs";

export const PLENVO_AGENT = "ombrelay";

/** Reads the file as text, since a database can be damaged, or too large to make a copy of. */
export async function namesOwnAgent(database: string): Promise<boolean> {
  const name = JSON.stringify(PLENVO_AGENT);
  for (const file of [database, `${database}-wal`].filter((one) => existsSync(one))) {
    let before = "";
    for await (const chunk of createReadStream(file, "latin1")) {
      if ((before + chunk).includes(name)) return true;
      before = chunk.slice(-name.length);
    }
  }
  return false;
}
