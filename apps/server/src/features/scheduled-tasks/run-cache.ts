// Keeps what the windows ask for every few seconds: the text of a task's runs, and which chats runs
// made. After a year a task has thousands of runs, and one that has ended hardly ever changes.
import type { SQLInputValue } from "node:sqlite";
import { setImmediate } from "node:timers/promises";
import type { ScheduledRun } from "@ombrelay/types/scheduled-tasks";
import { runOf } from "./rows.ts";

type Read = (sql: string, ...values: SQLInputValue[]) => Record<string, unknown>[];

const NO_RUNS = { upTo: 0, text: Buffer.alloc(0) };
const MOST_AT_ONCE = 500;

export type RunCache = ReturnType<typeof createRunCache>;

export function createRunCache(read: Read) {
  /** By task: the JSON of its ended runs, each after a comma, up to the row that `upTo` names. */
  const ended = new Map<string, typeof NO_RUNS>();
  /** By workspace. All of them are read at once, and then kept up to date change by change. */
  let chats: Map<string, Set<string>> | undefined;

  function readChats() {
    const sql = `SELECT workspace_id AS workspace, json_group_array(session_id) AS chats
      FROM scheduled_task_runs
      WHERE workspace_id IS NOT NULL AND session_id IS NOT NULL
        AND chat_deleted IS NOT 1 AND chat_continued IS NOT 1
      GROUP BY workspace_id`;
    return new Map(
      read(sql).map((row) => [String(row["workspace"]), new Set(JSON.parse(String(row["chats"])))]),
    ) as Map<string, Set<string>>;
  }

  return {
    /** The task's newest run, and the items of a JSON list of all its runs in pieces. */
    async runsOf(taskId: string): Promise<{ newest?: ScheduledRun; json: Buffer[] }> {
      for (;;) {
        const { upTo, text } = ended.get(taskId) ?? NO_RUNS;
        const sql = `SELECT rowid AS position, * FROM scheduled_task_runs
          WHERE task_id = ? AND rowid > ? ORDER BY rowid LIMIT ${MOST_AT_ONCE}`;
        const [newest, ...more] = read(sql, taskId, upTo)
          .flatMap((row) => {
            const run = runOf(row);
            return run ? { run, position: Number(row["position"]) } : [];
          })
          .reverse();
        if (!newest) return { json: [] };
        if (!more[0])
          return { newest: newest.run, json: [Buffer.from(JSON.stringify(newest.run)), text] };
        const added = more.map(({ run }) => `,${JSON.stringify(run)}`).join("");
        const joined = Buffer.concat([Buffer.from(added), text]);
        ended.set(taskId, { upTo: more[0].position, text: joined });
        await setImmediate(); // this thread also draws the windows
      }
    },

    /** The workspace's chats that runs made and that the member neither deleted nor continued. */
    runChatsIn(workspaceId: string): ReadonlySet<string> {
      chats ??= readChats();
      return chats.get(workspaceId) ?? new Set();
    },

    /** Call it after each change of a stored run. */
    runChanged(taskId: string, position: number): void {
      if (position <= (ended.get(taskId)?.upTo ?? 0)) ended.delete(taskId);
    },

    chatMade({ workspaceId, sessionId }: ScheduledRun): void {
      if (!chats || !workspaceId || !sessionId) return;
      chats.set(workspaceId, (chats.get(workspaceId) ?? new Set()).add(sessionId));
    },

    /** Call it when the member has deleted or continued the chat. */
    chatLeft: (chat: string) => chats?.forEach((known) => void known.delete(chat)),

    taskDeleted(taskId: string): void {
      ended.delete(taskId);
      chats = undefined;
    },
  };
}
