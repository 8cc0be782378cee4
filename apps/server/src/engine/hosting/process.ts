// Starts the engine with fresh credentials, and returns a handle to reach, watch and stop it.
import { accessSync, constants } from "node:fs";
import type { Readable } from "node:stream";
import { isNotInstalled } from "@ombrelay/foundation/process/not-installed";
import { errorCodeOf, messageOf } from "@ombrelay/foundation/values/errors";
import { newSecret } from "@ombrelay/foundation/values/secrets";
import { launchOf } from "../../agent/connectors/launch.ts";
import {
  engineProcessEnv,
  type ShownVariable,
  shownEnvironment,
} from "../../agent/environment/process-environment.ts";
import { withoutControlSequences } from "./control-sequences.ts";
import { type EngineChild, type EngineExit, startEngineChild } from "./engine-child.ts";

export const DEFAULT_ENGINE_READY_TIMEOUT_MS = 60_000;

const EXCLUDED_PORT_TRIES = 5;

export type ManagedOpencodeOptions = {
  /** The engine's program; "opencode" on the search path when blank. */
  bin?: string;
  cwd?: string;
  hostname?: string;
  /** Without one the engine takes a free port. */
  port?: number;
  /** Ports that are reserved for something else. */
  excludedPorts?: readonly number[];
  /** How long the engine may take until it listens. */
  timeoutMs?: number;
  allowedProviderEnvNames?: readonly string[];
  /** The member's saved credentials. */
  memberEnv?: Record<string, string>;
  env?: Record<string, string | undefined>;
  /** Stops an engine that isn't ready yet; the start then throws the signal's reason. */
  signal?: AbortSignal;
};

export type ManagedOpencodeServer = {
  url: string;
  username: string;
  password: string;
  pid: number | null;
  /** The command that was run, with secrets masked. */
  execution: { command: string; args: string[]; cwd: string | undefined; env: ShownVariable[] };
  isAlive(): boolean;
  onExit(listener: (exit: EngineExit) => void): void;
  lastOutput(): string;
  /**
   * Resolves when the engine and its descendants are gone, also after it has exited. Never throws.
   */
  close(): Promise<void>;
};

type FailureKind = "timeout" | "spawn_failed" | "exited";

/**
 * The engine didn't start, and none of its processes is left. The desktop recognises the error by
 * name.
 */
export class ManagedOpencodeStartError extends Error {
  readonly kind: FailureKind;
  /** What the engine wrote. */
  readonly output: string;

  constructor(kind: FailureKind, message: string, output = "", options?: ErrorOptions) {
    super(message, options);
    this.name = "ManagedOpencodeStartError";
    this.kind = kind;
    this.output = output;
  }
}

export async function createManagedOpencodeServer(
  options: ManagedOpencodeOptions = {},
): Promise<ManagedOpencodeServer> {
  const { port, excludedPorts = [] } = options;
  if (port !== undefined) return startOnce(options, port);
  // Let the engine choose its port: one found free here could be taken before the engine listens.
  for (let tried = 0; tried < EXCLUDED_PORT_TRIES; tried += 1) {
    const server = await startOnce(options, 0);
    if (!excludedPorts.includes(Number(new URL(server.url).port))) return server;
    await server.close();
  }
  const message = "The engine took an excluded port five times";
  throw new ManagedOpencodeStartError("spawn_failed", message);
}

