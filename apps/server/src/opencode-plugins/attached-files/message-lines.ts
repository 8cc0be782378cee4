// Replaces the file parts of a request's messages with their lines.
import { createJobQueue, type JobQueue } from "@ombrelay/foundation/async/job-queue";
import { createRecent } from "@ombrelay/foundation/values/recent";
import { textOf } from "@ombrelay/foundation/values/texts";
import {
  attachedFileLine,
  pendingFileLine,
} from "../../agent/attachment-extractors/lines/file-line.ts";
import {
  budgetAttachedLines,
  MAX_LISTED_FILES,
} from "../../agent/attachment-extractors/lines/line-budget.ts";
import { attachmentsDirFor } from "../../agent/environment/scratch-and-inbox.ts";
import { isAbortedError } from "../../core/engine-client/chat-events.ts";
import { type ChatMessage, isHidden } from "../../core/engine-client/chat-messages.ts";
import type { EngineHooks } from "../engine-hooks.ts";
import { fileVersion } from "../folder-guards/file-version.ts";
import type { PresentContext } from "../present/feature.ts";
import { type Described, describeFile } from "./describe-file.ts";
import { type FilePart, readFilePart } from "./file-part.ts";

const MAX_REMEMBERED_FILES = 2000;
const MAX_REMEMBERED_CHATS = 200;

/** The text part that stands for a file. `keptImage` is the path that the vision plugin describes. */
type LinePart = { id: unknown; type: "text"; text: string; synthetic: true; keptImage?: string };
type Swapped = { file: FilePart; part: LinePart };

export function createMessageLines({
  directory: served,
  env,
}: Pick<PresentContext, "directory" | "env">): NonNullable<EngineHooks["message.items"]> {
  // Every file of a chat comes again at every step, and decoding a large one takes a while.
  const described = createRecent<Described & { copies: string }>(MAX_REMEMBERED_FILES);
  const queues = createRecent<JobQueue>(MAX_REMEMBERED_CHATS);

  async function describe({ file, part }: Swapped, chat: string, directory: string) {
    const key = textOf(part.id) && `${chat}/${part.id}`;
    const known = key ? described.get(key) : undefined;
    if (known?.isFinal && known.copies === (await copiesOf(known))) return known.file;
    const queue = queues.get(chat) ?? queues.set(chat, createJobQueue());
    const found = await queue.run(() => describeFile(file, { directory, chat }));
    if (key) described.set(key, { ...found, copies: await copiesOf(found) });
    return found.file;
  }

  return async ({ sessionID: chat = "no-chat" }, { messages }) => {
    // Before the first wait: the engine makes the title's request from these same messages.
    const turns = swapForPendingLines(messages);
    if (turns.length === 0) return;
    const directory = attachmentsDirFor(served, env);
    for (const { swapped, newest } of turns) {
      for (const [at, one] of swapped.entries()) {
        const file = await describe(one, chat, directory);
        one.part.text = attachedFileLine(file);
        const isListed = newest && at < MAX_LISTED_FILES;
        if (isListed && file.imageReference) one.part.keptImage = file.copyPath;
      }
    }
    const allLines = turns.map(({ turn, newest, swapped }) => {
      return { turn, newest, lines: swapped.map(({ part }) => part.text) };
    });
    const budgeted = await budgetAttachedLines(allLines, directory);
    for (const [at, { message, swapped }] of turns.entries()) {
      putLines(message, swapped, budgeted[at] ?? []);
    }
  };
}

/**
 * Returns the messages that had files. A hidden message of the app starts no new turn. Those that the
 * agent hasn't answered are all new to it: the member wrote on while it worked, or tries again after a
 * failure. After two failures they no longer are, since their lines may be what the model has no room for.
 */
function swapForPendingLines(messages: readonly ChatMessage[]) {
  const written = messages.filter(isWritten);
  const earlier = messages.slice(0, messages.findLastIndex(isWritten));
  const failure = earlier.filter(isFailure).at(-2);
  const settled = earlier.findLastIndex((one) => one === failure || isAnswer(one));
  return written.flatMap((message, at) => {
    const swapped: Swapped[] = [];
    message.parts = message.parts.map((original) => {
      if (original["type"] !== "file") return original;
      const file = readFilePart(original);
      const { id, messageID, sessionID } = original;
      const text = pendingFileLine(file.name, file.kind);
      const part = { id, messageID, sessionID, type: "text", text, synthetic: true } as const;
      swapped.push({ file, part });
      return part;
    });
    const newest = messages.indexOf(message) > settled;
    return swapped.length > 0 ? [{ message, swapped, turn: at + 1, newest }] : [];
  });
}

const isWritten = (one: ChatMessage) => one.info["role"] === "user" && !isHidden(one);

/** Whether it ends with the agent's words, and not with a tool call, a failure or the member's Stop. */
function isAnswer({ info, parts }: ChatMessage): boolean {
  if (info["role"] !== "assistant" || info["error"]) return false;
  return parts.findLast(({ type }) => type === "text" || type === "tool")?.["type"] === "text";
}

/** The member's Stop is none. */
const isFailure = ({ info: { error } }: ChatMessage) => !!error && !isAbortedError(error);

/** There are never more lines than parts. The parts that are left over go. */
function putLines(message: ChatMessage, swapped: readonly Swapped[], lines: readonly string[]) {
  for (const [at, text] of lines.entries()) swapped[at]!.part.text = text;
  const leftOver = new Set<object>(swapped.slice(lines.length).map(({ part }) => part));
  message.parts = message.parts.filter((part) => !leftOver.has(part));
}

/**
 * The versions of the kept copy and the text copy. The member may remove them from the inbox, and a
 * shell command of the agent may change them.
 */
async function copiesOf({ file }: Described): Promise<string> {
  const paths = [file.copyPath, file.textCopy?.path].filter((path) => path !== undefined);
  return (await Promise.all(paths.map(fileVersion))).join();
}
