// Asks a local MCP server for its tools: a program that is started for the question and ended with all
// that it started, whatever comes of it.

import { type ChildProcess, spawn } from "node:child_process";
import type { Readable, Writable } from "node:stream";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { localMcpEnvironment } from "../environment/engine-environment.ts";
import { layEnvironments } from "../environment/lay-environments.ts";
import { launchOf } from "./launch.ts";
import {
  ANSWER_MAX_LENGTH,
  ANSWER_TIMEOUT_MS,
  answerTooLong,
  INITIALIZE,
  INITIALIZED,
  LIST_TOOLS,
} from "./mcp-messages.ts";

/** The server's answer to the question for its tools. */
export async function askLocalServer(entry: Record<string, unknown>): Promise<unknown> {
  const command = Array.isArray(entry.command) ? entry.command : [];
  const [program, ...args] = command.filter((part) => typeof part === "string");
  if (program === undefined) throw new Error("The server has no command.");

  const own = fieldsOf(entry.environment);
  const env = layEnvironments([process.env, localMcpEnvironment(serverRoots()), own]);
  const launch = launchOf(program, args, env);
  const child = spawn(launch.file, launch.args, {
    env,
    stdio: ["pipe", "pipe", "ignore"],
    windowsHide: true,
    windowsVerbatimArguments: launch.verbatim,
    // A group of its own, so that a package runner ends together with the server it starts.
    detached: process.platform !== "win32",
  });
  if (running.size === 0) process.on("exit", endRunning);
  running.add(child);
  const silence = Promise.withResolvers<never>();
  const giveUp = () => silence.reject(new Error("The server did not answer."));
  const limit = setTimeout(giveUp, ANSWER_TIMEOUT_MS);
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
    // First, since a program that couldn't be started may have no streams.
    child.on("error", fail);
    // What it wrote before its exit is still read, once nobody else holds its output open.
    child.once("exit", () => end(child));
    child.once("close", () => fail(new Error("The server ended before it answered.")));

    const { stdin, stdout } = child;
    // Its exit tells of a server that is gone.
    for (const stream of [stdin, stdout]) stream.on("error", () => {});
    const say = (message: object) => stdin.write(`${JSON.stringify(message)}\n`);

    let length = 0;
    let unfinished = "";
    stdout.setEncoding("utf8").on("data", (text: string) => {
      length += text.length;
      if (length > ANSWER_MAX_LENGTH) return fail(answerTooLong());
      unfinished += text;
      if (!text.includes("\n")) return; // a long line isn't gone through again for each piece
      const lines = unfinished.split("\n");
      unfinished = lines.pop() ?? "";
      for (const message of lines.map(messageIn)) {
        if (message.id === 1) [INITIALIZED, LIST_TOOLS].forEach(say);
        if (message.id === 2) answer(message);
      }
    });
    say(INITIALIZE);
  });

/** Some servers greet with lines that are no messages. */
function messageIn(line: string): Record<string, unknown> {
  try {
    return fieldsOf(JSON.parse(line));
  } catch {
    return {};
  }
}

const running = new Set<ChildProcess>();

/** When this process has to leave in the middle of a question. */
const endRunning = () => running.forEach(end);

function end(child: ChildProcess): void {
  // Only once: later the number may be another program's.
  if (!running.delete(child)) return;
  if (running.size === 0) process.off("exit", endRunning);
  const { pid } = child;
  if (pid === undefined) return;
  if (process.platform === "win32") {
    const options = { stdio: "ignore", windowsHide: true } as const;
    spawn("taskkill", ["/pid", `${pid}`, "/T", "/F"], options).on("error", () => child.kill());
    return;
  }
  try {
    process.kill(-pid, "SIGKILL");
  } catch {
    child.kill();
  }
}