async function startOnce(
  options: ManagedOpencodeOptions,
  port: number,
): Promise<ManagedOpencodeServer> {
  const { cwd, hostname = "127.0.0.1", timeoutMs = DEFAULT_ENGINE_READY_TIMEOUT_MS } = options;
  const { allowedProviderEnvNames, memberEnv, signal } = options;
  signal?.throwIfAborted();
  const command = options.bin?.trim() ? options.bin : "opencode";
  const host = hostname === "::" ? "::1" : hostname;
  const args = ["serve", "--hostname", host, "--port", `${port}`, "--cors", "*"];
  const username = newSecret();
  const password = newSecret();
  const own = {
    ...options.env,
    OPENCODE_SERVER_USERNAME: username,
    OPENCODE_SERVER_PASSWORD: password,
  };
  const layers = { inherited: process.env, allowedProviderEnvNames, memberEnv, env: own };
  const env = engineProcessEnv(layers);

  let engine: EngineChild;
  try {
    engine = startEngineChild(launchOf(command, args, env), { cwd, env });
  } catch (error) {
    throw notStarted(error, command, cwd);
  }
  try {
    const url = await untilReady(engine, { command, cwd, timeoutMs, signal });
    const { child, isAlive, onExit, lastOutput, end } = engine;
    return {
      url,
      username,
      password,
      pid: child.pid ?? null,
      execution: { command, args, cwd, env: shownEnvironment(own) },
      isAlive,
      onExit,
      lastOutput,
      close: end,
    };
  } catch (error) {
    // Otherwise it would keep its database open while the next engine starts.
    await engine.end();
    throw error;
  }
}

function notStarted(error: unknown, command: string, cwd: string | undefined) {
  const failure = (reason: string, cause = error) => {
    const message = `Failed to start OpenCode server: ${reason}`;
    return new ManagedOpencodeStartError("spawn_failed", message, "", { cause });
  };
  try {
    // The system blames the program also for a working folder that can't be entered.
    if (cwd !== undefined) accessSync(cwd, constants.X_OK);
  } catch (refusal) {
    const isMissing = errorCodeOf(refusal) === "ENOENT";
    return failure(isMissing ? `the folder ${cwd} is missing` : messageOf(refusal), refusal);
  }
  // Node leaves the program out of some refusals.
  if (error instanceof Error) Object.assign(error, { path: command });
  return failure(isNotInstalled(error, command) ? `${command} is not installed` : messageOf(error));
}

type Waiting = Pick<ManagedOpencodeOptions, "cwd" | "signal"> & {
  command: string;
  timeoutMs: number;
};

/** The address from the line in which the engine says that it listens. */
async function untilReady(
  { child, streams, onExit }: EngineChild,
  { command, cwd, timeoutMs, signal }: Waiting,
): Promise<string> {
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  const settled = new AbortController();
  let written = "";
  const fail = (kind: FailureKind, message: string) =>
    reject(new ManagedOpencodeStartError(kind, message, withoutControlSequences(written)));

  const read = (stream: Readable) => {
    let unfinished = "";
    const take = (text: string) => {
      written += text;
      unfinished += text;
      if (!text.includes("\n")) return;
      // Parse only complete lines: a partial one may hold a partial address.
      const lines = unfinished.split("\n");
      unfinished = lines.pop() ?? "";
      const ready = lines
        .map(withoutControlSequences)
        .find((line) => line.startsWith("opencode server listening"));
      if (ready === undefined) return;
      const address = addressIn(ready);
      if (address) resolve(address);
      else fail("spawn_failed", `Failed to parse OpenCode server URL from: ${ready}`);
    };
    stream.on("data", take);
    settled.signal.addEventListener("abort", () => stream.off("data", take));
  };
  streams.forEach(read);
  child.once("error", (error) => reject(notStarted(error, command, cwd)));
  onExit(({ code }) => {
    const output = withoutControlSequences(written);
    const said = output.trim() ? `\n${output}` : "";
    fail("exited", `OpenCode server exited with code ${code}${said}`);
  });
  const late = `Timeout waiting for OpenCode server after ${timeoutMs}ms`;
  const limit = setTimeout(() => fail("timeout", late), timeoutMs);
  const stop = () => reject(signal?.reason);
  signal?.addEventListener("abort", stop, { signal: settled.signal });
  try {
    return await promise;
  } finally {
    clearTimeout(limit);
    settled.abort();
    written = "";
  }
}

/** An IPv6 host may be printed without its brackets. */
function addressIn(line: string): string | undefined {
  const printed = /\son\s+(https?:\/\/\S+)/.exec(line)?.[1];
  const address = printed?.replace(/^(https?:\/\/)([\da-f]*:[\da-f:]*)(:\d+)/i, "$1[$2]$3");
  return address && URL.canParse(address) ? address : undefined;
}
