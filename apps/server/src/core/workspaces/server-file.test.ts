/*
 * Runs the reading and saving of the server's stored workspace list against real files in one
 * temporary folder. Every test has file names of its own there, so none meets another's data. A
 * config is resolved from a file, changed through `persistServerWorkspaceState`, and then checked
 * on disk, in memory or both. Later tests turn to files that can't be parsed or opened, and to a
 * server process killed in the middle of its writes.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { chmod, mkdtemp, readFile, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { after, before, test } from "node:test";
import { workspaceIdForPath } from "@ombrelay/foundation/workspaces/ids";
import { resolveServerConfig } from "../../start/configuration.ts";
import type { ServerConfig } from "../config/server-config.ts";
import type { WorkspaceInfo } from "../config/workspace-info.ts";
import {
  persistServerWorkspaceState,
  readDesktopServerFile,
  readServerConfigFile,
} from "./server-file.ts";

/**
 * Set only once the `before` hook has run, so paths are joined inside the test bodies and not
 * while the module loads.
 */
let folder = "";
before(async () => {
  folder = await mkdtemp(join(tmpdir(), "server-file-"));
});
after(() => rm(folder, { recursive: true }));

const startedWith = (configPath: string) => resolveServerConfig({ workspaces: [], configPath }, {});

/**
 * The reader passed here answers a failed read with empty settings, where `startedWith` rejects.
 */
const startedByDesktop = (configPath: string) =>
  resolveServerConfig({ workspaces: [], configPath }, {}, readDesktopServerFile);

/** Adds a project to the list. */
const add = (config: ServerConfig, path: string) =>
  persistServerWorkspaceState(config, ({ workspaces }) => ({
    workspaces: [project(path), ...workspaces],
  }));

/**
 * The id follows from the path, so separate servers agree on it and can find each other's entries.
 */
const project = (path: string) => ({
  id: workspaceIdForPath(path),
  name: path,
  path,
  preset: "starter",
  workspaceType: "local",
});

test("a write keeps the operator's settings in their places, for the owner's eyes alone", async () => {
  const path = join(folder, "kept.json");
  // `future` is a key that `changeFile` doesn't name. It survives because the whole content is
  // spread into the new document first, which also holds `workspaces` in second place.
  const stored = { port: 9000, workspaces: [], token: "t", future: { a: [1] } };
  // JSON text may not begin with a byte order mark, but `TextDecoder` drops it before the text is
  // parsed.
  await writeFile(path, `\uFEFF${JSON.stringify(stored)}`);
  const config = await startedWith(path);
  // Of the four roots two remain: the blank one is dropped, and `/data/b/../a/` resolves to
  // `/data/a`, which is already there. `missing` must not reach the file.
  const served = {
    workspaces: [{ ...project("/data/a"), missing: true as const }],
    authorizedRoots: ["/data/a", " ", "/data/b/../a/", "/data/b"],
  };
  assert.equal(await persistServerWorkspaceState(config, () => served), true);

  const text = await readFile(path, "utf8");
  const workspaces = [project("/data/a")];
  const expected = { ...stored, workspaces, authorizedRoots: ["/data/a", "/data/b"] };
  const entryOrder = ["id", "path", "name", "preset", "workspaceType"];
  assert.deepEqual(JSON.parse(text), expected);
  // `deepEqual` ignores the order of keys, so the key lists are compared as well.
  assert.deepEqual(Object.keys(JSON.parse(text)), Object.keys(expected));
  assert.deepEqual(Object.keys(JSON.parse(text).workspaces[0]), entryOrder);
  // The mask strips the file type bits and leaves the permissions.
  assert.equal((await stat(path)).mode & 0o777, 0o600);
});

test("of changes at once none is lost", async () => {
  const path = join(folder, "busy.json");
  const config = await startedWith(path);
  // None of the 30 changes waits for another here. Each one reads the file and replaces it whole,
  // so without the queue in `persistServerWorkspaceState` several would start from the same list
  // and the last would win.
  await Promise.all(Array.from({ length: 30 }, (_, place) => add(config, `/data/${place}`)));
  assert.equal(config.workspaces.length, 30);
  assert.deepEqual((await startedWith(path)).workspaces, config.workspaces);
});

