// Tables that hold one JSON document for each key, and the one way in which a row is changed.
import type { ServerConfig } from "../config/server-config.ts";
import {
  inOneStep,
  openOnce,
  openRuntimeSqliteDatabase,
  runtimeDbPath,
} from "./runtime-database.ts";

export type JsonRow<Value> = {
  key: string;
  /** What a document says: `undefined` stands for no row, `null` also for text that isn't JSON. */
  fromDocument(document: unknown): Value;
  /** The document that is stored for a value: the value itself unless said. */
  toDocument?(value: Value): unknown;
};

type WriteOptions = {
  /** Leaves the row alone when its text would stay the same, or when it means the same already. */
  unlessSame?: "text" | "meaning";
  /** Tells the table's listeners of a change. */
  notify?: boolean;
};

/** Must not throw, and does slow work in the background. */
type WriteListener = (config: ServerConfig) => void;

export function createJsonRows(table: string) {
  const stores = new Map<string, ReturnType<typeof openTable>>();
  const listeners = new Set<WriteListener>();
  const open = (config: ServerConfig) =>
    openOnce(stores, runtimeDbPath(config), (path) => openTable(path, table));

  return {
    /** The row's text as it is stored. */
    async readText(config: ServerConfig, key: string): Promise<string | undefined> {
      return (await open(config)).textOf(key);
    },

    async read<Value>(config: ServerConfig, row: JsonRow<Value>): Promise<Value> {
      return row.fromDocument(parsed((await open(config)).textOf(row.key)));
    },

    /**
     * Reads the row and writes what `next` makes of it, in one step. `next` works from the value it
     * is given, never from one read earlier, and answers at once.
     */
    async update<Value>(
      config: ServerConfig,
      row: JsonRow<Value>,
      next: (before: Value) => Value,
      { unlessSame, notify }: WriteOptions = {},
    ): Promise<{ before: Value; value: Value; changed: boolean }> {
      const { sqlite, textOf, write } = await open(config);
      const documentText = (value: Value) =>
        JSON.stringify(row.toDocument ? row.toDocument(value) : value);

      const result = inOneStep(sqlite, () => {
        const stored = textOf(row.key);
        const before = row.fromDocument(parsed(stored));
        const same = unlessSame === "meaning" ? documentText(before) : stored;
        const value = next(before);
        const text = documentText(value);
        const changed = !unlessSame || text !== same;
        if (changed) write(row.key, text);
        return { before, value, changed };
      });
      // After the commit, so that no other server waits for the listeners.
      if (notify && result.changed) for (const listener of listeners) listener(config);
      return result;
    },

    /** Calls the listener after each notifying change; answers the way to stop it. */
    onWrite(listener: WriteListener): () => void {
      listeners.add(listener);
      return () => {
        listeners.delete(listener);
      };
    },
  };
}

async function openTable(path: string, table: string) {
  const { sqlite } = await openRuntimeSqliteDatabase(
    path,
    `CREATE TABLE IF NOT EXISTS ${table} (
      workspace_id TEXT PRIMARY KEY NOT NULL,
      config_json TEXT NOT NULL,
      updated_at INTEGER NOT NULL
    )`,
  );
  const select = sqlite.prepare(`SELECT config_json FROM ${table} WHERE workspace_id = ?`);
  const upsert = sqlite.prepare(
    `INSERT INTO ${table} (workspace_id, config_json, updated_at) VALUES (?, ?, ?)
     ON CONFLICT (workspace_id)
     DO UPDATE SET config_json = excluded.config_json, updated_at = excluded.updated_at`,
  );
  return {
    sqlite,
    textOf(key: string): string | undefined {
      const text = select.get(key)?.config_json;
      return typeof text === "string" ? text : undefined;
    },
    write(key: string, text: string) {
      upsert.run(key, text, Date.now());
    },
  };
}

function parsed(text: string | undefined): unknown {
  if (text === undefined) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return null; // the next write replaces it
  }
}
