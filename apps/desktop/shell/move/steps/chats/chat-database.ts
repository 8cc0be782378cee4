// The work on an engine database. It takes seconds on a large one, so only a worker thread calls it.
import { DatabaseSync } from "node:sqlite";
import { parseJsonObject } from "@ombrelay/foundation/files/json-object";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textOf } from "@ombrelay/foundation/values/texts";
import { columnsOf, hasTable } from "../rows.ts";
import { ENGINE_MIGRATION_IDS } from "./engine-migrations.ts";
import { PLENVO_AGENT } from "./own-agent.ts";

const PLENVO_PROVIDERS: unknown[] = ["brivane", "brivane_ai"];
const PLENVO_MODEL_PREFIX = "brivane-ai/";

/** The engine's event log, and the member's logins, accounts and grants for other programs. */
const CLEARED_TABLES = [
  "event_sequence",
  "event",
  "credential",
  "control_account",
  "account_state",
  "account",
  "permission",
];

export const databaseJobs = {
  /** Makes one file of a staged database and its log. Throws when that comes out damaged. */
  makeWhole(staged: string, whole: string): void {
    inStagedDatabase(staged, (database) => database.prepare("VACUUM INTO ?").run(whole));
    const problems = inStagedDatabase(whole, integrityProblems);
    if (problems.length > 0) throw new Error(`the integrity check said: ${firstFew(problems)}`);
  },

  /** The chats in the engine's own database, which is only read. */
  chatIdsIn: (file: string): string[] =>
    closing(new DatabaseSync(file, { readOnly: true }), (database) =>
      hasTable(database, "session") ? idsOf(database, "SELECT id FROM session") : [],
    ),

  countUnknownMigrations: (whole: string): number =>
    inStagedDatabase(whole, (database) => {
      const ids = hasTable(database, "migration")
        ? idsOf(database, "SELECT id FROM migration")
        : [];
      return ids.filter((id) => !ENGINE_MIGRATION_IDS.includes(id)).length;
    }),

  countOwnChats: (whole: string): number => inStagedDatabase(whole, plenvoSessionIds).size,

  /** Writes the app's own chats, or in the beta's copy all chats, to the new file `filtered`. */
  filterChats: (whole: string, filtered: string, copy: boolean) =>
    inStagedDatabase(whole, (database) => {
      const all = idsOf(database, "SELECT id FROM session");
      const kept = copy ? new Set(all) : plenvoSessionIds(database);
      const empty = idsOf(
        database,
        "SELECT id FROM session WHERE NOT EXISTS (SELECT 1 FROM message WHERE session_id = session.id)",
      ).filter((id) => !kept.has(id));
      filterToSessions(database, kept, copy);

      const orphans = database.prepare("PRAGMA foreign_key_check").all();
      const problems = [
        ...integrityProblems(database),
        ...orphans.map(({ table }) => `foreign key of ${table}`),
      ];
      if (problems.length > 0) {
        throw new Error(`the filtered copy failed its checks: ${firstFew(problems)}`);
      }
      // A new file, so that no deleted row, a login least of all, stays behind in a free page.
      database.prepare("VACUUM INTO ?").run(filtered);
      const left = database.prepare("SELECT id, project_id FROM session").all();
      return {
        sessions: Object.fromEntries(left.map((row) => [String(row.id), String(row.project_id)])),
        total: all.length,
        empty: empty.length,
      };
    }),
};

export type DatabaseJobs = typeof databaseJobs;

/** The chats that began with the app's agent and one of its models, and their subagents' chats. */
function plenvoSessionIds(database: DatabaseSync): Set<string> {
  const firstPrompt = database.prepare(
    `SELECT data FROM message
     WHERE session_id = ? AND CASE WHEN json_valid(data) THEN data ->> '$.role' END = 'user'
     ORDER BY time_created, id LIMIT 1`,
  );
  const chats = database.prepare("SELECT id, parent_id, model FROM session").all();
  const began = chats.filter(({ id = null, model }) =>
    isOwnChat(parseJsonObject(firstPrompt.get(id)?.data), parseJsonObject(model)),
  );
  const children = Map.groupBy(chats, (chat) => String(chat.parent_id));
  const own = new Set(began.map(({ id }) => String(id)));
  // The loop also visits what it adds.
  for (const id of own) for (const child of children.get(id) ?? []) own.add(String(child.id));
  return own;
}

function isOwnChat(prompt: Record<string, unknown> = {}, chatModel: Record<string, unknown> = {}) {
  const model = fieldsOf(prompt.model);
  const provider = model.providerID ?? chatModel.providerID;
  const modelId = textOf(model.modelID ?? chatModel.id ?? chatModel.modelID) ?? "";
  const isOwnModel = PLENVO_PROVIDERS.includes(provider) || modelId.startsWith(PLENVO_MODEL_PREFIX);
  return prompt.agent === PLENVO_AGENT && isOwnModel;
}

/** After an error the transaction stays open, and closing the database rolls it back. */
function filterToSessions(database: DatabaseSync, kept: Set<string>, copy: boolean) {
  database.exec("PRAGMA foreign_keys = ON; BEGIN");
  database
    .prepare("DELETE FROM session WHERE CAST(id AS TEXT) NOT IN (SELECT value FROM json_each(?))")
    .run(JSON.stringify([...kept]));
  // A chat's share belongs to the normal edition, which alone may reach or withdraw it.
  for (const table of [...CLEARED_TABLES, ...(copy ? ["session_share"] : [])]) {
    if (hasTable(database, table)) database.exec(`DELETE FROM ${table}`);
  }
  if (copy && columnsOf(database, "session").includes("share_url")) {
    database.exec("UPDATE session SET share_url = NULL");
  }
  database.exec(`
    DELETE FROM project WHERE id NOT IN (SELECT project_id FROM session WHERE project_id NOT NULL);
    COMMIT`);
}

function integrityProblems(database: DatabaseSync): string[] {
  const rows = database.prepare("PRAGMA integrity_check").all();
  const messages = rows.map((row) => String(row.integrity_check));
  return messages.length === 1 && messages[0] === "ok" ? [] : messages;
}

const firstFew = (problems: string[]) => problems.slice(0, 3).join("; ");

const idsOf = (database: DatabaseSync, sql: string) =>
  database
    .prepare(sql)
    .all()
    .map(({ id }) => String(id));

/** A staged file is thrown away after a crash, so nothing waits for the disk. */
const inStagedDatabase = <Result>(file: string, work: (database: DatabaseSync) => Result) =>
  closing(new DatabaseSync(file), (database) => {
    database.exec("PRAGMA synchronous = OFF");
    return work(database);
  });

function closing<Result>(database: DatabaseSync, work: (database: DatabaseSync) => Result): Result {
  try {
    return work(database);
  } finally {
    database.close();
  }
}
