// The server under the drill, started again and again on the same data: inside a program, as the
// desktop runs it, or as its own command.
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { closeSync, openSync } from "node:fs";
import { mkdir, readFile, rename, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { serverRoots } from "@ombrelay/foundation/folder-layout";
import type { Cloud } from "cloud-stand-in";
import { startLocalServer } from "../start/local-server.ts";
import { below, listProcesses } from "./processes.ts";
import type { Secrets } from "./secrets.ts";

const ROOT = join(import.meta.dirname, "..", "..");
const ENGINE = join(ROOT, "node_modules", ".bin", "opencode-stand-in");
const COMMAND = join(ROOT, "apps", "server", "bin", "ombrelay-server.mjs");
const START_LIMIT_MS = 60_000;

type Running = {
  /** Where it answers, once it does. */
  ready(): Promise<string>;
  ended: Promise<unknown>;
  stop(): Promise<unknown>;
  kill(): void;
};

type Needs = { data: string; cloud: Cloud; secrets: Secrets; onUnaskedEnd(): void };

export type DrilledServer = Awaited<ReturnType<typeof createDrilledServer>>;

export async function createDrilledServer({ data, cloud, secrets, onUnaskedEnd }: Needs) {
  const userData = join(data, "app");
  const { server: files } = serverRoots({ env: { OMBRELAY_USERDATA: userData } });
  const logFile = join(data, "server.log");
  const project = join(data, "projects", "garden");
  const keys = {
    token: secrets.create("client-token"),
    hostToken: secrets.create("host-token"),
    memberKey: secrets.create("member-key"),
  };
  await mkdir(project, { recursive: true });
  await mkdir(dirname(files.configFile), { recursive: true });
  await writeFile(files.configFile, JSON.stringify({ workspaces: [{ path: project }] }));

  let running: Running | undefined;
  let pid: number | undefined;
  let url = "";
  let starts = 0;

  function startInProgram(): Running {
    const server = startLocalServer({
      data,
      modelApi: cloud.modelApi,
      settings: {
        ...keys,
        // A blank one leaves it to the list that the server keeps.
        workspace: "",
        port: 0,
        approvalMode: "auto",
        engine: ENGINE,
        accessToken: cloud.accessToken,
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
    });
    closeSync(log);
    const ended = once(child, "exit");
    return {
      ended,
      ready: () => addressInLog(child),
      async stop() {
        child.kill();
        await ended;
      },
      kill: () => child.kill("SIGKILL"),
    };
  }

  async function addressInLog({ exitCode }: ChildProcess): Promise<string> {
    for (;;) {
      const found = /server listening on (http:\S+)/.exec(await readFile(logFile, "utf8"));
      if (found?.[1]) return found[1];
      if (exitCode !== null) throw new Error("The server's command ended at once.");
      await pause(50);
    }
  }

  /** Ends it one way or the other. */
  async function end(how: (server: Running) => unknown): Promise<void> {
    const ending = running;
    running = undefined;
    if (!ending) return;
    await how(ending);
    await ending.ended;
    pid = undefined;
  }

  return {
    keys,
    logFile,
    auditDir: files.auditDir,
    projects: dirname(project),
    url: () => url,
    pid: () => pid,

    async start(as: "program" | "command" = "program"): Promise<void> {
      // The next one writes its own from the start.
      if (starts > 0) await rename(logFile, `${logFile}.${starts}`);
      starts += 1;
      const started = as === "program" ? startInProgram() : startCommand();
      running = started;
      void started.ended.then(() => running === started && onUnaskedEnd());
      const late = pause(START_LIMIT_MS, undefined, { ref: false }).then(() => {
        throw new Error(`The server wasn't ready within ${START_LIMIT_MS / 1000} s.`);
      });
      const name = as === "program" ? "server-process.ts" : COMMAND;
      const own = (await listProcesses()).filter(({ parent }) => parent === process.pid);
      pid = own.find(({ command }) => command.includes(name))?.pid;
      url = await Promise.race([started.ready(), late]);
    },

    /** The head of the engine that runs now. */
    async engine(): Promise<number | undefined> {
      const all = pid === undefined ? [] : below(pid, await listProcesses());
      return all.find(({ command }) => command.includes(`${ENGINE} serve`))?.pid;
    },

    stop: () => end((server) => server.stop()),
    kill: () => end((server) => server.kill()),
  };
}
