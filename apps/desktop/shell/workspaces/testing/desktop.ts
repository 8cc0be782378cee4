// A workspace store and its commands on a home folder of their own, which goes with the test.
import { mkdir, mkdtemp, readFile, realpath, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { TestContext } from "node:test";
import { resolveRoots } from "@ombrelay/foundation/layout/folder-layout";
import { createWorkspaceCommands } from "../commands.ts";
import { createWorkspaceStore } from "../store.ts";

type Options = Partial<Parameters<typeof createWorkspaceStore>[0]> & {
  /** Runs before the folder is removed. */
  onEnd?(): Promise<void>;
};

export async function createDesktop(t: TestContext, { onEnd, ...options }: Options = {}) {
  const home = await realpath(await mkdtemp(join(tmpdir(), "desktop-")));
  t.after(async () => {
    await onEnd?.();
    await rm(home, { recursive: true, maxRetries: 5 });
  });
  const userData = join(home, "app");
  const roots = resolveRoots({ platform: process.platform, env: {}, home, userData });
  const store = createWorkspaceStore({
    app: { isPackaged: false },
    roots,
    defaultVantorBaseUrl: "https://default.example",
    defaultRequireSignin: false,
    forceRequireSignin: false,
    fetch: () => Promise.reject(new Error("no request was expected")),
    showMessageBox: () => Promise.reject(new Error("no question was expected")),
    ...options,
  });
  const commands = createWorkspaceCommands({ workspaceStore: store, roots });
  type Commands = typeof commands;
  /** Calls a command as the page does. */
  const call = async <Name extends keyof Commands>(name: Name, ...args: unknown[]) =>
    (await commands[name](undefined, ...args)) as Awaited<ReturnType<Commands[Name]>>;
  return { home, roots, store, call };
}

/** Writes a text or bytes, or any other value as JSON, and makes the folders on the way. */
export async function put(path: string, content: unknown): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  const isRaw = typeof content === "string" || content instanceof Uint8Array;
  await writeFile(path, isRaw ? content : JSON.stringify(content));
}

export const readJson = async (path: string) => JSON.parse(await readFile(path, "utf8"));
