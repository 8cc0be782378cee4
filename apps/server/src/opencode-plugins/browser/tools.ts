// The seven browser tools. Their descriptions travel with every model request, so each is one
// sentence; the system prompt explains their results.
import { mkdir, writeFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { pathTextOf } from "@ombrelay/foundation/values/texts";
import { BROWSER_ACTIONS, BROWSER_VERBS, type BrowserVerb } from "@ombrelay/types/browser-verbs";
import * as z from "zod";
import { scratchDirFor } from "../../agent/environment/scratch-and-inbox.ts";
import type { EngineClient, PluginTool, ToolContext } from "../engine-hooks.ts";
import { attachableFiles } from "./attachable-files.ts";
import { hasServer, postVerb, type ServerAccess } from "./requests.ts";

const BROWSER_TOOL_PREFIX = "web_";

/**
 * Without a client the permission rules can't be fetched, so the other tools work but attaching a
 * file is refused.
 */
type Deps = ServerAccess & {
  client?: EngineClient;
  /** The topmost chat above a sub-agent's chat; any other chat is its own. */
  chatOfCall(sessionID: string): Promise<string>;
};
type Args = Record<string, unknown>;

type Verb = {
  description: string;
  args: z.ZodRawShape;
  /** Rewrites the arguments before they are posted. */
  posted?(args: Args, context: ToolContext, deps: Deps): Promise<Args>;
  /** Makes the tool's text from the desktop's answer; without it, the answer is given as JSON. */
  answer?(payload: unknown, context: ToolContext): string | Promise<string>;
};

/**
 * An answer of another shape makes parse throw, so the agent gets an error and not an empty
 * result.
 */
const textAnswer = z.object({ text: z.string() });
const screenshotAnswer = z.object({ png: z.string() });
const tab_id = z.string().optional();
const files = z.array(z.string()).optional();

const said = (payload: unknown) => textAnswer.parse(payload).text;

/**
 * The Record type makes the compiler ask for an entry for each verb. "open" has no answer
 * function, so the agent gets the desktop's whole payload as JSON.
 */
const VERBS: Record<BrowserVerb, Verb> = {
  open: { description: "Open a URL in the chat's browser tab.", args: { url: z.string() } },
  navigate: {
    description: "Load a URL in a browser tab.",
    args: { tab_id, url: z.string() },
    answer: said,
  },
  snapshot: {
    description: "Read a browser tab's page as a tree of [uid] elements.",
    args: { tab_id },
    answer: said,
  },
  click: {
    description: "Click an element by its snapshot uid.",
    args: { tab_id, uid: z.number() },
    answer: said,
  },
  fill: {
    description: "Type a value into a field, or attach files to a file field, by its snapshot uid.",
    args: { tab_id, uid: z.number(), value: z.string().optional(), files },
    posted: postedFill,
    answer: said,
  },
  screenshot: {
    description: "Screenshot a browser tab.",
    args: { tab_id },
    answer: savedScreenshot,
  },
  act: {
    description:
      "Scroll a browser tab by dy px, press a key, choose an option (text or value) in a select by uid, wait for it to load or for text, close it, answer its dialog, or show it to the member.",
    args: {
      tab_id,
      action: z.enum(BROWSER_ACTIONS),
      dy: z.number().optional(),
      key: z.string().optional(),
      uid: z.number().optional(),
      option: z.string().optional(),
      until: z.enum(["load", "text", "textGone"]).optional(),
      text: z.string().optional(),
      seconds: z.number().optional(),
      accept: z.boolean().optional(),
    },
    answer: said,
  },
};

export const createBrowserTools = (deps: Deps): Record<string, PluginTool> =>
  Object.fromEntries(
    BROWSER_VERBS.map((verb) => [`${BROWSER_TOOL_PREFIX}${verb}`, browserTool(verb, deps)]),
  );

/**
 * Builds one tool from its entry in VERBS. A call passes through three steps: the arguments are
 * rewritten if the verb has a posted function, the request goes to the server, and the payload is
 * turned into text. An error in any step reaches the engine as the tool's failure.
 */
function browserTool(verb: BrowserVerb, deps: Deps): PluginTool {
  const { description, args, posted, answer } = VERBS[verb];
  return {
    description,
    args,
    async execute(given, context) {
      if (!hasServer(deps)) {
        throw new Error(
          "The built-in browser is only available when Brivane Plenvo runs the agent.",
        );
      }
      // From the engine's context and never from the arguments, so the model can't name another chat.
      const { sessionID: id, messageID: message } = context;
      // A sub-agent has a chat of its own, so the request carries both its ID and that of the chat
      // at the top.
      const topmost = await deps.chatOfCall(id);
      const chat = { id, topmost, message, directory: scratchDirOf(context) };
      // This must be finished before the request: when posted throws, as for a refused file,
      // nothing reaches the desktop.
      const args = posted ? await posted(given, context, deps) : given;
      const payload = await postVerb(deps, verb, { args, chat }, context.abort);
      return answer ? answer(payload, context) : JSON.stringify(payload);
    },
  };
}

/**
 * Falls back from the chat's folder to the worktree and then to the process's current folder, so
 * that a screenshot has a place even in a chat without a folder.
 */
const scratchDirOf = ({ directory, worktree }: ToolContext) =>
  scratchDirFor(resolve(pathTextOf(directory) ?? pathTextOf(worktree) ?? "."));

/** The agent may read its scratch folder without asking anyone. */
async function savedScreenshot(payload: unknown, context: ToolContext): Promise<string> {
  // The payload is checked before the folder is made, so a wrong answer leaves nothing on disk.
  const bytes = Buffer.from(screenshotAnswer.parse(payload).png, "base64");
  const folder = scratchDirOf(context);
  await mkdir(folder, { recursive: true });
  // Two screenshots may be taken in the same millisecond.
  for (let stamp = Date.now(); ; stamp += 1) {
    const file = join(folder, `web-screenshot-${stamp}.png`);
    try {
      // The "wx" flag makes the check for an existing file and its creation one step. With a
      // separate check first, two calls at once could both find the name free, and one picture
      // would overwrite the other.
      await writeFile(file, bytes, { flag: "wx" });
      return `Screenshot saved: ${file}`;
    } catch (error) {
      // Only a taken name is worth another try with the next stamp. Any other error, such as a
      // full disk, would come back each time and keep the loop running forever.
      if (errorCodeOf(error) !== "EEXIST") throw error;
    }
  }
}

/**
 * Replaces the paths that the model gave with the real paths that passed the checks, so the
 * desktop gets the file that was checked and not a link to it. One refused file fails the whole
 * call, and then the value isn't typed either.
 */
async function postedFill(args: Args, context: ToolContext, { client }: Deps): Promise<Args> {
  // Without files this is plain typing, and the arguments go on untouched. An empty list is not
  // the same: it passes through the checks and stays an empty list.
  const asked = files.parse(args["files"]);
  if (!asked) return args;
  // There is no fallback as in scratchDirOf, because this folder decides which files may leave the
  // computer.
  const directory = pathTextOf(context.directory);
  if (!directory) {
    throw new Error("This chat has no folder of its own, so no file can be attached.");
  }
  const rules = await agentRules(client, context.agent);
  return { ...args, files: await attachableFiles({ files: asked, directory, rules }) };
}

/** Undefined when the engine doesn't say, which `attachableFiles` turns into a refusal. */
async function agentRules(client: EngineClient | undefined, agent: string): Promise<unknown> {
  // A missing client, a failed request and an answer that is no list all end as an empty list of
  // agents. No agent is found in it, so the result is undefined.
  const listed = await client?.call("GET", "/agent").catch(() => undefined);
  const agents = Array.isArray(listed?.data) ? listed.data.map(fieldsOf) : [];
  return agents.find(({ name }) => name === agent)?.["permission"];
}
