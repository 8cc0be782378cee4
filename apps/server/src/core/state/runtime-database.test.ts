import assert from "node:assert/strict";
import { chmod, mkdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { test } from "node:test";
import {
  closeRuntimeDatabasesUnder,
  openOnce,
  openRuntimeSqliteDatabase,
  runtimeDbPath,
} from "./runtime-database.ts";
import { temporaryServer } from "./testing/temporary-server.ts";

const ownerOnly = async (path: string) => ((await stat(path)).mode & 0o777) === 0o600;

test("a new database is the member's alone and lets others read while one writes", async (t) => {
  const { config, folder } = await temporaryServer(t);
  const path = runtimeDbPath(config);
  assert.equal(path, join(folder, "runtime.sqlite"));

  const { sqlite } = await openRuntimeSqliteDatabase(path, "CREATE TABLE own (id)");
  assert.equal(sqlite.prepare("PRAGMA journal_mode").get()?.journal_mode, "wal");
  assert.equal(sqlite.prepare("PRAGMA user_version").get()?.user_version, 1);
  for (const file of [path, `${path}-wal`, `${path}-shm`]) assert.ok(await ownerOnly(file), file);
});

test("what was deleted can't be read from the file", async (t) => {
  const { config } = await temporaryServer(t);
  const path = runtimeDbPath(config);
  const database = await openRuntimeSqliteDatabase(path, "CREATE TABLE own (text)");
  database.sqlite.exec("INSERT INTO own VALUES ('a key'), ('a title')");
  database.sqlite.exec("DELETE FROM own WHERE text = 'a key'");
  database.close();
  const file = await readFile(path, "latin1");
  assert.deepEqual([file.includes("a key"), file.includes("a title")], [false, true]);
});

test("an older or newer version's database keeps its tables", async (t) => {
  const { config } = await temporaryServer(t);
  const path = runtimeDbPath(config);
  const other = new DatabaseSync(path);
  other.exec(
    "PRAGMA user_version = 7; CREATE TABLE kept (id); CREATE TABLE session_group_states (id)",
  );
  other.close();
  await chmod(path, 0o644);
  const warn = t.mock.method(console, "warn", () => {});

  const { sqlite } = await openRuntimeSqliteDatabase(path);
  const tables = sqlite.prepare("SELECT name FROM sqlite_schema").all();
  assert.deepEqual(
    tables.map(({ name }) => name),
    ["kept"],
  );
  assert.equal(sqlite.prepare("PRAGMA user_version").get()?.user_version, 7);
  assert.match(String(warn.mock.calls[0]?.arguments), /format 7, this one knows 1/);
  assert.ok(await ownerOnly(path));
});

test("a damaged database is named, and stays where it is", async (t) => {
  const { config } = await temporaryServer(t);
  const path = runtimeDbPath(config);
  await writeFile(path, "no database, but long enough to be one");
  await assert.rejects(openRuntimeSqliteDatabase(path), ({ message }) => message.includes(path));
  assert.match(await readFile(path, "utf8"), /^no database/);
});

test("an emptied database is named, and a new one is made in it", async (t) => {
  const { config } = await temporaryServer(t);
  const path = runtimeDbPath(config);
  const warn = t.mock.method(console, "warn", () => {});
  await writeFile(path, "");
  await openRuntimeSqliteDatabase(path, "CREATE TABLE own (id)");
  assert.ok(String(warn.mock.calls[0]?.arguments).includes(`${path} is empty`));
});

test("a database that is closed to this user is refused with its path", {
  skip: process.getuid?.() === 0 && "to root no file is closed",
}, async (t) => {
  const { config } = await temporaryServer(t);
  const path = runtimeDbPath(config);
  await writeFile(`${path}-wal`, "", { mode: 0 });
  await assert.rejects(openRuntimeSqliteDatabase(path), { code: "EACCES", path: `${path}-wal` });
});

test("a store opens its file once, and again after a failure or when it was closed", async (t) => {
  const { folder } = await temporaryServer(t);
  const path = join(folder, "state", "runtime.sqlite");
  const cache = new Map();
  const open = () => openOnce(cache, path, openRuntimeSqliteDatabase);

  await writeFile(dirname(path), "a file in the folder's place");
  await assert.rejects(open);
  await rm(dirname(path));
  const [first, second] = await Promise.all([open(), open()]);
  assert.equal(first, second);

  await mkdir(join(folder, "other"));
  closeRuntimeDatabasesUnder(join(folder, "other"));
  assert.ok(first.sqlite.isOpen);
  closeRuntimeDatabasesUnder(path);
  assert.ok(!first.sqlite.isOpen);
  first.close();
  assert.ok((await open()).sqlite.isOpen);
});

test("a new database opens while another server is still making it", async (t) => {
  const { config } = await temporaryServer(t);
  const other = new DatabaseSync(runtimeDbPath(config));
  t.after(() => other.close());
  other.exec("BEGIN IMMEDIATE");
  const opening = openRuntimeSqliteDatabase(runtimeDbPath(config));
  other.exec("CREATE TABLE theirs (id); COMMIT");
  const { sqlite } = await opening;
  assert.deepEqual(sqlite.prepare("SELECT * FROM theirs").all(), []);
});
