// The whole app on its stand-ins, busy with chats, uploads, browsing, publishing and scheduled runs.
import { join } from "node:path";
import { startSite } from "../../app-tests/browser-site.ts";
import { runApp } from "../../app-tests/start-app.ts";
import { createAgent } from "../agent.ts";
import { createCaller, createFollower } from "../caller.ts";
import { startClients } from "../clients.ts";
import { type Disk, openDisk } from "../disk.ts";
import { watchProcesses } from "../processes.ts";
import { createSecrets } from "../secrets.ts";
import { createStores } from "../stores.ts";
import type { SceneNeeds } from "../subject.ts";
import { createAppStores } from "./stores.ts";

/** Of the server's stores, those that the window doesn't keep a list of itself. */
const SERVER_STORES = ["saved variables", "commands", "chats"];

/** A token is refreshed in its last five minutes, so these and the usage counts are sent often. */
const HURRIED = { STAND_IN_TOKEN_SECONDS: "315", BRIVANE_USAGE_QUIET_MS: "2000" };

export type AppScene = Awaited<ReturnType<typeof openAppScene>>;

export async function openAppScene({ parts, chance, report, onFailedWrite }: SceneNeeds) {
  let disk: Disk | undefined;
  let pid: number | undefined;
  const app = await runApp(parts, {
    env: HURRIED,
    prepare: async (home) => (disk = await openDisk(parts, home, () => pid)),
  });
  const site = parts.adopt(await startSite(), ({ stop }) => stop());
  const secrets = createSecrets();

  let url = "";
  const headers: Record<string, string> = {};
  /** After each start, since the address and the keys are new then. */
  async function connect() {
    pid = app.pid;
    const { baseUrl, clientToken, hostToken } = await app.serverInfo();
    const memberKey = await app.callBridge<string>("publishedArtifacts.memberKey");
    for (const key of [clientToken!, hostToken!, memberKey]) secrets.add("server-key", key);
    headers["authorization"] = `Bearer ${clientToken}`;
    headers["x-ombrelay-host-token"] = hostToken!;
    headers["x-brivane-member"] = memberKey;
    url = baseUrl!;
  }
  await connect();
  const processes = parts.adopt(
    watchProcesses(() => pid),
    ({ stop }) => stop(),
  );

  const ask = createCaller(() => url, headers);
  const { activeId: workspace } = await ask<{ activeId: string }>("GET /workspaces");
  const here = `/workspace/${workspace}`;
  const agent = createAgent(ask, workspace);
  // The rail's first token reloads the engine, which would cut the first turns off.
  await app.newChat();
  await app.ask("use tickets.list");

  const projects = join(app.project, "..");
  const stores = [
    ...createStores({ ask, agent, workspace, projects, secrets }).filter(({ name }) =>
      SERVER_STORES.includes(name),
    ),
    ...createAppStores({ app, ask, agent, workspace, site, url: () => url, headers }),
  ];
  const clients = startClients({
    stores,
    writers: 3,
    followers: 3,
    chance: chance.branch("clients"),
    follow: createFollower(() => url, headers, `${here}/opencode/event`),
    onFailure: onFailedWrite,
  });
  parts.defer(clients.stop);

  return {
    ...{ app, disk, secrets, processes, ask, workspace, agent, clients, report },
    /** How much the checks have read. */
    seen: { reports: 0 },
    /** Ends the app if it still runs, and starts it again. */
    async restart() {
      url = "";
      await app.restart();
      await connect();
    },
  };
}
