// A write puts the agent's text in the place of a whole file. If somebody has saved that file since the
// agent last saw it, their work would be gone unseen, so the agent has to read the file again first.
import { resolve } from "node:path";
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { entryAt } from "@ombrelay/foundation/files/look-up";
import { WAKING_MS } from "@ombrelay/foundation/files/patient-looks";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { createRecent } from "@ombrelay/foundation/values/recent";
import { realPathOf } from "../../core/added-folders/real-place.ts";
import { chatMessages } from "./chat-messages.ts";
import type { PresentContext, PresentFeature } from "./feature.ts";
import { fileVersion } from "./file-version.ts";
import { newerFileRefusal } from "./refusals.ts";
import { judgePlaces, readFileCall, WRITE_TOOLS } from "./tool-calls.ts";

type Answered = { tool: string; sessionID: string; args: unknown };

/** After these, the agent knows what is in the file. */
const SEEING_TOOLS = ["read", ...WRITE_TOOLS];

/** In place of a version: the file holds something that the agent hasn't read. */
const UNREAD = "unread";

export function createNewerFiles({
  directory,
  client,
}: Pick<PresentContext, "directory" | "client">): PresentFeature {
  /** Each file as a chat's last call left or read it. A sub-agent knows only what it saw itself. */
  const known = createRecent<string>(5000);
  const keyOf = (chat: string, file: string) => `${chat} ${file}`;

  /** For a file that the chat saw before the engine's last start or reload, if ever. */
  async function isNewerThanCalls(chat: string, file: string, path: string): Promise<boolean> {
    const { data } = await client.call("GET", `/session/${encodeURIComponent(chat)}/message`);
    const names = [file, resolve(directory, path)];
    const last = chatMessages(data)
      .flatMap(({ parts }) => parts)
      .findLast(({ tool, state }) => {
        const { status, input } = fieldsOf(state);
        if (status !== "completed" || !SEEING_TOOLS.includes(String(tool))) return false;
        const { paths } = readFileCall(String(tool), input);
        return paths.some((one) => names.includes(resolve(directory, one)));
      });
    const { end } = fieldsOf(fieldsOf(last?.["state"])["time"]);
    const found = await entryAt(file);
    return typeof end === "number" && found !== undefined && Math.floor(found.mtimeMs) > end;
  }

  async function noteChanged({ tool, sessionID, args }: Answered): Promise<void> {
    if (!WRITE_TOOLS.includes(tool)) return;
    for (const path of readFileCall(tool, args).paths) {
      const file = await realPathOf(directory, path);
      const [key, version] = [keyOf(sessionID, file), await fileVersion(file)];
      if (version && (tool === "write" || known.get(key) !== UNREAD)) known.set(key, version);
    }
  }

  return {
    async beforeCall(call) {
      const { tool, sessionID: chat } = call;
      if (!chat || !SEEING_TOOLS.includes(tool)) return;
      await judgePlaces(call, call.paths, async (file, path) => {
        const [key, version] = [keyOf(chat, file), await fileVersion(file)];
        if (!version) return;
        if (tool === "read") {
          known.set(key, version);
          return;
        }
        const seen = known.get(key);
        const isNewer = seen ? seen !== version : await isNewerThanCalls(chat, file, path);
        if (!isNewer) return;
        if (call.replaced.includes(path)) throw new Error(newerFileRefusal(path));
        // An edit changes only its own passage, and shows the agent nothing of the others.
        known.set(key, UNREAD);
      });
    },

    // The drive may have gone silent since the call began.
    afterCall: (call) => firstOf(noteChanged(call), { ms: WAKING_MS }),
  };
}
