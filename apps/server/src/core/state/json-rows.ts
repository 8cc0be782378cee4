// Tables that hold one JSON document for each key, and the one way in which a row is changed.
import { createJsonTable, upsertJsonRow } from "@ombrelay/foundation/database/tables";
import type { ServerConfig } from "../config/server-config.ts";
import {
  inTransaction,
  openOnce,
  openRuntimeSqliteDatabase,
  runtimeDbPath,
} from "./runtime-database.ts";

export type JsonRow<Value> = {
  key: string;
  /**
   * Parses a stored document. It gets `undefined` for a missing row and `null` for invalid JSON.
   */
  fromDocument(document: unknown): Value;
  /** Converts a value into the document to store. By default the value itself is stored. */
  toDocument?(value: Value): unknown;
};

type WriteOptions = {
  /**
   * Skips the write when the text would be the same ("text") or the parsed value would ("meaning").
   */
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
     * Reads the row and writes the result of `next`, in one transaction. `next` must be synchronous
     * and work from the value it is given, never from one read earlier.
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

      const result = inTransaction(sqlite, () => {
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

    /** Calls the listener after each notifying change. Returns a function that removes it. */
    onWrite(listener: WriteListener): () => void {
      listeners.add(listener);
      return () => {
        listeners.delete(listener);
      };
    },
  };
}

async function openTable(path: string, table: string) {
  const { sqlite } = await openRuntimeSqliteDatabase(path);
  createJsonTable(sqlite, table);
  const select = sqlite.prepare(`SELECT config_json FROM ${table} WHERE workspace_id = ?`);
  const upsert = sqlite.prepare(upsertJsonRow(table));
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
