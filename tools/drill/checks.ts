// What must hold after every trouble. Each check answers what doesn't.
import { readdir, readFile, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { ROUTE_ROWS } from "../../apps/server/src/routes/rows.ts";
import { createCaller } from "./caller.ts";
import { listProcesses, type watchProcesses } from "./processes.ts";
import type { Secrets } from "./secrets.ts";
import type { Scene } from "./troubles.ts";

type Needs = Scene & { secrets: Secrets; processes: ReturnType<typeof watchProcesses> };

/** An engine that ended is started again after up to half a minute. */
const RECOVERY_LIMIT_MS = 60_000;
const LEAVING_LIMIT_MS = 10_000;
const MEMORY_LIMIT_MS = 20_000;
/** What a busy server may hold more than after its first minute. */
const MORE_MEGABYTES = 150;

const ENGINE_PATHS = ["config", "provider", "config/providers", "agent", "mcp", "session", "path"];

export type Checks = ReturnType<typeof createChecks>;

export function createChecks(needs: Needs) {
  const { server, ask, agent, clients, workspace, secrets, processes } = needs;
  const logFolder = dirname(server.logFile);
  let usualMegabytes: number | undefined;
  const readOfLog = 0;

  async function keptWrites(): Promise<string[]> {
    const compared = [...clients.ledgers].map(async ([store, ledger]) => {
      const lost = ledger.compare(await store.read());
      return lost.map((what) => `${store.name}: ${what}`);
    });
    return (await Promise.all(compared)).flat();
  }

  async function endedProcesses(): Promise<string[]> {
    const end = Date.now() + LEAVING_LIMIT_MS;
    let left = await processes.left();
    while (left.length > 0 && Date.now() < end) {
      await pause(200);
      left = await processes.left();
    }
    for (const { pid } of left) process.kill(pid, "SIGKILL");
    return left.map(({ pid, command }) => `process ${pid} was left: ${command.slice(0, 200)}`);
  }

  async function quietLogs(): Promise<string[]> {
    const found: string[] = [];
    for (const name of (await readdir(logFolder)).filter((one) => one.startsWith("server.log"))) {
      const path = join(logFolder, name);
      const text = await readFile(path, "utf8");
      found.push(...secrets.in(text).map((purpose) => `the server's log shows a ${purpose}`));
      if (path !== server.logFile) await rm(path);
    }
    for (const name of await readdir(server.auditDir)) {
      const text = await readFile(join(server.auditDir, name), "utf8");
      found.push(...secrets.in(text).map((purpose) => `the audit log ${name} shows a ${purpose}`));
    }
    return found;
  }

  /** Asks all that a lesser token may read. */
  async function discreetAnswers(): Promise<string[]> {
    const issued = await ask<{ id: string; token: string }>("POST /tokens", { scope: "viewer" });
    const rows = ROUTE_ROWS.filter(
      ([method, path, auth]) =>
        method === "GET" && (auth === "none" || auth === "client") && !/:(?!id)/.test(path),
    );
    const paths = [
      ...rows.map(([, path]) => path.replace(":id", workspace)),
      ...ENGINE_PATHS.map((path) => `/workspace/${workspace}/opencode/${path}`),
    ];
    const found: string[] = [];
    for (const [who, token] of [
      ["a viewer", issued.token],
      ["the agent's shell", server.keys.token],
    ] as const) {
      const askAsText = createCaller(server.url, { authorization: `Bearer ${token}` }, "text");
      for (const path of paths) {
        const text = await askAsText<string>(`GET ${path}`).catch(String);
        for (const purpose of secrets.in(text.replaceAll(token, ""))) {
          found.push(`GET ${path.replace(workspace, ":id")} shows ${who} a ${purpose}`);
        }
      }
    }
    await ask(`DELETE /tokens/${issued.id}`);
    return found;
  }

  async function megabytes(): Promise<number> {
    const own = (await listProcesses()).find(({ pid }) => pid === server.pid());
    return own?.megabytes ?? 0;
  }

  async function settledMemory(): Promise<string[]> {
    const end = Date.now() + MEMORY_LIMIT_MS;
    let now = await megabytes();
    usualMegabytes ??= now;
    while (now > usualMegabytes + MORE_MEGABYTES && Date.now() < end) {
      await pause(500);
      now = await megabytes();
    }
    if (now <= usualMegabytes + MORE_MEGABYTES) return [];
    return [`the server still holds ${now.toFixed()} MB, at first ${usualMegabytes.toFixed()} MB`];
  }
  void readOfLog;
  void basename;

  return {
    megabytes,

    /** Answers after how many milliseconds the server and its agent did their work again. */
    async recovery(): Promise<number> {
      const began = Date.now();
      for (let tries = 1; ; tries += 1) {
        try {
          await agent.write("recovered", `${tries}`);
          return Date.now() - began;
        } catch (error) {
          if (Date.now() - began > RECOVERY_LIMIT_MS) throw error;
          await pause(200);
        }
      }
    },

    async all(): Promise<string[]> {
      const goOn = await clients.rest();
      try {
        const parts = [keptWrites, endedProcesses, quietLogs, discreetAnswers, settledMemory];
        const found: string[] = [];
        for (const check of parts) found.push(...(await check()));
        return found;
      } finally {
        goOn();
      }
    },
  };
}
