// `npm run drill` keeps a server busy and lets one thing after another go wrong.
import { mkdtemp, realpath, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { parseArgs } from "node:util";
import { startCloud } from "cloud-stand-in";
import { createWindow } from "../start/window.ts";
import { createAgent } from "./agent.ts";
import { createCaller, Refused } from "./caller.ts";
import { createChance } from "./chance.ts";
import { createChecks } from "./checks.ts";
import { startClients } from "./clients.ts";
import { moveToOwnMounts, openDisk } from "./disk.ts";
import { below, listProcesses, watchProcesses } from "./processes.ts";
import { createSecrets } from "./secrets.ts";
import { createDrilledServer } from "./server.ts";
import { createStores } from "./stores.ts";
import { TROUBLES } from "./troubles.ts";

const { values } = parseArgs({
  options: {
    seed: { type: "string", default: `${Math.floor(Math.random() * 1e6)}` },
    minutes: { type: "string", default: "4" },
    only: { type: "string", default: "" },
  },
});
moveToOwnMounts();
const began = Date.now();
const end = began + Number(values.minutes) * 60_000;
const found: string[] = [];
const say = (line: string) =>
  console.log(`${((Date.now() - began) / 1000).toFixed(1).padStart(6)} s  ${line}`);
const report = (what: string) => {
  if (!found.includes(what)) say(`FOUND  ${what}`);
  found.push(what);
};

const data = await realpath(await mkdtemp(join(tmpdir(), "drill-")));
const chance = createChance(values.seed);
const secrets = createSecrets();
const cloud = await startCloud();
secrets.add("access-token", cloud.accessToken);
const disk = await openDisk(data, async () => {
  const pid = server.pid();
  return pid ? [pid, ...below(pid, await listProcesses()).map((one) => one.pid)] : [];
});
const server = await createDrilledServer({
  data,
  cloud,
  secrets,
  onUnaskedEnd: () => report("the server ended by itself"),
});
say(`seed ${values.seed}, ${disk?.kind}, ${data}`);
await server.start();
const processes = watchProcesses(server.pid);
const { keys } = server;
const ask = createCaller(server.url, {
  authorization: `Bearer ${keys.token}`,
  "x-ombrelay-host-token": keys.hostToken,
  "x-brivane-member": keys.memberKey,
});
const { items } = await ask<{ items: { id: string }[] }>("GET /workspaces");
const workspace = items[0]!.id;
const window = createWindow({ url: server.url(), ...keys });
await window.chooseOrganisation(cloud.organizationId);
await window.offerModels(workspace);
const agent = createAgent(ask, workspace);
const stores = createStores({ ask, agent, workspace, projects: server.projects, secrets });
const failures = new Map<string, number>();
let trouble = "nothing";
const clients = startClients({
  stores,
  chance: chance.branch("clients"),
  async follow(signal) {
    const address = `${server.url()}/workspace/${workspace}/opencode/event`;
    const headers = { authorization: `Bearer ${keys.token}` };
    const answer = await fetch(address, { headers, signal });
    let count = 0;
    for await (const piece of answer.body!) count += String(piece).length > 0 ? 1 : 0;
    return count;
  },
  onFailure(store, error) {
    const why = error instanceof Refused ? `${error.status} ${error.code}` : String(error);
    const line = `${trouble} | ${store.name} | ${why}`.slice(0, 200);
    failures.set(line, (failures.get(line) ?? 0) + 1);
  },
});
const scene = { server, cloud, disk, clients, agent, ask, workspace, chance };
const checks = createChecks({ ...scene, secrets, processes });
await pause(3000);
say(`quiet: ${await checks.recovery()} ms, ${(await checks.megabytes()).toFixed()} MB`);
for (const what of await checks.all()) report(what);

let deck: (typeof TROUBLES)[number][] = [];
while (Date.now() < end) {
  if (deck.length === 0)
    deck = chance.shuffled(TROUBLES.filter(({ name }) => name.includes(values.only)));
  const next = deck.pop()!;
  await pause(chance.between(0, 2000));
  trouble = next.name;
  const start = Date.now();
  try {
    for (const what of (await next.run(scene)) ?? []) report(`${next.name}: ${what}`);
    const lasted = Date.now() - start;
    const top = await checks.megabytes();
    const ms = await checks.recovery();
    for (const what of await checks.all()) report(what);
    say(
      `${next.name}: ${lasted} ms, again after ${ms} ms, ${top.toFixed()} MB, then ${(await checks.megabytes()).toFixed()} MB, checked ${Date.now() - start - lasted - ms} ms`,
    );
  } catch (error) {
    report(`${next.name}: ${error instanceof Error ? error.stack : error}`);
  }
  trouble = "nothing";
}
console.log(clients.counts);
console.log([...failures].map(([line, count]) => `${count}  ${line}`).join("\n"));
console.log(`${found.length} found, seed ${values.seed}`);
await clients.stop();
processes.stop();
await server.stop();
await cloud.stop();
void rm;
process.exit(found.length > 0 ? 1 : 0);