test("servers that share the file keep each other's projects, folders and settings", async () => {
  const path = join(folder, "shared.json");
  const [garden, diary, site] = ["/data/garden", "/data/diary", "/data/site"].map(project);
  // Only the file knows `extraFolders` beforehand; no change below mentions it, and it must still
  // be there at the end.
  const known = { ...garden!, extraFolders: ["/data/books"] };
  const authorizedRoots = ["/data/garden", "/data/diary"];
  await writeFile(path, JSON.stringify({ workspaces: [known, diary], authorizedRoots }));
  const app = await startedWith(path);
  // Both servers load the file before any change, so from here on their lists in memory go stale.
  const other = await startedWith(path);
  const script = await resolveServerConfig({ workspaces: [site!.path], configPath: path }, {});
  // The callback runs on the file's lists and then on those of the given config, so a new field
  // reaches the file and this one server, but not the others.
  const change = (config: ServerConfig, { id }: { id: string }, fields: Partial<WorkspaceInfo>) =>
    persistServerWorkspaceState(config, ({ workspaces }) => ({
      workspaces: workspaces.map((one) => (one.id === id ? { ...one, ...fields } : one)),
    }));

  // The name is written too, so that the stored entry can be compared with `site`, whose name is
  // its whole path.
  await change(script, site!, { name: site!.name, displayName: "Site" });
  await change(other, garden!, { displayName: "Beds" });
  // `app` read this project before it was called "Beds". The stored entry stands before the copy
  // in memory and wins in `eachOnce`, so both fields end up in the file.
  await change(app, garden!, { skillButtons: ["tea"] });
  await persistServerWorkspaceState(app, (served) => ({
    workspaces: served.workspaces.filter(({ id }) => id !== diary!.id),
    authorizedRoots: served.authorizedRoots.filter((root) => root !== diary!.path),
  }));
  // Saving merges the lists for the file only: `app` doesn't take over the site, nor `script` the
  // garden.
  assert.deepEqual(
    [app, script].map(({ workspaces }) => workspaces.map(({ path }) => path)),
    [[garden!.path], [site!.path]],
  );

  const { workspaces, authorizedRoots: roots } = await readServerConfigFile(path);
  assert.deepEqual(workspaces, [
    { ...known, skillButtons: ["tea"], displayName: "Beds" },
    { ...site, displayName: "Site" },
  ]);
  // The last save put `app`'s own roots, garden and diary, before the file's. The filter took the
  // diary out of both, and the site from `script`'s save remained.
  assert.deepEqual(roots, ["/data/garden", "/data/site"]);
});

test("a removed project stays removed, and a kept one names no engine of an earlier run", async () => {
  const path = join(folder, "twice.json");
  const [garden, diary] = ["/data/garden", "/data/diary"];
  // The first two entries are one folder under two ids and two spellings. The filter below
  // compares paths exactly, yet must remove both.
  const workspaces = [
    { id: "ws_old", path: `${garden}/` },
    { ...project(garden), baseUrl: "http://127.0.0.1:9" },
    { path: diary, baseUrl: "http://127.0.0.1:9", opencodePassword: "old" },
  ];
  await writeFile(path, JSON.stringify({ workspaces }));
  const config = await resolveServerConfig({ workspaces: [garden, diary], configPath: path }, {});
  await persistServerWorkspaceState(config, ({ workspaces }) => ({
    workspaces: workspaces.filter(({ path }) => path !== garden),
  }));
  // The stored entry has no name, so it gets the last part of its path. The strict comparison
  // would also fail on a leftover `baseUrl` or password.
  const stored = { ...project(diary), name: "diary" };
  assert.deepEqual((await readServerConfigFile(path))["workspaces"], [stored]);
});

