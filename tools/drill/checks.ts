// What must hold after every trouble. Each check returns what doesn't.
import { setTimeout as pause } from "node:timers/promises";
import { askWithLesserTokens, readLogs, readReports } from "./discretion.ts";
import { listProcesses } from "./processes.ts";
import type { Scene } from "./scene.ts";
import { MEMBER_WORD } from "./secrets.ts";

/** An engine that ended is started again after up to half a minute. */
const RECOVERY_LIMIT_MS = 60_000;
const LEAVING_LIMIT_MS = 10_000;
const MEMORY_LIMIT_MS = 20_000;
/** Half as much is usual. */
const MOST_MEGABYTES = 350;

/** Returns after how many milliseconds the server and its agent do their work again. */
export async function recover({ agent }: Scene): Promise<number> {
  const began = Date.now();
  for (let tries = 1; ; tries += 1) {
    try {
      await agent.write("recovered", `${MEMBER_WORD}${tries}`);
      return Date.now() - began;
    } catch (error) {
      if (Date.now() - began > RECOVERY_LIMIT_MS) throw error;
      await pause(200);
    }
  }
}

/** While the clients rest, so that nothing changes meanwhile. */
export async function checkAll(scene: Scene): Promise<string[]> {
  const goOn = await scene.clients.rest();
  try {
    const found: string[] = [];
    for (const check of CHECKS) found.push(...(await check(scene)));
    return found;
  } finally {
    goOn();
  }
}

const CHECKS = [
  noLostWrites,
  noProcessLeft,
  readLogs,
  readReports,
  askWithLesserTokens,
  littleMemory,
];

async function noLostWrites({ clients }: Scene): Promise<string[]> {
  const found: string[] = [];
  for (const [store, ledger] of clients.ledgers) {
    const lost = ledger.compare(await store.read());
    found.push(...lost.map((what) => `${store.name}: ${what}`));
    if (!store.readByEngine) continue;
    const unknown = ledger.compare(await store.readByEngine());
    found.push(...unknown.map((what) => `${store.name} in the engine: ${what}`));
  }
  return found;
}

async function noProcessLeft({ processes }: Scene): Promise<string[]> {
  const end = Date.now() + LEAVING_LIMIT_MS;
  let left = await processes.left();
  for (; left.length > 0 && Date.now() < end; left = await processes.left()) await pause(200);
  for (const { pid } of left) process.kill(pid, "SIGKILL");
  return left.map(({ pid, command }) => `process ${pid} was left: ${command.slice(0, 200)}`);
}

async function littleMemory(scene: Scene): Promise<string[]> {
  const end = Date.now() + MEMORY_LIMIT_MS;
  let held = await megabytesOf(scene);
  for (; held > MOST_MEGABYTES && Date.now() < end; held = await megabytesOf(scene))
    await pause(500);
  return held > MOST_MEGABYTES ? [`the server still holds ${held.toFixed()} MB`] : [];
}

export async function megabytesOf({ server }: Scene): Promise<number> {
  const pid = server.pid();
  return (await listProcesses()).find((one) => one.pid === pid)?.megabytes ?? 0;
}
