/*
 * Stores each session as JSON, with a few of its fields copied into columns for the queries to
 * filter and sort by. Creating and updating both end in write, which fills the columns and the
 * JSON in one statement. A missing session is undefined from find, but a 404 Failure from get, and
 * so from update too.
 */
import { Failure } from "../http/failure.ts";
import type { Database } from "./database.ts";
import { newId } from "./ids.ts";
import { projectIdOf } from "./projects.ts";
import type { Session, Todo } from "./types.ts";

export type SessionStore = ReturnType<typeof createSessionStore>;
type Listing = { roots?: boolean; search?: string; start?: number; limit?: number };
type Row = { data: string };

export function createSessionStore(database: Database) {
  const read = (row: Row) => JSON.parse(row.data) as Session;

  function write(session: Session) {
    const projectId = projectIdOf(session.directory);
    database.run("INSERT OR IGNORE INTO project (id) VALUES (?)", projectId);
    // An upsert rather than a replace, since the row also has a model column, which saving a user
    // message fills and which must outlast this write. The parent_id column stays as first stored.
    database.run(
      `INSERT INTO session (id, parent_id, project_id, directory, title, updated, data)
       VALUES (?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT (id) DO UPDATE SET project_id = excluded.project_id, directory = excluded.directory,
         title = excluded.title, updated = excluded.updated, data = excluded.data`,
      session.id,
      session.parentID ?? null,
      projectId,
      session.directory,
      session.title,
      session.time.updated,
      JSON.stringify(session),
    );
    return session;
  }

  function find(id: string) {
    const row = database.rows<Row>("SELECT data FROM session WHERE id = ?", id)[0];
    return row && read(row);
  }

  function get(id: string) {
    const session = find(id);
    if (!session) throw new Failure(404, "NotFoundError", `There is no session ${id}.`);
    return session;
  }

  return {
    find,
    get,
    create(fields: Pick<Session, "directory" | "title" | "parentID" | "permission">) {
      const now = Date.now();
      return write({ id: newId("ses"), ...fields, time: { created: now, updated: now } });
    },
    /** Changes what is stored now, so that a slow caller never writes back what it read earlier. */
    update(id: string, change: (session: Session) => Partial<Session>) {
      const session = get(id);
      // The merge is shallow: a returned field replaces the stored one whole, and one returned as
      // undefined drops out of the JSON. Returning { revert: undefined } thus removes the stored
      // revert.
      const changed = { ...session, ...change(session) };
      return write({ ...changed, time: { ...changed.time, updated: Date.now() } });
    },
    remove: (id: string) => database.run("DELETE FROM session WHERE id = ?", id),
    list(directory: string, { roots, search, start, limit }: Listing) {
      // Without roots the test 0 = 0 lets child sessions through too. The id settles ties between
      // equal times, which keeps pages in a fixed order: start 20 with limit 10 gives the 21st to
      // the 30th. SQLite takes OFFSET only after a LIMIT, hence -1 for no limit.
      return database
        .rows<Row>(
          `SELECT data FROM session
           WHERE directory = ? AND (? = 0 OR parent_id IS NULL) AND instr(lower(title), lower(?)) > 0
           ORDER BY updated DESC, id DESC LIMIT ? OFFSET ?`,
          directory,
          roots ? 1 : 0,
          search ?? "",
          limit ?? -1,
          start ?? 0,
        )
        .map(read);
    },
    // Ids from newId sort by the moment they were made, so the oldest child comes first.
    children: (id: string) =>
      database.rows<Row>("SELECT data FROM session WHERE parent_id = ? ORDER BY id", id).map(read),
    todos(id: string): Todo[] {
      const row = database.rows<Row>("SELECT data FROM todo WHERE session_id = ?", id)[0];
      return row ? JSON.parse(row.data) : [];
    },
    setTodos(id: string, todos: Todo[]) {
      const text = JSON.stringify(todos);
      database.run("INSERT OR REPLACE INTO todo (session_id, data) VALUES (?, ?)", id, text);
    },
  };
}
