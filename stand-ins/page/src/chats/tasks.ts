// The member's scheduled tasks. The server's list of chats can end in chats that their runs made.
import type { ListedTask } from "@ombrelay/types/scheduled-tasks";
import type { Chat } from "../clients/engine-types.ts";
import type { Server } from "../clients/server.ts";

type Listed = { items: ListedTask[]; attention: boolean };
export type Tasks = ReturnType<typeof createTasks>;

export function createTasks(server: Server) {
  let latest: Promise<Listed> | undefined;
  /** By chat: when its run ended, or null while it is going. */
  let runChats: Map<string | null, number | null> | undefined;

  async function readAnew() {
    const listed = await server.ask<Listed>("GET /scheduled-tasks");
    const runs = listed.items.flatMap((task) => task.runs);
    runChats = new Map(runs.map(({ sessionId, endedAt }) => [sessionId, endedAt]));
    return listed;
  }

  function read() {
    latest = readAnew();
    return latest;
  }

  return {
    read,
    /** Takes off the chats of runs at the end, with which the server fills up a page. */
    async withoutRunsAtEnd(chats: Chat[]): Promise<Chat[]> {
      // A list of chats is worth more with the runs in it than not at all.
      if (!runChats) await (latest ?? read()).catch(() => {});
      const isRun = ({ id, time }: Chat) => {
        const endedAt = runChats?.get(id);
        // A chat that changed after its run is one that the member has continued.
        return endedAt === null || (endedAt !== undefined && (time?.updated ?? 0) <= endedAt);
      };
      return chats.slice(0, chats.findLastIndex((chat) => !isRun(chat)) + 1);
    },
  };
}
