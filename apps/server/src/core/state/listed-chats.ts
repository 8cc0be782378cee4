// The record of each project's list of chats, as the engine last gave it. With it a project's chats can
// be listed although the engine has no instance for its folder.
import { searchable } from "@ombrelay/foundation/values/texts";
import type { ChatListQuery, ServerConfig } from "../config/server-config.ts";
import {
  inTransaction,
  openOnce,
  openRuntimeSqliteDatabase,
  runtimeDbPath,
} from "./runtime-database.ts";

type ListedChats = Awaited<ReturnType<typeof openTables>>;

const stores = new Map<string, Promise<ListedChats>>();

export const openListedChats = (config: ServerConfig): Promise<ListedChats> =>
  openOnce(stores, runtimeDbPath(config), openTables);

const TABLES = `
  CREATE TABLE IF NOT EXISTS listed_chats (
    folder TEXT NOT NULL,
    position INTEGER NOT NULL,
    parent TEXT,
    title TEXT NOT NULL,
    chat TEXT NOT NULL,
    PRIMARY KEY (folder, position)
  ) WITHOUT ROWID;
  CREATE INDEX IF NOT EXISTS listed_chats_by_id ON listed_chats (chat ->> '$.id');
  -- The folders whose chats are all recorded as they are.
  CREATE TABLE IF NOT EXISTS chat_lists (folder TEXT PRIMARY KEY NOT NULL) WITHOUT ROWID;
  -- One row: the engine that keeps these chats.
  CREATE TABLE IF NOT EXISTS chat_lists_engine (name TEXT NOT NULL)`;

async function openTables(path: string) {
  const { sqlite } = await openRuntimeSqliteDatabase(path, TABLES);
  sqlite.function("searchable", { deterministic: true }, (text) => searchable(String(text)));
  const isWhole = sqlite.prepare("SELECT 1 FROM chat_lists WHERE folder = ?");
  const markWhole = sqlite.prepare("INSERT OR IGNORE INTO chat_lists VALUES (?)");
  const markChanged = sqlite.prepare("DELETE FROM chat_lists WHERE folder = ?");
  const clear = sqlite.prepare("DELETE FROM listed_chats WHERE folder = ?");
  const fill = sqlite.prepare(
    `INSERT INTO listed_chats
     SELECT ?, key, value ->> '$.parentID', coalesce(value ->> '$.title', ''), value FROM json_each(?)`,
  );
  // Scheduled runs leave tens of thousands of titles. Most are ASCII, for which SQLite's own
  // function gives the same as ours in a tenth of the time.
  const isAscii = "length(title) = octet_length(title)";
  const list = sqlite.prepare(
    `SELECT '[' || coalesce(group_concat(chat, ',' ORDER BY position), '') || ']' AS list FROM (
       SELECT position, chat FROM listed_chats
       WHERE folder = $folder AND ($roots = 0 OR parent IS NULL)
         AND ($search = '' OR instr(iif(${isAscii}, lower(title), searchable(title)), $search) > 0)
       ORDER BY position LIMIT $limit OFFSET $start)`,
  );
  const holding = sqlite.prepare("SELECT folder FROM listed_chats WHERE chat ->> '$.id' = ?");
  const isRecordedOf = sqlite.prepare("SELECT 1 FROM chat_lists_engine WHERE name = ?");

  return {
    /** The chats as a JSON list; undefined when the folder's record isn't whole. */
    list(
      folder: string,
      { roots, start = 0, search = "", limit = -1 }: ChatListQuery,
    ): string | undefined {
      if (!isWhole.get(folder)) return undefined;
      const wanted = { roots: roots ? 1 : 0, search: searchable(search) };
      return String(list.get({ folder, ...wanted, start, limit })?.list);
    },
    /** Replaces the folder's record by the engine's whole list, as JSON. */
    replace(folder: string, chats: string): void {
      inTransaction(sqlite, () => {
        clear.run(folder);
        fill.run(folder, chats);
        markWhole.run(folder);
      });
    },
    isWhole: (folder: string) => isWhole.get(folder) !== undefined,
    /** The folders in whose record the chat is. */
    foldersOf: (chat: string): string[] => holding.all(chat).map(({ folder }) => String(folder)),
    /** From now on the engine alone knows the folder's chats. */
    markChanged: (folder: string) => void markChanged.run(folder),
    forget(folder: string): void {
      markChanged.run(folder);
      clear.run(folder);
    },
    /** When another engine ran last, or its chats are gone, no folder's record counts as whole any more. */
    useFor(engine: string, { hasChats }: { hasChats: boolean }): void {
      if (hasChats && isRecordedOf.get(engine)) return;
      inTransaction(sqlite, () => {
        sqlite.exec("DELETE FROM chat_lists; DELETE FROM chat_lists_engine");
        sqlite.prepare("INSERT INTO chat_lists_engine VALUES (?)").run(engine);
      });
    },
  };
}
