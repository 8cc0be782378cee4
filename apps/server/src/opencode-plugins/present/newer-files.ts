// A write puts the agent's text in the place of a whole file. If somebody has saved that file since the
// agent last saw it, their work would be gone unseen, so the agent has to read the file again first.
import { resolve } from "node:path";
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { entryAt } from "@ombrelay/foundation/files/look-up";
import { WAKING_MS } from "@ombrelay/foundation/files/patient-looks";
import { MIB } from "@ombrelay/foundation/values/amounts";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { createRecent } from "@ombrelay/foundation/values/recent";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import { realPathOf } from "../../core/added-folders/real-place.ts";
import { chatMessages } from "../../core/engine-client/chat-messages.ts";
import { type FoundFile, fileAt } from "../folder-guards/file-version.ts";
import { newerFileRefusal } from "../folder-guards/refusals.ts";
import { judgePlaces, readFileCall, WRITE_TOOLS } from "../folder-guards/tool-calls.ts";
import type { PresentContext, PresentFeature } from "./feature.ts";

type Answered = { tool: string; sessionID: string; args: unknown };

/** After these, the agent knows what is in the file. */
const SEEING_TOOLS = ["read", ...WRITE_TOOLS];

/** In place of a version: the file holds something that the agent hasn't read. */
const UNREAD = "unread";

const MOST_COMPARED_BYTES = 4 * MIB;

/** Drives for cameras and USB sticks round a file's time down to two seconds. */
const TIME_STEP_MS = 2000;

/** Between these the file was last changed, unless somebody has changed it since. */
type Span = { from: number; to: number };

/**
 * By its content, unless that is large: programs that sync a folder, and editors that save by themselves,
 * often change only a file's time.
 */
async function contentVersion(found: FoundFile | undefined) {
  const isCompared = found?.isFile && found.size <= MOST_COMPARED_BYTES;
  const bytes = isCompared ? await found.read() : undefined;
  return bytes ? digestOf(bytes) : found?.version;
}

export function createNewerFiles({
  directory,
  client,
  chatOfCall,
}: Pick<PresentContext, "directory" | "client" | "chatOfCall">): PresentFeature {
  /** Each file as a chat's last call read or left it. A sub-agent's chat is one of its own. */
  const known = createRecent<string>(5000);
  const keyOf = (chat: string, file: string) => `${chat} ${file}`;

  /** By chat: what its calls before the engine's last start or reload tell of each file. */
  const earlier = createRecent<ReturnType<typeof readSpans>>(50);

  async function readSpans(chat: string): Promise<ReadonlyMap<string, Span>> {
    const spans = new Map<string, Span>();
    // What can't be looked up must not keep the agent from writing.
    const { data } = await client
      .call("GET", `/session/${encodeURIComponent(chat)}/message`)
      .catch(() => ({ data: undefined }));
    for (const { tool, state } of chatMessages(data).flatMap(({ parts }) => parts)) {
      const { status, input, time } = fieldsOf(state);
      const { start, end } = fieldsOf(time);
      if (status !== "completed" || typeof end !== "number") continue;
      if (typeof tool !== "string" || !SEEING_TOOLS.includes(tool)) continue;
      // A file that was only read may be of any age. One that is older than the agent's own change is an
      // earlier version that somebody has put back.
      const from = tool !== "read" && typeof start === "number" ? start - TIME_STEP_MS : 0;
      for (const path of readFileCall(tool, input).paths) {
        spans.set(resolve(directory, path), { from, to: end });
      }
    }
    return spans;
  }

  async function hasChangedSinceCalls(chat: string, file: string, path: string): Promise<boolean> {
    const spans = await (earlier.get(chat) ?? earlier.set(chat, readSpans(chat)));
    const span = spans.get(file) ?? spans.get(resolve(directory, path));
    const found = span && (await entryAt(file));
    if (!found) return false;
    const changed = Math.floor(found.mtimeMs);
    return changed < span.from || changed > span.to;
  }

  async function noteChanged({ tool, sessionID, args }: Answered): Promise<void> {
    if (!WRITE_TOOLS.includes(tool)) return;
    for (const path of readFileCall(tool, args).paths) {
      const file = await realPathOf(directory, path);
      const [key, version] = [keyOf(sessionID, file), await contentVersion(await fileAt(file))];
      if (version && (tool === "write" || known.get(key) !== UNREAD)) known.set(key, version);
    }
  }

  return {
    async beforeCall(call) {
      const { tool, sessionID: chat } = call;
      if (!chat || !SEEING_TOOLS.includes(tool)) return;
      await judgePlaces(call, call.paths, async (file, path) => {
        const [key, version] = [keyOf(chat, file), await contentVersion(await call.fileAt(file))];
        if (!version) return;
        if (tool === "read") {
          known.set(key, version);
          return;
        }
        // What a sub-agent was told of the file is what the agent above it had read.
        const above = async () => known.get(keyOf(await chatOfCall(chat).catch(() => chat), file));
        const seen = known.get(key) ?? (await above());
        const hasChanged = seen ? seen !== version : await hasChangedSinceCalls(chat, file, path);
        if (!hasChanged) return;
        if (call.replaced.includes(path)) throw new Error(newerFileRefusal(path));
        // An edit changes only its own passage, and shows the agent nothing of the others.
        known.set(key, UNREAD);
      });
    },

    // The drive may have gone silent since the call began.
    afterCall: (call) => firstOf(noteChanged(call), { ms: WAKING_MS }),
  };
}
