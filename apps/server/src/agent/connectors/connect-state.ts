// The Connect switch and a copy of the capability rail's entry: one record for the whole app, since the
// skills that the rail lists belong to no project.
import { join } from "node:path";
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { createFileCache } from "@ombrelay/foundation/files/file-cache";
import { replaceFileWhole } from "@ombrelay/foundation/files/private-files";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { jsonText } from "@ombrelay/foundation/values/json-text";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { assertCloudRailWritable } from "../../core/state/rail-origin.ts";
import { runtimeStorageDir } from "../../core/state/runtime-database.ts";
import { readRegularFile } from "./bounded-file.ts";

export type ConnectState = {
  connectEnabled: boolean;
  /** When it was last written, in milliseconds since the epoch. */
  updatedAt: number;
  /** Carries the member's token in its headers. */
  cloudMcp: Record<string, unknown> | null;
};

type ConnectStateInspection = {
  status: "available" | "missing" | "invalid" | "unreadable";
  /** The default state when the file is not available. */
  state: ConnectState;
};

const MAX_BYTES = 16 * 1024;

const DEFAULT_STATE: ConnectState = { connectEnabled: false, updatedAt: 0, cloudMcp: null };

const pathOf = (config: ServerConfig) => join(runtimeStorageDir(config), "connect-state.json");

/** Throws only when aborted. */
export const inspectConnectState = (config: ServerConfig, signal?: AbortSignal) =>
  inspect(pathOf(config), signal);

async function inspect(path: string, signal?: AbortSignal): Promise<ConnectStateInspection> {
  try {
    const bytes = await readRegularFile(path, { maxBytes: MAX_BYTES, signal });
    const state = stateIn(JSON.parse(new TextDecoder().decode(bytes)));
    return state ? { status: "available", state } : { status: "invalid", state: DEFAULT_STATE };
  } catch (error) {
    signal?.throwIfAborted();
    const isMissing = errorCodeOf(error) === "ENOENT";
    const damaged = error instanceof SyntaxError ? "invalid" : "unreadable";
    return { status: isMissing ? "missing" : damaged, state: DEFAULT_STATE };
  }
}

function stateIn(document: unknown): ConnectState | undefined {
  const { connectEnabled, updatedAt, cloudMcp } = isRecord(document) ? document : {};
  if (typeof connectEnabled !== "boolean") return undefined;
  return {
    connectEnabled,
    updatedAt: typeof updatedAt === "number" ? updatedAt : 0,
    cloudMcp: isRecord(cloudMcp) ? cloudMcp : null,
  };
}

/** Every capability call and every turn of the agent reads the state. */
const cache = createFileCache(async (path) => {
  const { status, state } = await inspect(path);
  // Thrown so that it isn't kept: the next read may succeed.
  if (status === "unreadable") throw new Error("The Connect state is unreadable.");
  return state;
});

/** The default state when the file can't give one. */
export const readConnectState = (config: ServerConfig): Promise<ConnectState> =>
  cache.read(pathOf(config)).catch(() => DEFAULT_STATE);

export const readConnectCloudMcp = async (config: ServerConfig) =>
  (await readConnectState(config)).cloudMcp;

// Each write reads the state inside the queue, so a late write can't restore a replaced token.
const writes = createJobQueue();

const update = (
  config: ServerConfig,
  change: (state: ConnectState) => Partial<ConnectState>,
): Promise<ConnectState> =>
  writes.run(async () => {
    const before = await readConnectState(config);
    const state = { ...before, ...change(before), updatedAt: Date.now() };
    await replaceFileWhole(pathOf(config), jsonText(state));
    cache.forget(pathOf(config));
    return state;
  });

export const writeConnectState = (
  config: ServerConfig,
  { connectEnabled }: Pick<ConnectState, "connectEnabled">,
): Promise<ConnectState> => update(config, () => ({ connectEnabled }));

/** Rejects an entry whose URL must not receive the member's token. */
export const writeConnectCloudMcp = (config: ServerConfig, entry: unknown): Promise<ConnectState> =>
  update(config, (before) => {
    assertCloudRailWritable(config, before.cloudMcp, entry);
    return { cloudMcp: isRecord(entry) ? entry : null };
  });
