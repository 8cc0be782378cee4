// Keeps what the windows ask for every few seconds: the text of a task's runs, and which chats runs
// made. After a year a task has thousands of runs, and one that has ended hardly ever changes.
import type { SQLInputValue } from "node:sqlite";
import { setImmediate } from "node:timers/promises";
import type { ScheduledRun } from "@ombrelay/types/scheduled-tasks";
import { DAY_MS } from "@ombrelay/types/wall-clock";
import { runOf } from "./rows.ts";

export type Read = (sql: string, ...values: SQLInputValue[]) => Record<string, unknown>[];

export const NEWEST_FIRST = "ORDER BY started_at DESC, rowid DESC";

export const readRuns = (read: Read, where: string, ...values: SQLInputValue[]) =>
  read(`SELECT * FROM scheduled_task_runs WHERE ${where}`, ...values).flatMap(
    (row) => runOf(row) ?? [],
  );

/** SQL for a run whose chat the member neither deleted nor continued. */
export const HAS_OWN_CHAT = "(chat_deleted IS NOT 1 AND chat_continued IS NOT 1)";

type ChangedRun = Pick<ScheduledRun, "taskId" | "startedAt" | "workspaceId" | "sessionId"> & {
  hasOwnChat?: boolean;
};

/** A change has the text of all the runs made anew that started in the same span of time. */
const SPAN_MS = 14 * DAY_MS;

export type RunCache = ReturnType<typeof createRunCache>;

export function createRunCache(read: Read) {
  /** By task and by span: each run's JSON after a comma; undefined when it has to be made. */
  const texts = new Map<string, Map<number, Buffer | undefined>>();
  /** By workspace. All of them are read at once, and then kept up to date change by change. */
  let chats: Map<string, Set<string>> | undefined;

  function readChats() {
    const sql = `SELECT workspace_id AS workspace, json_group_array(session_id) AS chats
      FROM scheduled_task_runs
      WHERE workspace_id IS NOT NULL AND session_id IS NOT NULL AND ${HAS_OWN_CHAT}
      GROUP BY workspace_id`;
    return new Map(
      read(sql).map((row) => [String(row["workspace"]), new Set(JSON.parse(String(row["chats"])))]),
    ) as Map<string, Set<string>>;
  }

  function spansOf(taskId: string) {
    const known = texts.get(taskId);
    if (known) return known;
    const sql = `SELECT DISTINCT CAST(started_at / ${SPAN_MS} AS INTEGER) AS span
      FROM scheduled_task_runs WHERE task_id = ?`;
    const spans = new Map(read(sql, taskId).map(({ span }) => [Number(span), undefined]));
    texts.set(taskId, spans);
    return spans;
  }

  function textIn(taskId: string, span: number): Buffer {
    const known = spansOf(taskId).get(span);
    if (known) return known;
    const where = `task_id = ? AND started_at >= ? AND started_at < ? ${NEWEST_FIRST}`;
    const runs = readRuns(read, where, taskId, span * SPAN_MS, (span + 1) * SPAN_MS);
    const text = Buffer.from(runs.map((run) => `,${JSON.stringify(run)}`).join(""));
    spansOf(taskId).set(span, text);
    return text;
  }

  return {
    /** The items of a JSON list of the task's runs, the newest first, in pieces. */
    runsAsJson(taskId: string): Buffer[] {
      const spans = [...spansOf(taskId).keys()].sort((a, b) => b - a);
      const pieces = spans.map((span) => textIn(taskId, span)).filter(({ length }) => length > 0);
      return pieces.map((piece, index) => (index === 0 ? piece.subarray(1) : piece));
    },

    /** Makes what is missing of that in short steps, since this thread also draws the windows. */
    async prepareRuns(taskId: string): Promise<void> {
      for (const [span, text] of spansOf(taskId)) {
        if (text) continue;
        textIn(taskId, span);
        await setImmediate();
      }
    },

    /** The workspace's chats that runs made and that the member neither deleted nor continued. */
    runChatsIn(workspaceId: string): ReadonlySet<string> {
      chats ??= readChats();
      return chats.get(workspaceId) ?? new Set();
    },

    runChanged({ taskId, startedAt, workspaceId, sessionId, hasOwnChat = true }: ChangedRun): void {
      texts.get(taskId)?.set(Math.floor(startedAt / SPAN_MS), undefined);
      if (!chats || !workspaceId || !sessionId) return;
      const known = chats.get(workspaceId) ?? new Set();
      chats.set(workspaceId, known);
      if (hasOwnChat) known.add(sessionId);
      else known.delete(sessionId);
    },

    taskDeleted(taskId: string): void {
      texts.delete(taskId);
      chats = undefined;
    },
  };
}
