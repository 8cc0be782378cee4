// The agent's tools for the app itself: its window, its extensions, and what it offers.
import { readFile } from "node:fs/promises";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { nonBlank, textFieldsOf } from "@ombrelay/foundation/values/texts";
import * as z from "zod";
import { PROMPT_SECTIONS } from "../../agent/prompts/section-texts.ts";
import type { PluginTool, ToolContext } from "../engine-hooks.ts";
import { callListener, callLocalServer, projectIdOf } from "../loopback-call.ts";

/** The window responds at once, unless its page hangs. */
const WINDOW_WAIT_MS = 30_000;

/**
 * The ID is free text and not an enum, so an unknown one passes here and is left to the window to
 * answer.
 */
const ACTION = z.object({
  id: z.string().describe("An id from ombrelay_context, or one that the description names."),
  args: z.record(z.string(), z.unknown()).optional().describe("The action's arguments."),
});

/**
 * Makes a tool that sorts its calls by ID. Those about extensions and new chats go to the local
 * server and need no window; the rest goes to the app's window under the given path.
 */
const action = (description: string, windowPath: string): PluginTool => ({
  description,
  args: ACTION,
  async execute(given, context) {
    const { id, args } = ACTION.parse(given);
    if (id === "extension.actions") return JSON.stringify(await listActions(args, context));
    if (id === "extension.call") return JSON.stringify(await callAction(args, context));
    // Only the tool for commands creates chats here. The same ID given to the query tool goes on
    // to the window like any other.
    if (id === "session.create" && windowPath === "/command") {
      return JSON.stringify(await createChat(args, context));
    }
    return askWindow(windowPath, context, { id, args });
  },
});

export const OMBRELAY_TOOLS: Record<string, PluginTool> = {
  ombrelay_context: {
    description:
      "Tells what the app's front window shows, which may be another project than this chat's, and the ids of its queries and commands.",
    execute: (_args, context) => askWindow("/context", context),
  },
  ombrelay_query: action(
    'Reads from the app without changing anything: "session.search" {query}, "session.read" {sessionId}, or "extension.actions" {extensionId?} for the actions of its extensions.',
    "/query",
  ),
  ombrelay_execute: action(
    'Makes the app do something: "session.create" {title?, prompt?}, "settings.panel.open" {panel}, or "extension.call" {extensionId, action, args} for an action of an extension.',
    "/command",
  ),
  ombrelay_docs_search: {
    description: "Searches the description of what the app has and where it is.",
    args: { query: z.string() },
    async execute({ query }) {
      // Keeps runs of at least three letters or digits in any script: "Is my tab open?" gives
      // "tab" and "open". When nothing matches, match returns null, and the empty list leads to
      // the sentence below.
      const words =
        String(query)
          .toLowerCase()
          .match(/[\p{L}\p{N}]{3,}/gu) ?? [];
      const lines = PROMPT_SECTIONS["capabilities-knowledge"].split("\n");
      // One word is enough, and it may be part of a longer one: "tab" also finds a line with
      // "table".
      const found = lines.filter((line) => words.some((word) => line.toLowerCase().includes(word)));
      return found.join("\n") || "Nothing about the app matches these words.";
    },
  },
};

type Args = Record<string, unknown> | undefined;

/**
 * Without an extension's ID the parameter is still sent, but empty.
 */
function listActions(args: Args, { abort }: ToolContext) {
  const query = new URLSearchParams({ extensionId: nonBlank(args?.extensionId) ?? "" });
  return callLocalServer(`/experimental/extensions/actions?${query}`, { signal: abort });
}

/**
 * The context comes after the spread, so it replaces one that the model put among its arguments.
 * In the other order, the model could choose the folder.
 */
function callAction(args: Args, { abort, directory, worktree, sessionID }: ToolContext) {
  // The chat's own folder, whatever the model wrote: an action may save files there.
  const body = { ...args, context: { directory, worktree, sessionId: sessionID } };
  return callLocalServer("/experimental/extensions/call", { body, signal: abort });
}

/** Only in the chat's own project: the new chat may change the files of the one that it is in. */
async function createChat(args: Args, { abort: signal, directory, sessionID }: ToolContext) {
  // Comes first, so that no chat is created when the project can't be found.
  const project = await projectIdOf(directory, { signal });
  const prompt = nonBlank(args?.prompt);
  // A title that is missing or blank is taken from the first 60 characters of the prompt, and
  // without a prompt it is "New chat". The prompt is cut before the note is put in front, so the
  // note never ends up in a title. Without a prompt there is no note either.
  const body = {
    title: nonBlank(args?.title) ?? prompt?.slice(0, 60) ?? "New chat",
    prompt: prompt && `[Written by the agent of chat ${sessionID}, not by the member]\n\n${prompt}`,
  };
  const created = await callLocalServer(`/workspace/${project}/sessions`, { body, signal });
  // Gives back the title that was really used, as the agent may not have chosen it.
  return { sessionId: fieldsOf(created.item).id, title: body.title, started: created.started };
}

/**
 * Sends one request to the app's window and returns its answer as JSON. The address and token are
 * read from the file on each call, so a file that was rewritten since the last call is followed.
 */
async function askWindow(path: string, { abort }: ToolContext, body?: object): Promise<string> {
  // A variable that isn't set, a file that can't be read and broken JSON all end as undefined, and
  // so in one sentence for the agent.
  const bridge = await readFile(process.env.OMBRELAY_UI_CONTROL_DISCOVERY ?? "", "utf8")
    .then((json) => textFieldsOf(JSON.parse(json), "baseUrl", "token"))
    .catch(() => undefined);
  if (!bridge) throw new Error("The app's window can't be reached from this chat.");
  // Whichever comes first ends the request: the chat's own abort, or the 30 seconds.
  const signal = AbortSignal.any([abort, AbortSignal.timeout(WINDOW_WAIT_MS)]);
  const result = await callListener(bridge, path, { body, signal });
  const { ok, error } = fieldsOf(result);
  // Only an explicit false counts as a refusal. An answer without "ok" is passed on as a result.
  if (ok === false) throw new Error(nonBlank(error) ?? "The app's window refused this.");
  return JSON.stringify(result);
}
