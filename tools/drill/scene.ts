// Everything that a drill needs, started in order. `parts` ends it again, the last one first.
import { execFile } from "node:child_process";
import { mkdtemp, realpath, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { startCloud } from "cloud-stand-in";
import { createAgent } from "./agent.ts";
import { isApart } from "./apart.ts";
import { createCaller, createFollower } from "./caller.ts";
import type { Chance } from "./chance.ts";
import { startClients } from "./clients.ts";
import { openDisk } from "./disk.ts";
import { joinOrganisation } from "./organisation.ts";
import { below, listProcesses, watchProcesses } from "./processes.ts";
import { createSecrets } from "./secrets.ts";
import { createDrilledServer } from "./server.ts";
import { createStores, type Store } from "./stores.ts";

const TOOLS = join(import.meta.dirname, "../../stand-ins/engine/src/mcp/fixture-server.ts");

type Needs = {
  parts: AsyncDisposableStack;
  chance: Chance;
  onUnaskedEnd(): void;
  onFailedWrite(store: Store, error: unknown): void;
};

export type Scene = Awaited<ReturnType<typeof openScene>>;

export async function openScene({ parts, chance, onUnaskedEnd, onFailedWrite }: Needs) {
  const data = await realpath(await mkdtemp(join(tmpdir(), "drill-")));
  parts.defer(() => rm(data, { recursive: true, force: true, maxRetries: 5 }));
  const disk = await openDisk(data, async () => {
    const pid = server.pid();
    return pid ? [pid, ...below(pid, await listProcesses()).map((one) => one.pid)] : [];
  });
  parts.defer(async () => {
    if (isApart()) await promisify(execFile)("umount", ["--lazy", data]);
  });

  const secrets = createSecrets();
  const cloud = await startCloud();
  parts.defer(cloud.stop);
  secrets.add("access-token", cloud.accessToken);

  const server = await createDrilledServer({ data, cloud, secrets, onUnaskedEnd });
  parts.defer(server.stop);
  await server.start();
  const processes = watchProcesses(server.pid);
  parts.defer(processes.stop);

  const { keys, url } = server;
  const authorization = `Bearer ${keys.token}`;
  const ask = createCaller(url, {
    authorization,
    "x-ombrelay-host-token": keys.hostToken,
    "x-brivane-member": keys.memberKey,
  });
  const { activeId: workspace } = await ask<{ activeId: string }>("GET /workspaces");
  const here = `/workspace/${workspace}`;
  await joinOrganisation(ask, cloud.organizationId, workspace);
  await ask("PUT /env", { key: "MAIL_KEY", value: secrets.create("saved-variable") });
  // Its server starts a program that outlives it, unless the engine's end takes both.
  const environment = { PORT: new URL(cloud.page).port };
  const config = { type: "local", command: [process.execPath, TOOLS], environment, enabled: true };
  await ask(`POST ${here}/mcp`, { name: "tools", config });

  const agent = createAgent(ask, workspace);
  const { projects } = server;
  const clients = startClients({
    stores: createStores({ ask, agent, workspace, projects, secrets }),
    chance: chance.branch("clients"),
    follow: createFollower(url, { authorization }, `${here}/opencode/event`),
    onFailure: onFailedWrite,
  });
  parts.defer(clients.stop);
  return { server, cloud, disk, secrets, processes, ask, workspace, agent, clients };
}
