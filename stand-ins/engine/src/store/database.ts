/** The engine's database, opened when it is first needed. */
import { mkdirSync } from "node:fs";
import { dirname } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { MIGRATION_IDS } from "./migrations.ts";

// A table whose order matters has a `position`: VACUUM may renumber rows that have no such key.
const SCHEMA = `
  CREATE TABLE IF NOT EXISTS migration (id TEXT PRIMARY KEY);
  CREATE TABLE IF NOT EXISTS project (id TEXT PRIMARY KEY);
  CREATE TABLE IF NOT EXISTS session (
    id TEXT PRIMARY KEY,
    parent_id TEXT REFERENCES session ON DELETE CASCADE,
    project_id TEXT NOT NULL REFERENCES project ON DELETE CASCADE,
    model TEXT,
    share_url TEXT,
    directory TEXT NOT NULL,
    title TEXT NOT NULL,
    updated INTEGER NOT NULL,
    data TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS session_folder ON session (directory, updated);
  CREATE INDEX IF NOT EXISTS session_parent ON session (parent_id);
  CREATE TABLE IF NOT EXISTS message (
    position INTEGER PRIMARY KEY,
    id TEXT NOT NULL UNIQUE,
    session_id TEXT NOT NULL REFERENCES session ON DELETE CASCADE,
    time_created INTEGER NOT NULL,
    data TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS message_session ON message (session_id);
  CREATE TABLE IF NOT EXISTS part (
    position INTEGER PRIMARY KEY,
    id TEXT NOT NULL UNIQUE,
    message_id TEXT NOT NULL REFERENCES message (id) ON DELETE CASCADE,
    data TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS part_message ON part (message_id);
  CREATE TABLE IF NOT EXISTS todo (
    session_id TEXT PRIMARY KEY REFERENCES session ON DELETE CASCADE,
    data TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS change (
    position INTEGER PRIMARY KEY,
    message_id TEXT NOT NULL REFERENCES message (id) ON DELETE CASCADE,
    before TEXT NOT NULL,
    after TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS change_message ON change (message_id);
  -- Chats with a turn under way: what is found here at an opening was cut off by the engine's end.
  CREATE TABLE IF NOT EXISTS running (session_id TEXT PRIMARY KEY REFERENCES session ON DELETE CASCADE);
  -- Never written here: in a shared database they hold other programs' logins and events.
  CREATE TABLE IF NOT EXISTS credential (id TEXT PRIMARY KEY, data TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS event (id TEXT PRIMARY KEY, data TEXT NOT NULL);
  INSERT OR IGNORE INTO migration SELECT value FROM json_each('${JSON.stringify(MIGRATION_IDS)}');
`;

export type Database = ReturnType<typeof createDatabase>;

/**
 * Touches no file yet: the first statement opens the database. The functions below share the
 * connection, the closed flag and the prepared statements.
 */
export function createDatabase(file: string) {
  let opened: DatabaseSync | undefined;
  let isClosed = false;
  // Keyed by the SQL text and emptied only on closing, so values belong in parameters; written
  // into the text, each new value would add another entry.
  const statements = new Map<string, ReturnType<DatabaseSync["prepare"]>>();

  function open() {
    // Without this check, a late write after `close` would quietly open the file again.
    if (isClosed) throw new Error("The engine has stopped, so nothing more is kept.");
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
    // Waits up to five seconds for another connection's lock before failing as busy.
    const database = new DatabaseSync(file, { timeout: 5_000 });
    // Stays outside the transaction below, because SQLite can't switch to WAL within one.
    database.exec("PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL;");
    // `IMMEDIATE` takes the write lock at once, so two processes opening a new file create the
    // tables one after the other. The second then finds them there, and its `IF NOT EXISTS` and
    // `OR IGNORE` change nothing.
    database.exec(`BEGIN IMMEDIATE; ${SCHEMA} COMMIT;`);
    return database;
  }

  /** The statement of this text, prepared once. */
  function statement(sql: string) {
    // If opening throws, `opened` stays unset and the next statement tries again.
    opened ??= open();
    const known = statements.get(sql);
    if (known) return known;
    const prepared = opened.prepare(sql);
    statements.set(sql, prepared);
    return prepared;
  }

  return {
    run: (sql: string, ...values: (string | number | null)[]) => statement(sql).run(...values),
    rows: <Row>(sql: string, ...values: (string | number | null)[]) =>
      statement(sql).all(...values) as Row[],
    /** Runs the work in a transaction. */
    together<Result>(work: () => Result) {
      // The work must be synchronous: an async function would return its promise at once, and the
      // commit would come before its later statements. Calls can't be nested either, since SQLite
      // refuses a `BEGIN` inside a transaction.
      statement("BEGIN").run();
      try {
        const result = work();
        // Inside the `try`, so a commit that fails is rolled back too.
        statement("COMMIT").run();
        return result;
      } catch (error) {
        // On a full disk SQLite has rolled back already, and a second attempt would hide the error.
        if (opened?.isTransaction) statement("ROLLBACK").run();
        throw error;
      }
    },
    close() {
      isClosed = true;
      // These statements belong to the connection being closed and can't be used after it.
      statements.clear();
      // A database that was never used closes without creating a file, and a second `close` does
      // nothing.
      opened?.close();
      opened = undefined;
    },
  };
}
