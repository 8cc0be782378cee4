// What goes wrong. Each trouble is over when it comes back, and answers what was already seen amiss.
import { setTimeout as pause } from "node:timers/promises";
import type { Cloud } from "cloud-stand-in";
import type { Agent } from "./agent.ts";
import type { Ask } from "./caller.ts";
import type { Chance } from "./chance.ts";
import type { Clients } from "./clients.ts";
import type { Disk } from "./disk.ts";
import { ATTACKS } from "./hostile.ts";
import type { DrilledServer } from "./server.ts";

export type Scene = {
  server: DrilledServer;
  cloud: Cloud;
  disk: Disk | undefined;
  clients: Clients;
  agent: Agent;
  ask: Ask;
  workspace: string;
  chance: Chance;
};

export type Trouble = { name: string; run(scene: Scene): Promise<string[] | void> };

const MODEL_FAULTS = ["drop", "hang", "cut=2", "status=500", "not-json", "token", "rate-limit=1"];

/** How long a trouble lasts that the drill can end. */
const lasting = ({ chance }: Scene) => pause(chance.between(1000, 4000));

/** Something that must go when its parents are gone. */
const leaveWorkRunning = ({ agent }: Scene) => agent.startLongCommand().catch(() => {});

export const TROUBLES: readonly Trouble[] = [
  {
    name: "the engine is killed",
    async run(scene) {
      await leaveWorkRunning(scene);
      const engine = await scene.server.engine();
      if (engine) process.kill(engine, "SIGKILL");
    },
  },
  {
    name: "the server is killed",
    async run(scene) {
      await leaveWorkRunning(scene);
      await scene.server.kill();
      await scene.server.start();
    },
  },
  {
    name: "the server is asked to end",
    async run(scene) {
      await leaveWorkRunning(scene);
      await scene.server.stop();
      await scene.server.start();
    },
  },
  {
    name: "the server's own command runs, and is killed",
    async run(scene) {
      const { server } = scene;
      await server.kill();
      await server.start("command");
      await lasting(scene);
      await server.kill();
      await server.start();
    },
  },
  {
    name: "the disk is full",
    async run(scene) {
      await scene.disk?.fill();
      await lasting(scene);
      await scene.disk?.free();
    },
  },
  {
    name: "the server is killed while the disk is full",
    async run(scene) {
      await scene.disk?.fill();
      await pause(500);
      await scene.server.kill();
      await scene.disk?.free();
      await scene.server.start();
    },
  },
  ...MODEL_FAULTS.map((fault) => ({
    name: `the model API fails (${fault})`,
    async run(scene: Scene) {
      scene.cloud.changeFaults(`${fault},only=/v1/`);
      await lasting(scene);
      scene.cloud.changeFaults("");
    },
  })),
  {
    name: "two clients change the same settings",
    run: ({ clients }) => clients.collide(),
  },
  {
    name: "the engine is reloaded again and again",
    async run({ ask, workspace }) {
      const reload = () => ask(`POST /workspace/${workspace}/engine/reload`).catch(() => {});
      for (let round = 0; round < 5; round += 1) await Promise.all([reload(), reload(), reload()]);
    },
  },
  ...ATTACKS.map(({ name, run }) => ({
    name,
    run({ server, workspace, chance }: Scene) {
      const port = Number(new URL(server.url()).port);
      return run({ port, workspace, token: server.keys.token, chance });
    },
  })),
];
