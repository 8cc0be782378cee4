// The drill of the server alone, with what must hold after every trouble.
import { setTimeout as pause } from "node:timers/promises";
import { askWithLesserTokens, readLogs, readReports } from "./discretion.ts";
import { megabytesOfProcess } from "./processes.ts";
import { openScene, type Scene } from "./scene.ts";
import { MEMBER_WORD } from "./secrets.ts";
import type { Busy, Subject } from "./subject.ts";
import { TROUBLES } from "./troubles.ts";

/** An engine that ended is started again after up to half a minute. */
const RECOVERY_LIMIT_MS = 60_000;
const LEAVING_LIMIT_MS = 10_000;
const MEMORY_LIMIT_MS = 20_000;
/** Half as much is usual after a garbage collection. Between two, the load can take it to 500 MB. */
const MOST_MEGABYTES = 350;

export const SERVER: Subject<Scene> = {
  open: openScene,
  troubles: TROUBLES,
  async recover(scene) {
    if (!scene.server.pid()) await scene.server.start();
    await untilAgentWorks(scene);
  },
  megabytes: megabytesOf,
  checks: [noLostWrites, noProcessLeft, readLogs, readReports, askWithLesserTokens, littleMemory],
};

export async function untilAgentWorks({ agent }: Pick<Scene, "agent">): Promise<void> {
  const began = Date.now();
  for (let tries = 1; ; tries += 1) {
    try {
      return await agent.write("recovered", `${MEMBER_WORD}${tries}`);
    } catch (error) {
      if (Date.now() - began > RECOVERY_LIMIT_MS) throw error;
      await pause(200);
    }
  }
}

export async function noLostWrites({ clients }: Busy): Promise<string[]> {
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

export async function noProcessLeft({ processes }: Pick<Scene, "processes">): Promise<string[]> {
  const end = Date.now() + LEAVING_LIMIT_MS;
  let left = await processes.left();
  for (; left.length > 0 && Date.now() < end; left = await processes.left()) await pause(200);
  for (const { pid } of left) process.kill(pid, "SIGKILL");
  return left.map(({ pid, command }) => `process ${pid} was left: ${command.slice(0, 200)}`);
}

async function littleMemory(scene: Scene): Promise<string[]> {
  const end = Date.now() + MEMORY_LIMIT_MS;
  let held = await megabytesOf(scene);
  for (; held > MOST_MEGABYTES && Date.now() < end; held = await megabytesOf(scene)) {
    scene.server.collectGarbage();
    await pause(500);
  }
  return held > MOST_MEGABYTES ? [`the server still holds ${held.toFixed()} MB`] : [];
}

function megabytesOf({ server }: Scene): Promise<number> {
  return megabytesOfProcess(server.pid());
}
