import assert from "node:assert/strict";
import { test } from "node:test";
import { openRuntimeSqliteDatabase, runtimeDbPath } from "./runtime-database.ts";
import { temporaryServer } from "./testing/temporary-server.ts";
import {
  deleteArtifacts,
  listArtifacts,
  recordArtifact,
  recordMemberPublish,
  renameArtifact,
} from "./workspace-artifacts.ts";

const file = { path: "a.md", title: null, sessionId: "", kind: "file" } as const;

test("a hand-over counts once a turn, and keeps what it doesn't name", async (t) => {
  const { config } = await temporaryServer(t);
  t.mock.timers.enable({ apis: ["Date"] });
  let now = 0;
  for (const [given, title, lastSessionId, count] of [
    [{ turnId: "t1" }, null, "", 1],
    [{ turnId: "t1", pageTitle: "Page", sessionId: "s1" }, "Page", "s1", 1],
    [{ turnId: "t2", title: "Given" }, "Given", "s1", 2],
    [{ turnId: "", pageTitle: "Other" }, "Given", "s1", 3],
    [{ turnId: "", path: "A\u030a.md" }, "Given", "s1", 4],
  ] as const) {
    t.mock.timers.setTime(++now);
    const row = await recordArtifact(config, "w", { ...file, path: "Å.md", ...given });
    const times = { firstPresentedAt: 1, lastPresentedAt: now };
    assert.deepEqual(row, { path: "Å.md", title, lastSessionId, count, ...times });
  }
});

test("the member's publish lists and titles a path without counting", async (t) => {
  const { config } = await temporaryServer(t);
  assert.equal((await recordMemberPublish(config, "w", { ...file, path: "new.md" })).count, 0);
  const before = await recordArtifact(config, "w", { ...file, sessionId: "s" });
  const after = await recordMemberPublish(config, "w", { ...file, title: "Site", kind: "folder" });
  assert.deepEqual(after, { ...before, title: "Site" });
  assert.equal((await listArtifacts(config, "w"))[0]?.kind, "folder");
});

test("a write that fails at its commit, as on a full disk, is no success", async (t) => {
  const { config } = await temporaryServer(t);
  await listArtifacts(config, "w");
  const { sqlite } = await openRuntimeSqliteDatabase(runtimeDbPath(config));
  sqlite.exec(`
    CREATE TABLE none (id PRIMARY KEY);
    CREATE TABLE checked_at_commit (id REFERENCES none DEFERRABLE INITIALLY DEFERRED);
    CREATE TRIGGER fail AFTER INSERT ON workspace_artifacts
      BEGIN INSERT INTO checked_at_commit VALUES (1); END`);
  for (const write of [recordArtifact, recordMemberPublish]) {
    await assert.rejects(write(config, "w", file), /constraint/i);
  }
});

test("a rename replaces the row in its way, and takes along a folder's rows and a title that was the name", async (t) => {
  const { config } = await temporaryServer(t);
  t.mock.timers.enable({ apis: ["Date"] });
  const titles = {
    "x/Report.html": "Report",
    "Summary.html": "Stale",
    "b.md": "Given",
    "chart.jsx": "chart.jsx",
  };
  for (const [path, title] of Object.entries(titles)) {
    await recordArtifact(config, "w", { ...file, path, title });
  }
  await recordArtifact(config, "other", { ...file, path: "b.md" });
  await renameArtifact(config, "w", "x/Report.html", "Summary.html");
  await renameArtifact(config, "w", "b.md", "c.md");
  await renameArtifact(config, "w", "none.md", "c.md");
  await renameArtifact(config, "w", "chart.jsx", "x/plot.jsx");
  await recordArtifact(config, "w", { ...file, path: "dir_/d.md", title: "dir_" });
  await recordArtifact(config, "w", { ...file, path: "dirs/e.md", title: "e" });
  await renameArtifact(config, "w", "dir_", "new");
  const listed = async (id: string) =>
    (await listArtifacts(config, id)).map(({ path, title }) => `${path} ${title}`);
  assert.deepEqual(await listed("w"), [
    "Summary.html Summary",
    "c.md Given",
    "dirs/e.md e",
    "new/d.md dir_",
    "x/plot.jsx plot.jsx",
  ]);
  await deleteArtifacts(config, "w");
  assert.deepEqual([await listed("w"), await listed("other")], [[], ["b.md null"]]);
});

test("a table from before turns and kinds were recorded keeps its rows", async (t) => {
  const { config } = await temporaryServer(t);
  await openRuntimeSqliteDatabase(
    runtimeDbPath(config),
    `CREATE TABLE workspace_artifacts (workspace_id, path, title, first_presented_at,
       last_presented_at, last_session_id, count, PRIMARY KEY (workspace_id, path));
     INSERT INTO workspace_artifacts VALUES ('w', 'a.md', 'Old', 1, 1, 's', 3)`,
  );
  assert.equal((await listArtifacts(config, "w"))[0]?.kind, null);
  assert.equal((await recordArtifact(config, "w", { ...file, turnId: "t" })).count, 4);
});
