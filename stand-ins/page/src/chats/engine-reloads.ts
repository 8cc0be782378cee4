// The engine sees changed settings only after a reload, which would cut off a chat at work.
import type { Server } from "../clients/server.ts";
import type { Chats } from "./chats.ts";
import type { Projects } from "./projects.ts";

type Needs = { server: Server; projects: Projects; chats: Chats };

export function createEngineReloads({ server, projects, chats }: Needs) {
  let due: Promise<void> | undefined;
  let isForEveryProject = false;
  let running: Promise<unknown> = Promise.resolve();

  const untilIdle = () =>
    new Promise<void>((resolve) => {
      const check = () => {
        if (chats.isAnyRunning()) return;
        stop();
        resolve();
      };
      const stop = chats.statuses.subscribe(check);
      check();
    });

  async function reload() {
    await running;
    await untilIdle();
    due = undefined; // a change from now on needs a reload of its own
    const chosen = isForEveryProject ? projects.list.get() : [projects.usual()];
    isForEveryProject = false;
    const asked = Promise.all(
      chosen.map((one) => one && !one.missing && server.askIn(one.id, "POST /engine/reload")),
    );
    running = asked.catch(() => {}); // whoever asked for the reload hears of its failure
    await asked;
  }

  return {
    /** Reloads the engine once no chat runs. Requests that wait together share one reload. */
    request({ everyProject = false } = {}) {
      isForEveryProject ||= everyProject;
      due ??= reload();
      return due;
    },
    /** Resolves when no reload is under way, so that a message isn't sent into one. */
    settled: () => running,
  };
}
