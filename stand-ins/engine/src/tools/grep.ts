/*
 * Runs a regular expression over a folder or file and turns the matches into text for the model. A
 * call resolves its path, asks its questions and checks the pattern before it waits for a free
 * place. Then a new worker thread gets the job as its workerData and sends back one answer, which
 * describe puts into words. The count of running searches and the queue belong to the module, so
 * tools made for different folders share one limit.
 */
import { stat } from "node:fs/promises";
import { dirname, extname, relative } from "node:path";
import { Worker } from "node:worker_threads";
import { z } from "zod";
import { defineTool } from "./define.ts";
import type { SearchAnswer, SearchJob } from "./grep-worker.ts";
import type { Paths } from "./paths.ts";

const TIME_LIMIT_MS = 60_000;
/** Each search has a thread with a memory of its own, so the engine keeps to a few for all its chats. */
const SEARCHES_AT_ONCE = 4;

export const createGrepTool = (paths: Paths) =>
  defineTool({
    name: "grep",
    description:
      "Searches the contents of files with a regular expression, line by line. Answers the matching lines with their numbers, grouped by file.",
    input: z.object({
      pattern: z.string().min(1).describe("The regular expression, in JavaScript's form"),
      path: z
        .string()
        .optional()
        .describe("The folder or file to search; without it the session's folder"),
      include: z.string().optional().describe("Only files of this pattern, for example *.ts"),
    }),
    async run({ pattern, path, include }, context) {
      const root = paths.locate(path || ".");
      // A failed stat is only remembered here. The error waits until both questions have passed,
      // so that a refused call doesn't tell whether the path exists.
      const found = await stat(root).catch(() => undefined);
      const isFile = found?.isFile() ?? false;
      await paths.askForFolder(isFile ? dirname(root) : root, context);
      await context.ask({ permission: "grep", patterns: [pattern], always: ["*"] });
      if (!found) throw new Error(`${root} doesn't exist.`);
      const job = { root, isFile, include, ...expressionOf(pattern) };
      const answer = await inPlace(() => search(job, context.abort));
      return { title: pattern, output: describe(answer, root), metadata: { count: answer.count } };
    },
  });

/** Takes the leading `(?i)` of other search programs as the flag it stands for. */
function expressionOf(pattern: string) {
  // `(?i)foo` gives the flags "i" and the rest "foo"; a pattern without such a start is kept
  // whole, with no flags.
  const [, flags = "", rest = pattern] = /^\(\?([ims]+)\)(.*)$/s.exec(pattern) ?? [];
  try {
    // Compiled only to find faults before a thread is started; the worker compiles it again. A
    // flag given twice, as in `(?ii)`, fails here too.
    new RegExp(rest, flags);
  } catch (error) {
    throw new Error(`The pattern is no regular expression: ${(error as Error).message}`);
  }
  return { source: rest, flags };
}

let running = 0;
const waiting: (() => void)[] = [];

async function inPlace<Result>(work: () => Promise<Result>): Promise<Result> {
  // A caller that waited doesn't count itself: the search that ends hands over its place. With
  // four running and a fifth waiting, running stays at 4 through the change, and no newcomer can
  // slip in between.
  if (running < SEARCHES_AT_ONCE) running += 1;
  else await new Promise<void>((begin) => waiting.push(begin));
  try {
    return await work();
  } finally {
    const next = waiting.shift();
    if (next) next();
    else running -= 1;
  }
}

/**
 * Searches in a worker thread: a regular expression can run forever, and only a thread can be
 * killed.
 */
async function search(job: SearchJob, abort: AbortSignal): Promise<SearchAnswer> {
  // The signal may have fired while the call waited for its place, and a listener added afterwards
  // would never hear of it.
  abort.throwIfAborted();
  // A test build of the packaged app bundles this program, which changes the ending.
  const file = new URL(`./grep-worker${extname(import.meta.filename)}`, import.meta.url);
  const worker = new Worker(file, { workerData: job });
  // The first of message, error, exit, time limit and abort settles the promise; later ones change
  // nothing, such as the exit that follows an answer.
  const { promise, resolve, reject } = Promise.withResolvers<SearchAnswer>();
  const stop = () => reject(abort.reason);
  const limit = setTimeout(() => {
    reject(
      new Error("The search took over a minute. Search a smaller folder or a simpler pattern."),
    );
  }, TIME_LIMIT_MS);
  abort.addEventListener("abort", stop);
  worker.once("message", resolve);
  worker.once("error", reject);
  worker.once("exit", () => reject(new Error("The search ended without an answer.")));
  try {
    return await promise;
  } finally {
    clearTimeout(limit);
    abort.removeEventListener("abort", stop);
    // Stops even an expression that is still running. The wait for it keeps the place in inPlace
    // taken until the thread is gone.
    await worker.terminate();
  }
}

function describe({ files, count, isCut, tooLarge }: SearchAnswer, root: string) {
  const notes: string[] = [];
  if (isCut) notes.push("(There are more matches: use a narrower pattern or folder.)");
  if (tooLarge.length > 0) {
    // The relative path is empty when the root is itself the file, so the full path is named then.
    const names = tooLarge.slice(0, 5).map((file) => relative(root, file) || file);
    notes.push(`(Too large to search: ${tooLarge.length} files, such as ${names.join(", ")}.)`);
  }
  if (count === 0) notes.unshift("No line matches.");
  const groups = files.map(({ path, lines }) =>
    [path, ...lines.map(({ number, text }) => `  ${number}: ${text}`)].join("\n"),
  );
  return [...groups, ...notes].join("\n\n");
}
