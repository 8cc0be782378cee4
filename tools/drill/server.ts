// The server under the drill, started again and again on the same data: inside a program, as the
// desktop runs it, or as its own command.
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { closeSync, openSync } from "node:fs";
import { mkdir, readFile, rename, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import type { Cloud } from "cloud-stand-in";
import { endWithThisProcess } from "../../apps/server/src/engine/hosting/process-tree.ts";
import { startLocalServer } from "./local-server.ts";
import { below, listProcesses } from "./processes.ts";
import { MEMBER_WORD, type Secrets } from "./secrets.ts";

const ROOT = join(import.meta.dirname, "..", "..");
const ENGINE = join(ROOT, "node_modules", ".bin", "opencode-stand-in");
const COMMAND = join(ROOT, "apps", "server", "bin", "ombrelay-server.mjs");
const START_LIMIT_MS = 60_000;

type Running = {
  pid: number | undefined;
  /** Where it answers, once it does. */
  ready(): Promise<string>;
  ended: Promise<unknown>;
  stop(): Promise<unknown>;
  kill(): void;
  collectGarbage?(): void;
};

type Needs = { data: string; cloud: Cloud; secrets: Secrets; onUnaskedEnd(): void };

export type DrilledServer = Awaited<ReturnType<typeof createDrilledServer>>;

export async function createDrilledServer({ data, cloud, secrets, onUnaskedEnd }: Needs) {
  const userData = join(data, "app");
  const { server: files } = serverRoots({ env: { OMBRELAY_USERDATA: userData } });
  const logFile = join(data, "server.log");
  const project = join(data, "projects", MEMBER_WORD);
  const keys = {
    token: secrets.create("client-token"),
    hostToken: secrets.create("host-token"),
    memberKey: secrets.create("member-key"),
  };
  await mkdir(project, { recursive: true });
  await mkdir(dirname(files.configFile), { recursive: true });
  await writeFile(files.configFile, JSON.stringify({ workspaces: [{ path: project }] }));

  let running: Running | undefined;
  let url = "";
  let starts = 0;

  function startInProgram(clockAheadMs: number): Running {
    const server = startLocalServer({
      data,
      modelApi: cloud.modelApi,
      settings: {
        ...keys,
        workspace: "", // a blank one leaves it to the list that the server keeps
        port: 0,
        approvalMode: "auto",
        engine: ENGINE,
        accessToken: cloud.accessToken,
        clockAheadMs,
        relay: new URL(cloud.platform).origin,
      },
    });
    return { ...server, ready: async () => (await server.ready()).url };
  }

  function startCommand(): Running {
    const log = openSync(logFile, "w");
    const child = spawn(process.execPath, [COMMAND, "--port", "0", "--approval", "auto"], {
      env: {
        ...process.env,
        OMBRELAY_USERDATA: userData,
        OMBRELAY_TOKEN: keys.token,
        OMBRELAY_HOST_TOKEN: keys.hostToken,
        OMBRELAY_MANAGE_OPENCODE: "1",
        OMBRELAY_OPENCODE_BIN: ENGINE,
      },
      stdio: ["ignore", log, log],
      detached: true,
    });
    closeSync(log);
    const ended = once(child, "exit").finally(endWithThisProcess(child));
    return {
      pid: child.pid,
      ended,
      ready: () => addressInLog(child),
      async stop() {
        child.kill();
        await ended;
      },
      kill: () => child.kill("SIGKILL"),
    };
  }

  async function addressInLog(child: ChildProcess): Promise<string> {
    for (;;) {
      const found = /server listening on (http:\S+)/.exec(await readFile(logFile, "utf8"));
      if (found?.[1]) return found[1];
      if (child.exitCode !== null) throw new Error("The server's command ended at once.");
      await pause(50);
    }
  }

  /**
   * Stops it by the given method, and forgets its address, since another program may get the port.
   */
  async function end(how: (server: Running) => unknown): Promise<void> {
    const ending = running;
    running = undefined;
    url = "";
    if (!ending) return;
    await how(ending);
    await ending.ended;
  }

  return {
    keys,
    logFile,
    auditDir: files.auditDir,
    projects: dirname(project),
    /** Blank while it doesn't run. */
    url: () => url,
    pid: () => running?.pid,
    collectGarbage: () => running?.collectGarbage?.(),

    async start(as: "program" | "command" = "program", clockAheadMs = 0): Promise<void> {
      // The next one writes its own log from the start.
      if (starts > 0) await rename(logFile, `${logFile}.${starts}`);
      starts += 1;
      const started = as === "program" ? startInProgram(clockAheadMs) : startCommand();
      running = started;
      void started.ended.then(() => {
        if (running !== started) return;
        running = undefined;
        url = "";
        onUnaskedEnd();
      });
      const late = pause(START_LIMIT_MS, undefined, { ref: false }).then(() => {
        throw new Error(`The server wasn't ready within ${START_LIMIT_MS / 1000} s.`);
      });
      const address = await Promise.race([started.ready(), late]);
      if (running === started) url = address;
    },

    /** The process id of the engine that is running now. */
    async engine(): Promise<number | undefined> {
      const children = running?.pid ? below(running.pid, await listProcesses()) : [];
      return children.find(({ command }) => command.includes(`${ENGINE} serve`))?.pid;
    },

    stop: () => end((server) => server.stop()),
    kill: () => end((server) => server.kill()),
  };
}
