import { once } from "node:events";
import { stat } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import type { Readable } from "node:stream";
import { setTimeout as wait } from "node:timers/promises";
import { z } from "zod";
import type { ToolContext } from "../tool.ts";
import { changedPaths } from "./changed-paths.ts";
import { defineTool } from "./define.ts";
import { fitAnswer } from "./long-answers.ts";
import { longAnswersFolder, temporaryFolder } from "./own-folders.ts";
import { holds, type Paths } from "./paths.ts";
import { endGroup, startGroup } from "./process-group.ts";
import { shellFor } from "./shells.ts";

const DEFAULT_LIMIT_MS = 120_000;
const MAX_LIMIT_MS = 600_000;
/** A stop is promised within a second, so what doesn't end by itself gets less. */
const END_GRACE_MS = 300;
/** How long a program that outlives its shell may go on, to write what it has. */
const LAST_WORDS_MS = 100;
const STRAGGLERS_MS = 1_000;
const MAX_KEPT_CHARACTERS = 5_000_000;
const PROGRESS_EVERY_MS = 250;
const PROGRESS_CHARACTERS = 10_000;

/** Returns the values to lay over the environment of a command or terminal. */
export type ShellEnvironment = (place: {
  cwd: string;
  sessionID?: string;
  callID?: string;
}) => Promise<Record<string, string>>;

type Needs = { paths: Paths; environment: NodeJS.ProcessEnv; shellEnvironment: ShellEnvironment };

export const createShellTool = ({ paths, environment, shellEnvironment }: Needs) =>
  defineTool({
    name: "bash",
    description: [
      "Runs a command in the shell and answers what it prints. Each call starts afresh in the session's folder: name another folder with workdir rather than with cd.",
      "Programs left in the background end with the command.",
      `Use \`${temporaryFolder(environment)}\` for temporary work outside the workspace.`,
    ].join(" "),
    input: z.object({
      command: z.string().min(1).describe("The command"),
      description: z.string().optional().describe("What it does, in a few words"),
      workdir: z.string().optional().describe("The folder to run it in"),
      timeout: z
        .number()
        .min(1)
        .max(MAX_LIMIT_MS)
        .optional()
        .describe(`Milliseconds until it is ended; ${DEFAULT_LIMIT_MS} without it`),
    }),
    async run({ command, description, workdir, timeout = DEFAULT_LIMIT_MS }, context) {
      const cwd = paths.locate(workdir || ".");
      await paths.askForFolder(cwd, context);
      const { sessionID, callID } = context;
      const own = await shellEnvironment({ cwd, sessionID, callID });
      const run = { command, cwd, environment: { ...environment, ...own }, limitMs: timeout };
      for (const folder of await foldersChangedBy(run)) await paths.askForFolder(folder, context);
      await context.ask({
        permission: "bash",
        patterns: [command],
        // An "always" is for this command: a wildcard in it must not let others pass.
        always: [command.replaceAll("*", "?")],
        metadata: { command, description, cwd },
      });
      if (!(await isFolder(cwd))) {
        throw new Error(`${cwd} is no folder, so the command wasn't run.`);
      }
      const { text, exit, isTimedOut } = await runCommand(run, context);
      const ending = isTimedOut
        ? `(Ended after ${timeout} ms. Give a longer timeout if it needs one.)`
        : exit !== 0 && `(It ended with ${exit}.)`;
      const output =
        [text.trimEnd(), ending].filter(Boolean).join("\n\n") || "(It printed nothing.)";
      return {
        title: description || command,
        output: await fitAnswer(output, longAnswersFolder(environment), "end"),
        metadata: { exit, output: output.slice(-PROGRESS_CHARACTERS) },
      };
    },
  });

type Run = { command: string; cwd: string; environment: NodeJS.ProcessEnv; limitMs: number };

const isFolder = async (path: string) => (await stat(path).catch(() => undefined))?.isDirectory();

/** Besides the one it runs in. */
async function foldersChangedBy({ command, cwd, environment }: Run) {
  const named = changedPaths(command, environment["HOME"]).map((path) => resolve(cwd, path));
  const folders = named.map(async (path) => ((await isFolder(path)) ? path : dirname(path)));
  return [...new Set(await Promise.all(folders))].filter((folder) => !holds(cwd, folder));
}

/** Runs one command to its end, its time limit or the stop of the run, and leaves nothing of it behind. */
export async function runCommand(
  run: Run,
  { abort, metadata }: Pick<ToolContext, "abort" | "metadata">,
) {
  abort.throwIfAborted();
  const child = startGroup([...shellFor(run.environment), run.command], {
    cwd: run.cwd,
    env: run.environment,
    // Given a pipe, bash takes itself for a remote login and reads the member's start files.
    input: "ignore",
  });
  const output = collect([child.stdout, child.stderr], metadata);
  const limit = AbortSignal.timeout(run.limitMs);
  const closed = once(child, "close").catch(() => {}); // the wait for the exit tells what failed
  let isTimedOut = false;
  try {
    await once(child, "exit", { signal: AbortSignal.any([abort, limit]) });
    await Promise.race([closed, pause(LAST_WORDS_MS)]);
  } catch (error) {
    if (!abort.aborted && !limit.aborted) throw error;
    isTimedOut = true;
  } finally {
    await endGroup(child, END_GRACE_MS);
    // What was printed may still be on its way; only a program that left the group holds this up.
    if (!abort.aborted) await Promise.race([closed, pause(STRAGGLERS_MS)]);
    output.stop();
  }
  abort.throwIfAborted();
  return { text: output.text(), exit: child.exitCode ?? child.signalCode, isTimedOut };
}

/** A timer that doesn't keep the process alive. */
const pause = (ms: number) => wait(ms, undefined, { ref: false });

/** Both streams as they arrive, with the latest of them shown now and then. */
function collect(streams: Readable[], metadata: ToolContext["metadata"]) {
  let text = "";
  let isCut = false;
  let shown = "";
  const add = (chunk: string) => {
    text += chunk;
    if (text.length <= MAX_KEPT_CHARACTERS * 2) return;
    text = text.slice(-MAX_KEPT_CHARACTERS);
    isCut = true;
  };
  for (const stream of streams) stream.setEncoding("utf8").on("data", add);
  const progress = setInterval(() => {
    const latest = text.slice(-PROGRESS_CHARACTERS);
    if (latest === shown) return;
    shown = latest;
    metadata({ metadata: { output: latest } });
  }, PROGRESS_EVERY_MS);
  return {
    text: () => (isCut ? `(What it printed first was too much to keep.)\n${text}` : text),
    stop() {
      clearInterval(progress);
      // A program that left the group may hold the streams open for ever.
      for (const stream of streams) stream.destroy();
    },
  };
}
