// Checks that the agent's shell gets the member's own environment back. The engine runs with
// variables that point at the app's folders, and a plugin restores the member's values for each
// command; this runs one command to verify that. It only reports, and never stops or slows an
// engine's start.
import { setTimeout as wait } from "node:timers/promises";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { shellRestore } from "../../agent/environment/engine-environment.ts";
import type { ShellRestoreStatus } from "../../core/config/engine-findings.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { basicCredentials, engineAddress, pathPiece } from "../../core/engine-client/addresses.ts";
import { loopbackFetch } from "../../core/http/outbound.ts";
import { registerShellRestoreStatus } from "./config-diagnostics.ts";
import { withoutControlSequences } from "./control-sequences.ts";
import type { ManagedOpencodeServer } from "./process.ts";

type Variables = Readonly<Record<string, string>>;

/** Checks an engine that was just started, in the background. Never throws. */
export async function startShellRestoreCheck(
  config: ServerConfig,
  engine: Pick<ManagedOpencodeServer, "url" | "username" | "password" | "isAlive">,
  directory: string,
): Promise<void> {
  const restored = shellRestore(serverRoots({ configPath: config.configPath }));
  const status = await checkShellRestore({
    baseUrl: engine.url,
    authorization: basicCredentials(engine.username, engine.password),
    directory,
    expected: restoreToCheck(restored),
    isAlive: engine.isAlive,
  });
  if (status) registerShellRestoreStatus(config, status);
}

/** A sufficient sample. On Windows the others differ between a terminal and the agent's shell. */
export const restoreToCheck = (restored: Variables): Variables =>
  Object.fromEntries(Object.entries(restored).filter(([name]) => /^(XDG|OPENCODE)_/.test(name)));

type Terminal = {
  baseUrl: string;
  authorization: string | undefined;
  directory: string;
  platform?: NodeJS.Platform;
  /** How long the terminal may take once it is connected. */
  limitMs?: number;
};

type Check = Terminal & {
  /** The values that the member's programs should get; "" for a variable that should be unset. */
  expected: Variables;
  isAlive?(): boolean;
  retryPauseMs?: number;
};

/** Null when nothing is expected, or the engine exited before the check finished. */
export async function checkShellRestore({
  expected,
  isAlive = () => true,
  retryPauseMs = 5_000,
  ...terminal
}: Check): Promise<ShellRestoreStatus | null> {
  // If the terminal can't be read, every variable counts as missing.
  let missing = Object.keys(expected);
  if (missing.length === 0) return null;
  for (const isLast of [false, true]) {
    try {
      missing = shellRestoreMissing(await readTerminal(terminal), expected);
      if (missing.length > 0) {
        console.error(
          `[shell-restore] the agent's shell does not have the member's own values for: ${missing.join(", ")}. The shell.env hook did not load.`,
        );
      }
      break;
    } catch (error) {
      if (!isAlive()) return null;
      const failed = "[shell-restore] could not run env through the engine";
      const { message } = error as Error;
      if (isLast) console.error(`${failed}: ${message}`);
      else console.warn(`${failed}, trying again: ${message}`);
      if (!isLast) await wait(retryPauseMs);
    }
  }
  return { checkedAt: Date.now(), ok: missing.length === 0, missing };
}

/** The expected variables whose value isn't the one that the terminal showed. */
export function shellRestoreMissing(output: string, expected: Variables): string[] {
  const shown = new Map<string, string>();
  for (const line of withoutControlSequences(output).split(/\r?\n/)) {
    const at = line.indexOf("=");
    if (at > 0) shown.set(line.slice(0, at), line.slice(at + 1));
  }
  return Object.keys(expected).filter((name) => (shown.get(name) ?? "") !== expected[name]);
}

const END = "QJ_ENV_END";

/**
 * Lists the environment, then waits for a key, since one can't connect to a terminal that has
 * exited.
 */
const listEnvironment = (platform: NodeJS.Platform) =>
  platform === "win32"
    ? { command: "cmd.exe", args: ["/d", "/c", `set & echo ${END}& pause >nul`] }
    : { command: "/bin/sh", args: ["-c", `env; echo ${END}; read _`] };

/** Returns the environment listing from one of the engine's terminals. */
export async function readTerminal({
  baseUrl,
  authorization = "",
  directory,
  platform = process.platform,
  limitMs = 10_000,
}: Terminal): Promise<string> {
  const headers = { authorization };
  const opened = await loopbackFetch(engineAddress(baseUrl, "/pty", directory), {
    method: "POST",
    headers: { ...headers, "content-type": "application/json" },
    body: JSON.stringify(listEnvironment(platform)),
  });
  if (!opened.ok) throw new Error(`POST /pty answered ${opened.status}`);
  const { id } = (await opened.json()) as { id: string };
  const path = `/pty/${pathPiece(id)}`;
  try {
    const address = engineAddress(baseUrl, `${path}/connect`, directory);
    address.protocol = address.protocol.replace("http", "ws");
    return await textUntilEnd(new WebSocket(address, { headers }), limitMs);
  } finally {
    const address = engineAddress(baseUrl, path, directory);
    await loopbackFetch(address, { method: "DELETE", headers }).catch(() => {});
  }
}

async function textUntilEnd(socket: WebSocket, limitMs: number): Promise<string> {
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  const decoder = new TextDecoder();
  let text = "";
  socket.binaryType = "arraybuffer";
  socket.addEventListener("message", ({ data }) => {
    text += typeof data === "string" ? data : decoder.decode(data, { stream: true });
    if (sawEnd(text)) resolve(text);
  });
  for (const event of ["error", "close"]) {
    socket.addEventListener(event, () => reject(new Error("the terminal connection failed")));
  }
  const late = new Error(`the terminal did not finish within ${limitMs / 1000} s`);
  const limit = setTimeout(() => reject(late), limitMs);
  try {
    return await promise;
  } finally {
    clearTimeout(limit);
    socket.close();
  }
}

/** Whether the end marker is on a line of its own. Windows prints a space after it. */
export const sawEnd = (text: string): boolean =>
  new RegExp(`^${END}[ \\t]*\\r?$`, "m").test(withoutControlSequences(text));
