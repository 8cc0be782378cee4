/*
 * Checks which older places the layout looks in, by computing paths from made-up homes and
 * variables without touching a disk. A table covers the order of the database candidates on Linux.
 * A second test compares two Windows layouts, one with default folders and one with moved ones.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { oldRoots } from "./older-layout.ts";

const linux = { platform: "linux", home: "/home/m", userData: "/data" } as const;
const windows = { platform: "win32", home: "C:\\Users\\m", userData: "C:\\data" } as const;

for (const { env, databases } of [
  { env: {}, databases: ["/home/m/.local/share/opencode/opencode-local.db"] },
  {
    env: { OPENCODE_CHANNEL: "dev/x" },
    databases: [
      "/home/m/.local/share/opencode/opencode-dev-x.db",
      "/home/m/.local/share/opencode/opencode.db",
    ],
  },
  {
    env: { OPENCODE_CHANNEL: "beta", XDG_DATA_HOME: "/x" },
    databases: ["/x/opencode/opencode.db", "/home/m/.local/share/opencode/opencode.db"],
  },
  {
    env: { OPENCODE_CHANNEL: "dev", OPENCODE_DISABLE_CHANNEL_DB: " Yes " },
    databases: ["/home/m/.local/share/opencode/opencode.db"],
  },
  {
    env: { OPENCODE_DB: "my.db", OMBRELAY_DATA_DIR: "/d" },
    databases: [
      "/d/ombrelay-dev-data/xdg/data/opencode/my.db",
      "/d/opencode-dev/xdg/data/opencode/my.db",
      "/home/m/.local/share/opencode/my.db",
    ],
  },
  { env: { OPENCODE_DB: "/abs/my.db" }, databases: ["/abs/my.db"] },
]) {
  test(`older chats are looked for by ${JSON.stringify(env)}`, () => {
    const { engine } = oldRoots({ ...linux, env });
    // Only the start of the list is compared, as more candidates may follow: with no variables,
    // `opencode.db` in the same folder comes after `opencode-local.db`.
    assert.deepEqual(engine.dbCandidates.slice(0, databases.length), databases);
    assert.equal(engine.db, databases[0]);
  });
}

test("older Windows installs are found where they left their files", () => {
  const roaming = "C:\\Users\\m\\AppData\\Roaming\\opencode";
  const plain = oldRoots({ ...windows, env: {} });
  assert.deepEqual(plain.member.configDirs, ["C:\\Users\\m\\.config\\opencode", roaming]);
  // Without `APPDATA` the roaming folder is only a guess from the home, so it counts for a Reset
  // but not as a source of chats.
  assert.ok(!plain.engine.dataDirs.includes(roaming));
  assert.ok(plain.engine.resetDataDirs.includes(roaming));
  const moved = oldRoots({ ...windows, env: { XDG_CONFIG_HOME: "D:\\x", APPDATA: "D:\\r" } });
  // `XDG_CONFIG_HOME` removes the roaming folder from the configuration folders.
  assert.deepEqual(moved.member.configDirs, ["D:\\x\\opencode"]);
  assert.ok(moved.engine.dataDirs.includes("D:\\r\\opencode"));
  assert.equal(moved.server.configFile, "D:\\r\\ombrelay\\server.json");
  assert.equal(moved.bootstrap.file, "D:\\x\\ombrelay\\desktop-bootstrap.json");
});
