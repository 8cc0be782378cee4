// Everything that the server's drill needs, started in order.
import { mkdtemp, realpath, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startCloud } from "cloud-stand-in";
import { createAgent } from "./agent.ts";
import { createCaller, createFollower } from "./caller.ts";
import { startClients } from "./clients.ts";
import { openDisk } from "./disk.ts";
import { joinOrganisation } from "./organisation.ts";
import { watchProcesses } from "./processes.ts";
import { createSecrets } from "./secrets.ts";
import { createDrilledServer } from "./server.ts";
import { createStores } from "./stores.ts";
import type { SceneNeeds } from "./subject.ts";

const TOOLS = join(import.meta.dirname, "../../stand-ins/engine/src/mcp/fixture-program.ts");

export type Scene = Awaited<ReturnType<typeof openScene>>;

export async function openScene({ parts, chance, report, onFailedWrite }: SceneNeeds) {
  const data = await realpath(await mkdtemp(join(tmpdir(), "drill-")));
  parts.defer(() => rm(data, { recursive: true, force: true, maxRetries: 5 }));
  const disk = await openDisk(parts, data, () => server.pid());

  const secrets = createSecrets();
  const cloud = await startCloud();
  parts.defer(cloud.stop);
  secrets.add("access-token", cloud.accessToken);

  const onUnaskedEnd = () => report("the server ended by itself");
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
