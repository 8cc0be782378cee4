// Asks a local MCP server for its tools. The server is started for this one request and then killed
// with all its child processes, whatever the outcome.

import { type ChildProcess, spawn } from "node:child_process";
import type { Readable, Writable } from "node:stream";
import { BodyTooLargeError } from "@ombrelay/foundation/async/bounded-read";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { killTree } from "@ombrelay/foundation/process/kill-tree";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { localMcpEnvironment } from "../environment/engine-environment.ts";
import { layEnvironments } from "../environment/lay-environments.ts";
import { launchOf } from "./launch.ts";
import {
  ANSWER_MAX_LENGTH,
  ANSWER_TIMEOUT_MS,
  INITIALIZE,
  INITIALIZED,
  LIST_TOOLS,
} from "./mcp-messages.ts";
import { isPackageRunner } from "./package-runners.ts";

/**
 * Package runners install a server at its first start. When they are killed at that, half of it stays
 * in their cache, and the server never starts again, for the engine neither.
 */
const LONGEST_INSTALLATION_MS = 5 * 60_000;

/** Returns the server's response to the request for its tools. It is started in `folder`. */
export async function askLocalServer(
  entry: Record<string, unknown>,
  folder: string | undefined,
): Promise<unknown> {
  const given = Array.isArray(entry.command) ? entry.command : [];
  const command = given.filter((part) => typeof part === "string");
  const [program, ...args] = command;
  if (program === undefined) throw new Error("The server has no command.");

  const own = fieldsOf(entry.environment);
  const env = layEnvironments([process.env, localMcpEnvironment(serverRoots()), own]);
  const launch = launchOf(program, args, env);
  const child = spawn(launch.file, launch.args, {
    cwd: folder,
    env,
    stdio: ["pipe", "pipe", "ignore"],
    windowsHide: true,
    windowsVerbatimArguments: launch.verbatim,
    // Its own process group, so that a package runner is killed together with the server it starts.
    detached: process.platform !== "win32",
  });
  if (running.size === 0) process.on("exit", endRunning);
  running.add(child);
  const silence = Promise.withResolvers<never>();
  const giveUp = () => silence.reject(new Error("The server did not answer."));
  const limitMs = isPackageRunner(command) ? LONGEST_INSTALLATION_MS : ANSWER_TIMEOUT_MS;
  const limit = setTimeout(giveUp, limitMs);
  try {
    return await Promise.race([converse(child), silence.promise]);
  } finally {
    clearTimeout(limit);
    end(child);
  }
}

type Program = ChildProcess & { stdin: Writable; stdout: Readable };

const converse = (child: Program) =>
  new Promise<unknown>((answer, fail) => {
    // Attached first, since a program that failed to start may have no streams.
    child.on("error", fail);
    // Kill its children too: they may hold stdout open, and what it wrote is only read to the end
    // once they let go.
    child.once("exit", () => end(child));
    child.once("close", () => fail(new Error("The server ended before it answered.")));

    const { stdin, stdout } = child;
    // Stream errors are ignored: the process's exit already reports that the server is gone.
    for (const stream of [stdin, stdout]) stream.on("error", () => {});
    const say = (message: object) => stdin.write(`${JSON.stringify(message)}\n`);

    let length = 0;
    let unfinished = "";
    stdout.setEncoding("utf8").on("data", (text: string) => {
      length += text.length;
      if (length > ANSWER_MAX_LENGTH) return fail(new BodyTooLargeError());
      unfinished += text;
      if (!text.includes("\n")) return; // don't rescan a long line for every chunk
      const lines = unfinished.split("\n");
      unfinished = lines.pop() ?? "";
      for (const message of lines.map(messageIn)) {
        if (message.id === 1) [INITIALIZED, LIST_TOOLS].forEach(say);
        if (message.id === 2) answer(message);
      }
    });
    say(INITIALIZE);
  });

/** Some servers print a banner, which is not a JSON-RPC message. */
const messageIn = (line: string) => fieldsOf(jsonIn(line));

const running = new Set<ChildProcess>();

/**
 * For when this process exits while a request is still running. Asked to end, npm undoes
 * a half installation.
 */
function endRunning(): void {
  for (const child of running) end(child, "SIGTERM");
}

function end(child: ChildProcess, signal?: NodeJS.Signals): void {
  // Kill only once: later the process id may belong to another program.
  if (!running.delete(child)) return;
  if (running.size === 0) process.off("exit", endRunning);
  killTree(child, signal);
}
