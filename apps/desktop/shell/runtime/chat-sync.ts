import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { promisify } from "node:util";

const run = promisify(execFile);

type ChatSync = {
  /** The harness's program, if there is one. */
  harness: string | undefined;
  /** The harness's chats. */
  store: string;
  /** The variables that name the engine's folders: the member's own engine keeps its chats. */
  folders: Record<string, string>;
  timeoutMs?: number;
};

/**
 * Brings chats made on the harness into the other engine's store. Both engines must be at rest.
 * Resolves to whether it worked, and never rejects.
 */
export async function syncChatsIntoOpencode({
  harness,
  store,
  folders,
  timeoutMs = 60_000,
}: ChatSync): Promise<boolean> {
  if (!harness || !existsSync(store)) return false;
  let output = "";
  try {
    const running = run(harness, ["sync-opencode"], {
      env: { ...process.env, ...folders },
      timeout: timeoutMs,
      killSignal: "SIGKILL",
      maxBuffer: Number.POSITIVE_INFINITY,
      windowsHide: true,
    });
    running.child.stdin?.end();
    output = (await running).stderr;
    return true;
  } catch (error) {
    const { stderr, message } = error as Error & { stderr?: string };
    // One that was killed or couldn't be started has printed nothing itself.
    output = stderr?.trim() ? stderr : `the harness's chats were not brought over: ${message}`;
    return false;
  } finally {
    if (output.trim()) console.info(`[agent-engine] ${output.trim()}`);
  }
}
