// The local server in a process of its own, with what the desktop lends it. It ends together with the
// program that started it.
import { setTimeout as pause } from "node:timers/promises";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { startEmbeddedServer } from "ombrelay-server";

/** Sent as the process's first message: secrets have no place in its environment. */
export type ServerSettings = {
  workspace: string;
  port: number;
  token: string;
  hostToken: string;
  approvalMode: "auto" | "manual";
  /** The engine's program. */
  engine: string;
  /** Marks the requests of the app's own window. */
  memberKey: string;
  /** The member's, for the model API. */
  accessToken: string;
  /** Takes telemetry and usage counts. */
  relay: string;
  /** Brings the due times of scheduled tasks closer. */
  clockAheadMs?: number;
};

/** The one message that comes back. */
export type StartNews = { url: string; workspaceId: string } | { failure: string };

/** Longer than the server takes to end its engine. */
const STOP_LIMIT_MS = 4000;

// Ctrl-C reaches every process of the terminal; this one is told when it's its turn.
for (const signal of ["SIGINT", "SIGHUP"] as const) process.on(signal, () => {});

let started: ReturnType<typeof start> | undefined;
process.once("message", async (settings: ServerSettings) => {
  // Every later message asks for a garbage collection.
  process.on("message", () => gc?.({ type: "major", execution: "sync", flavor: "last-resort" }));
  started = start(settings);
  const news = await started.then(describe, describeFailure);
  if (process.connected) process.send?.(news);
});
process.once("disconnect", async () => {
  const stopped = started?.then((server) => server.stop());
  await Promise.race([stopped, pause(STOP_LIMIT_MS)]).catch(console.error);
  process.exit();
});

function start(settings: ServerSettings) {
  const {
    workspace,
    engine,
    memberKey,
    accessToken,
    relay,
    clockAheadMs = 0,
    ...options
  } = settings;
  // The stand-in cloud keeps no published pages.
  const unavailable = async () => {
    throw Object.assign(new Error("Nothing can be published."), { code: "vantor_unavailable" });
  };
  return startEmbeddedServer({
    ...options,
    scratchRoot: serverRoots().agent.scratch,
    workspaces: [workspace],
    clock: () => Date.now() + clockAheadMs,
    manageOpencode: true,
    opencodeBin: engine,
    brivaneAccessToken: async () => accessToken,
    telemetry: {
      target: { tesselApiUrl: relay, environment: "staging" },
      readCeiling: async () => "performance",
      usage: { quietMs: 50 },
    },
    artifacts: {
      memberKey,
      capabilities: unavailable,
      publish: unavailable,
      withdraw: unavailable,
      findByPath: unavailable,
    },
  });
}

function describe({ url, config }: Awaited<ReturnType<typeof start>>): StartNews {
  return { url, workspaceId: config.workspaces[0]?.id ?? "" };
}

function describeFailure(error: unknown): StartNews {
  console.error(error);
  return { failure: error instanceof Error ? error.message : String(error) };
}
