// The engine sees changed settings only after a reload, which would cut off a chat at work.
import type { Server } from "../clients/server.ts";
import type { Chats } from "./chats.ts";
import type { Projects } from "./projects.ts";

type Needs = { server: Server; projects: Projects; chats: Chats };

export function createEngineReloads({ server, projects, chats }: Needs) {
  let due: Promise<void> | undefined;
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
    const project = projects.usual();
    if (!project || project.missing) return;
    const asked = server.askIn(project.id, "POST /engine/reload");
    running = asked.catch(() => {}); // whoever asked for the reload hears of its failure
    await asked;
  }

  return {
    /**
     * Reloads the project's engine once no chat runs; the server sees to the other projects.
     * Requests that wait together share one reload.
     */
    request() {
      due ??= reload();
      return due;
    },
    /** Resolves when no reload is under way, so that a message isn't sent into one. */
    settled: () => running,
  };
}