// The first text lacks a colon; the second is valid JSON, but not an object.
for (const { kind, text, error } of [
  { kind: "broken", text: '{\n  "token": "s3cret",\n  "port" 80\n}', error: /no valid JSON/ },
  { kind: "listing", text: '["s3cret"]', error: /no valid JSON/ },
]) {
  test(`a ${kind} file is reported without its secrets and left as it is`, async () => {
    const path = join(folder, `${kind}.json`);
    // Resolved while there is no file yet, so the start succeeds and the save is what meets the
    // bad text.
    const config = await startedWith(path);
    await writeFile(path, text);
    for (const attempt of [() => add(config, "/data/a"), () => startedWith(path)]) {
      await assert.rejects(attempt, (refusal: Error & { status: number; details: unknown }) => {
        const told = JSON.stringify(refusal.details) + refusal.message + refusal.stack;
        assert.equal(refusal.status, 422);
        assert.ok(refusal.message.includes(path));
        assert.match(told, error);
        assert.doesNotMatch(told, /s3cret/);
        // `assert.rejects` fails unless its validating function returns true.
        return true;
      });
    }
    assert.equal(await readFile(path, "utf8"), text);
  });
}

test("the desktop starts without a damaged file, and keeps it beside the new one", async () => {
  const path = join(folder, "hurt.json");
  await writeFile(path, '{"workspaces": [');
  const config = await startedByDesktop(path);
  // The start has already renamed the damaged file, so this save finds none and begins a new one.
  assert.equal(await add(config, "/data/a"), true);
  assert.equal((await startedWith(path)).workspaces.length, 1);
  assert.equal(await readFile(`${path}.damaged`, "utf8"), '{"workspaces": [');
});

test("the desktop starts without an unreadable file, and never saves over what it holds", {
  skip: process.getuid?.() === 0 && "to root no file is closed",
}, async () => {
  const path = join(folder, "closed.json");
  const text = JSON.stringify({ workspaces: [project("/data/a")] });
  // Mode 0 denies reading even to the owner.
  await writeFile(path, text, { mode: 0 });
  const config = await startedByDesktop(path);
  // The start left this file in place, as its error has a cause and so doesn't count as damage.
  // The save reads it again and is refused before the list in memory changes.
  await assert.rejects(add(config, "/data/b"), { message: /run in a terminal: chmod/ });
  assert.deepEqual(config.workspaces, []);
  await chmod(path, 0o600);
  assert.equal(await readFile(path, "utf8"), text);
  // Now the same config can read the file, and its project is put before the one it never saw at
  // the start.
  await add(config, "/data/b");
  const { workspaces } = await startedWith(path);
  assert.deepEqual(workspaces, ["/data/b", "/data/a"].map(project));
});

test("a server killed at any moment leaves a file that holds every answered write", async () => {
  const path = join(folder, "killed.json");
  // Code given to `--eval` has no file to resolve relative imports from, so it gets absolute URLs
  // as quoted literals.
  const here = (file: string) => JSON.stringify(new URL(file, import.meta.url));
  // Prints how many workspaces it finds, then adds one after another and prints each once it is
  // written.
  const server = `
    import { writeSync } from "node:fs";
    import { resolveServerConfig } from ${here("../../start/configuration.ts")};
    import { persistServerWorkspaceState } from ${here("./server-file.ts")};
    const config = await resolveServerConfig({ workspaces: [], configPath: process.argv[1] }, {});
    for (;;) {
      writeSync(1, config.workspaces.length + "\\n");
      const path = "/data/" + config.workspaces.length;
      const added = { id: path, name: path, path, preset: "starter", workspaceType: "local" };
      const change = ({ workspaces }) => ({ workspaces: [...workspaces, added] });
      await persistServerWorkspaceState(config, change);
    }`;
  // The last count a child printed, carried over from run to run. As each run gets at least 20
  // further, ten are enough.
  let answered = 0;
  for (let run = 0; answered < 200; run += 1) {
    const args = ["--input-type=module", "--eval", server, path];
    const child = spawn(process.execPath, args, { stdio: ["ignore", "pipe", "inherit"] });
    // Listens before the output is read: the exit could otherwise pass unnoticed and the wait
    // would never end.
    const exited = once(child, "exit");
    let found: number | undefined;
    for await (const line of createInterface(child.stdout)) {
      // Keeps the first count, printed before this run adds anything; a 0 is kept too.
      found ??= Number(line);
      answered = Number(line);
      // Each run ends at another moment of the write that follows.
      if (answered === found + 20) setTimeout(() => child.kill("SIGKILL"), run / 4);
    }
    await exited;
    const { workspaces } = await readServerConfigFile(path);
    // There may be more than was answered, as the kill can fall between a finished write and its
    // line.
    assert.ok(Array.isArray(workspaces) && workspaces.length >= answered);
  }
});
