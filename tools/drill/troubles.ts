// The failures that the drill injects into the server alone.
import { setTimeout as pause } from "node:timers/promises";
import type { Chance } from "./chance.ts";
import { CROWDS } from "./crowds.ts";
import { killAroundDueTime } from "./due-time.ts";
import { canLimit, limit } from "./limits.ts";
import { ODD_REQUESTS } from "./odd-requests.ts";
import { changeTogether } from "./same-file.ts";
import type { Scene } from "./scene.ts";
import type { Trouble as AnyTrouble } from "./subject.ts";

type Trouble = AnyTrouble<Scene>;

const MODEL_FAULTS = ["drop", "hang", "cut=2", "status=500", "not-json", "token", "rate-limit=1"];
const ENGINE_FAULTS = ["crash-after=1500", "ignore-stop"];

/** How long a trouble lasts that the drill can end. */
export const lasting = (chance: Chance) => pause(chance.between(1000, 4000));

/** Something that has to go together with its parents. */
export async function leaveWorkRunning({ agent, processes }: Pick<Scene, "agent" | "processes">) {
  // A command that can't be started must not keep the failure itself from happening, so the error
  // is dropped.
  await agent.startLongCommand().catch(() => {});
  await processes.look();
}

const OF_THE_SERVER: readonly Trouble[] = [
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
    name: "the server is killed while it starts",
    async run({ server }, chance) {
      await server.kill();
      // Not awaited, so that the kill below can land anywhere in the first 1.5 seconds of the
      // start. The catch is attached at once: a start that the kill breaks off may reject during
      // the pause, and Node ends a process on an unhandled rejection.
      const starting = server.start().catch(() => {});
      await pause(chance.between(0, 1500));
      await server.kill();
      // Waits until the broken start has settled, so that the two starts never overlap.
      await starting;
      await server.start();
    },
  },
  { name: "the server is killed around a task's due time", run: killAroundDueTime },
  {
    name: "the server's own command takes over, and is killed",
    async run({ server }, chance) {
      await server.kill();
      await server.start("command");
      await lasting(chance);
      await server.kill();
      await server.start();
    },
  },
];

const OF_THE_ENGINE: readonly Trouble[] = [
  {
    name: "the engine is killed",
    async run(scene) {
      await leaveWorkRunning(scene);
      const engine = await scene.server.engine();
      // Nothing here starts another engine; whether the agent works again shows in the subject's
      // recover.
      if (engine) process.kill(engine, "SIGKILL");
    },
  },
  {
    name: "the engine stands still",
    async run({ server, ask }, chance) {
      const engine = await server.engine();
      if (!engine) return;
      // A stopped process keeps its connections open but answers nothing, while a killed one loses
      // them.
      process.kill(engine, "SIGSTOP");
      try {
        await lasting(chance);
        await ask("GET /status");
      } finally {
        // A stopped process stays so until it is continued. Outside the finally, a rejected
        // request would leave the engine frozen for the troubles that follow.
        process.kill(engine, "SIGCONT");
      }
    },
  },
  ...ENGINE_FAULTS.map((fault) => ({
    name: `the engine misbehaves (${fault})`,
    async run({ server }: Scene, chance: Chance) {
      await server.stop();
      // Changes the drill's own environment while the server is down. A running process keeps the
      // environment it was started with, so ending the fault takes another stop and start.
      process.env["STAND_IN_FAULTS"] = fault;
      // A start that the fault spoils must not skip the delete below, or the variable would stay
      // set for later troubles.
      await server.start().catch(() => {});
      await lasting(chance);
      // Assigning undefined would store the text "undefined" instead.
      delete process.env["STAND_IN_FAULTS"];
      await server.stop();
      await server.start();
    },
  })),
  {
    name: "the engine is reloaded again and again",
    isHarmless: true,
    async run({ ask, workspace }) {
      const reload = () => ask(`POST /workspace/${workspace}/engine/reload`);
      // Each value differs from the one before, so every round changes the setting, with three
      // reloads at once: 15 in all.
      for (const locale of ["sv", "de", "sv", "de", null]) {
        await ask("PUT /app/locale", { locale });
        await Promise.all([reload(), reload(), reload()]);
      }
    },
  },
];

const OF_THE_COMPUTER: readonly Trouble[] = [
  {
    name: "the disk is full",
    isPossible: ({ disk }) => disk !== undefined,
    async run({ disk }, chance) {
      await disk?.fill();
      await lasting(chance);
      await disk?.free();
    },
  },
  {
    name: "the disk is full, and the server is killed",
    isPossible: ({ disk }) => disk !== undefined,
    async run({ disk, server }) {
      await disk?.fill();
      await pause(500);
      await server.kill();
      // It may fail, and must spoil nothing.
      await server.start().catch(() => {});
      // Ends what was started on the full disk, so that the last start is the first with space
      // again.
      await server.kill();
      await disk?.free();
      await server.start();
    },
  },
  {
    name: "no file can be opened",
    isPossible: canLimit,
    async run({ server }, chance) {
      // The limit is put on the process that already runs, so lifting it ends the failure without
      // a restart.
      const lift = await limit([server.pid()!], "nofile", 10);
      await lasting(chance);
      await lift();
    },
  },
];

const OF_THE_MODEL_API = MODEL_FAULTS.map((fault) => ({
  name: `the model API fails (${fault})`,
  async run({ cloud }: Scene, chance: Chance) {
    cloud.changeFaults(`${fault},only=/v1/`);
    await lasting(chance);
    cloud.changeFaults("");
  },
}));

const OF_CLIENTS: readonly Trouble[] = [
  {
    name: "two clients change the same settings",
    isHarmless: true,
    run: ({ clients }) => clients.collide(),
  },
  { name: "two windows and the agent change one file", isHarmless: true, run: changeTogether },
  ...[...ODD_REQUESTS, ...CROWDS].map(({ name, run }) => ({
    name,
    isHarmless: true,
    run({ server, workspace }: Scene, chance: Chance) {
      // Read when the trouble runs, since this list is built as the module loads, before there is
      // a scene.
      const port = Number(new URL(server.url()).port);
      return run({ port, workspace, chance, ...server.keys });
    },
  })),
];

export const TROUBLES: readonly Trouble[] = [
  ...OF_THE_SERVER,
  ...OF_THE_ENGINE,
  ...OF_THE_COMPUTER,
  ...OF_THE_MODEL_API,
  ...OF_CLIENTS,
];
