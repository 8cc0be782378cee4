/*
 * Checks that changes to JSON rows are atomic, within one process and between several. The first
 * tests use a second connection and a failing updater to look at a single change from outside and
 * inside. The later ones start real server processes on a shared folder, kill one in the middle of
 * its writes or let three compete, and then read the count that is left.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { DatabaseSync } from "node:sqlite";
import { test } from "node:test";
import { createJsonRows, type JsonRow } from "./json-rows.ts";
import { runtimeDbPath } from "./runtime-database.ts";
import { readOmbrelayWorkspaceConfig } from "./settings-documents.ts";
import { temporaryServer } from "./testing/temporary-server.ts";

/**
 * A row that doesn't exist yet reads as 0.
 */
const numberRow: JsonRow<number> = { key: "number", fromDocument: (stored) => Number(stored ?? 0) };

test("nobody else writes between a change's reading and writing, and listeners come after", async (t) => {
  const { config } = await temporaryServer(t);
  const rows = createJsonRows("numbers");
  // Creates the table and its row, which the second connection's UPDATE needs.
  await rows.update(config, numberRow, () => 1);
  // With no timeout a locked database throws at once. Waiting would be pointless, since the
  // synchronous call blocks the very thread that has to release the lock.
  const other = new DatabaseSync(runtimeDbPath(config), { timeout: 0 });
  t.after(() => other.close());
  const add = () => other.exec("UPDATE numbers SET config_json = config_json + 1");

  const heard: number[] = [];
  // The UPDATE succeeds only if the lock is gone by the time listeners are called; otherwise it
  // would throw.
  const stop = rows.onWrite(() => heard.push(Number(add())));
  // Runs between the reading and the writing, where the other connection must find the database
  // locked.
  const addTen = (before: number) => {
    assert.throws(add, /locked/);
    return before + 10;
  };
  await rows.update(config, numberRow, addTen, { notify: true });
  assert.equal(heard.length, 1);
  // 1 + 10 from the change, then + 1 from the listener.
  assert.equal(await rows.read(config, numberRow), 12);

  stop();
  await rows.update(config, numberRow, () => 3, { notify: true });
  assert.equal(heard.length, 1);
});

test("a change that fails leaves the row, and the next one goes through", async (t) => {
  const { config } = await temporaryServer(t);
  const rows = createJsonRows("numbers");
  await rows.update(config, numberRow, () => 1);
  const fail = () => {
    throw new Error("no next value");
  };
  await assert.rejects(rows.update(config, numberRow, fail), /no next value/);
  // `before` is still 1, so the failed change stored nothing, and it left no lock that would stop
  // this one.
  const { before } = await rows.update(config, numberRow, () => 2);
  assert.equal(before, 1);
});

const COUNTING_SERVER = join(import.meta.dirname, "testing", "counting-server.ts");

const startCounting = (folder: string, times: number) =>
  spawn(process.execPath, [COUNTING_SERVER, folder, String(times)], {
    stdio: ["ignore", "pipe", "inherit"],
  });

test("a server killed while it writes has kept every answered change", async (t) => {
  const { config, folder } = await temporaryServer(t);
  const server = startCounting(folder, Number.POSITIVE_INFINITY);
  let answered = 0;
  // The loop ends when the output closes. Lines printed before the kill took effect are still
  // read, so `answered` can pass 200.
  for await (const count of createInterface(server.stdout)) {
    answered = Number(count);
    // SIGKILL can't be caught, so the process gets no chance to finish or clean up.
    if (answered === 200) server.kill("SIGKILL");
  }
  assert.ok(answered >= 200);
  const { count } = await readOmbrelayWorkspaceConfig(config, "ws_shared");
  // The last number may have been written but not yet reported.
  assert.ok(count === answered || count === answered + 1, `${count} after ${answered}`);
});

test("servers that write at once neither fail nor undo each other's changes", async (t) => {
  const { config, folder } = await temporaryServer(t);
  const servers = [1, 2, 3].map(() => startCounting(folder, 200));
  // Drains the output nobody reads, since a full pipe could stall a server before it exits.
  for (const { stdout } of servers) stdout.resume();
  const exits = await Promise.all(servers.map((server) => once(server, "exit")));
  assert.deepEqual(
    exits.map(([code]) => code),
    [0, 0, 0],
  );
  // 3 servers with 200 changes each make 600; a change overwritten by another server would leave
  // fewer.
  assert.deepEqual(await readOmbrelayWorkspaceConfig(config, "ws_shared"), { count: 600 });
});
