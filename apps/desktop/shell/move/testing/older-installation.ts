// A home folder in which an older version has run, and the move of each start in it.
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { IDENTITIES } from "@ombrelay/foundation/build/build-identity";
import { resolveRoots } from "@ombrelay/foundation/layout/folder-layout";
import { createMove, type MoveOptions } from "../move.ts";
import { createMoveRecords } from "../records.ts";

/**
 * Creates the folders above the file as well. A string is written as it is, anything else as JSON,
 * and without contents the file is empty.
 */
export function put(file: string, contents: string | object = "") {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, typeof contents === "string" ? contents : JSON.stringify(contents));
}

export const readJson = (file: string) => JSON.parse(readFileSync(file, "utf8"));

/** Every file below the folder, with its bytes. */
export function filesIn(folder: string): Record<string, string> {
  // Links and folders are no files here, so a link that was copied as a link, or an empty folder,
  // doesn't show in the result.
  const entries = readdirSync(folder, { recursive: true, withFileTypes: true });
  const files = entries.filter((one) => one.isFile()).map((one) => join(one.parentPath, one.name));
  // Latin-1 gives one character for each byte, so contents that aren't UTF-8 compare exactly too.
  // The slice also cuts the slash: "/h/a/b.md" below "/h/a" becomes "b.md", so `folder` must not
  // end in one.
  return Object.fromEntries(
    files.map((file) => [file.slice(folder.length + 1), readFileSync(file, "latin1")]),
  );
}

/**
 * Creates the database if it is missing and closes it even when `work` throws. `work` has to be
 * synchronous, since a promise would outlive the connection.
 */
export function inDatabase<Result>(file: string, work: (database: DatabaseSync) => Result) {
  mkdirSync(dirname(file), { recursive: true });
  const database = new DatabaseSync(file);
  try {
    return work(database);
  } finally {
    database.close();
  }
}

/** The first column of each row. */
export const select = (file: string, sql: string) =>
  inDatabase(file, (database) => database.prepare(sql).all()).map((row) => Object.values(row)[0]);

/**
 * Calling it twice with one home gives two editions side by side. Only the normal one gets a
 * version file from an earlier run. Platform and environment are fixed, so the paths are the same
 * on every machine.
 */
export function olderInstallation(home: string, edition: "normal" | "beta" = "normal") {
  const identity = IDENTITIES[edition].appId;
  const userData = join(home, ".config", identity);
  const roots = resolveRoots({ platform: "linux", env: {}, home, userData });
  const records = createMoveRecords(roots.owner);
  if (edition === "normal") put(roots.desktop.lastRunVersionFile, "0.1.0");

  const makeMove = (options: Partial<MoveOptions> = {}) =>
    createMove({
      roots,
      identity,
      isPackaged: true,
      env: {},
      appVersion: "1",
      log() {},
      ...options,
    });

  return {
    home,
    roots,
    old: roots.old,
    records,
    makeMove,
    /** One start of the app, until its background work has ended. */
    async start(options?: Partial<MoveOptions>) {
      const move = makeMove(options);
      await move.runAtBoot();
      await move.backgroundSettled();
      return move;
    },
    entryOf: (id: string) => records.readMove()?.steps[id],
    reasonsOf: (id: string) => records.readReport().steps[id]?.skipped?.map(({ reason }) => reason),
  };
}

/**
 * The tables refer to one another with cascades: deleting a session takes its messages along, as
 * `node:sqlite` enforces foreign keys unless told otherwise.
 */
export const CHAT_TABLES = `
  CREATE TABLE migration (id TEXT PRIMARY KEY);
  CREATE TABLE project (id TEXT PRIMARY KEY);
  CREATE TABLE session (id TEXT PRIMARY KEY, parent_id TEXT,
    project_id TEXT REFERENCES project ON DELETE CASCADE, model TEXT, share_url TEXT);
  CREATE TABLE message (id TEXT PRIMARY KEY,
    session_id TEXT REFERENCES session ON DELETE CASCADE, time_created INTEGER, data TEXT);
  CREATE INDEX message_session ON message (session_id);
  CREATE TABLE credential (data TEXT);`;

type Chat = { id: string; project?: string; parent?: string; model?: object; prompt?: object };

export const OWN_PROMPT = { agent: "ombrelay", model: { providerID: "brivane_ai" } };

/**
 * Project, session and message are inserted in this order because each refers to the one before.
 * Several chats may share a project, whose second insert is ignored.
 */
export function addChat(database: DatabaseSync, chat: Chat) {
  const { id, project = "garden", parent = null, model = null, prompt } = chat;
  database.prepare("INSERT OR IGNORE INTO project VALUES (?)").run(project);
  // Without a model the column holds the JSON text "null", not an SQL NULL.
  database
    .prepare("INSERT INTO session VALUES (?, ?, ?, ?, 'https://share.example')")
    .run(id, parent, project, JSON.stringify(model));
  if (!prompt) return;
  const data = JSON.stringify({ role: "user", ...prompt });
  // The message takes the chat's id as its own, so a chat has at most one.
  database.prepare("INSERT INTO message VALUES (?, ?, 1, ?)").run(id, id, data);
}

/**
 * `sql` runs after the tables exist and before the chats are added. The tables are created
 * unconditionally, so a file can be filled this way only once.
 */
export const putChats = (file: string, chats: Chat[], sql = "") =>
  inDatabase(file, (database) => {
    database.exec(CHAT_TABLES + sql);
    for (const chat of chats) addChat(database, chat);
  });
