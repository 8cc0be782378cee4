/*
 * Checks what other programs are told of the app's folders and which folders are refused as
 * projects. Most tests build a layout from invented variables and compare plain values, so Windows
 * paths can be tested on any host. The test with a linked home is the exception: it creates real
 * folders, because its result depends on resolving the link.
 */
import assert from "node:assert/strict";
import { mkdir, symlink } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryFolder } from "../testing/temporary-folder.ts";
import { resolveRoots, serverRoots } from "./folder-layout.ts";
import {
  dropForeignFoldersEnv,
  holdsPlenvoFolders,
  ownFoldersEnv,
  plenvoFolders,
  pluginEnv,
  shellRestoreEnv,
} from "./own-folders.ts";

/**
 * An `env` of its own makes `serverRoots` skip its cache, so no test sees another's layout. `env`
 * is spread last and can replace even the machine root.
 */
const layoutOn = (platform: NodeJS.Platform, env: Record<string, string> = {}) =>
  serverRoots({
    platform,
    home: platform === "win32" ? "C:\\Users\\m" : "/home/m",
    env: { OMBRELAY_MACHINE_ROOT: platform === "win32" ? "D:\\Own" : "/own", ...env },
  });

// Overlap counts in both directions: "/" contains `/own`, and `/own/agent/scratch` lies in it.
// `..cache` is an ordinary name, not a step up, and `/own-notes` merely shares the first letters.
// Case is ignored on Windows but not on macOS.
for (const { platform, folder, taken } of [
  { platform: "linux", folder: "/own", taken: true },
  { platform: "linux", folder: "/", taken: true },
  { platform: "linux", folder: "/own/agent/scratch", taken: true },
  { platform: "linux", folder: "/own/..cache", taken: true },
  { platform: "linux", folder: "/own-notes", taken: false },
  { platform: "darwin", folder: "/OWN", taken: false },
  { platform: "win32", folder: "d:\\oWN\\agent", taken: true },
] as const) {
  test(`${folder} on ${platform} ${taken ? "can be no project" : "can be a project"}`, async () => {
    // Stands in for the disk lookup, as these folders needn't exist.
    const asWritten = async (path: string) => path;
    assert.equal(await holdsPlenvoFolders(layoutOn(platform), folder, asWritten), taken);
  });
}

test("a home that is a link can't be a project by its real path either", async (t) => {
  const disk = await temporaryFolder(t);
  await mkdir(join(disk, "m"));
  await symlink(join(disk, "m"), join(disk, "home"));
  const layout = resolveRoots({
    platform: process.platform,
    env: {},
    home: join(disk, "home"),
    userData: join(disk, "home", "app"),
  });
  // The layout knows `home/app`, whose real path is `m/app`. Only that second form shows that `m`
  // contains it; `m/notes` lies beside it and stays free.
  assert.equal(await holdsPlenvoFolders(layout, join(disk, "m")), true);
  assert.equal(await holdsPlenvoFolders(layout, join(disk, "m", "notes")), false);
});

test("the engine's plugins learn the app's own folders, each once", () => {
  // The app data folder equals the machine root here, so `/own` would be listed twice without
  // `unique`, and `/own/content` would not come second.
  const layout = layoutOn("linux", { OMBRELAY_USERDATA: "/own" });
  const told = JSON.parse(pluginEnv(layout).OMBRELAY_PLENVO_FOLDERS);
  assert.deepEqual(told, plenvoFolders(layout));
  assert.deepEqual(told.protected.slice(0, 2), ["/own", "/own/content"]);
  assert.ok(told.secrets.includes("/own/server/tokens.json"));
});

test("an edition started from another one's terminal keeps to its own folders", () => {
  const env = { OMBRELAY_MACHINE_ROOT: "/moved" };
  const normal = serverRoots({ platform: "linux", home: "/home/m", env });
  const machineRootOf = (userData: string) => {
    // Built anew for each call, because `dropForeignFoldersEnv` deletes from the object it is
    // given.
    const inherited: Record<string, string> = ownFoldersEnv(normal);
    dropForeignFoldersEnv(inherited, userData);
    return inherited["OMBRELAY_MACHINE_ROOT"];
  };
  assert.equal(machineRootOf(`${normal.userData}.beta`), undefined);
  assert.equal(machineRootOf(normal.userData), "/moved"); // after a restart
});

test("a server configuration outside the protected folders is a secret", () => {
  const inside = plenvoFolders(layoutOn("linux"));
  const outside = plenvoFolders(
    layoutOn("linux", { OMBRELAY_SERVER_CONFIG: "/etc/s/server.json" }),
  );
  // `/own/server/server.json` already lies in the protected `/own`, so it isn't listed again as a
  // secret.
  assert.ok(!inside.secrets.includes("/own/server/server.json"));
  assert.equal(outside.secrets.at(-1), "/etc/s/server.json");
});

test("the member's own commands get the member's own environment back", () => {
  // The odd values show two ways of reading: `XDG_CACHE_HOME` comes back trimmed, while
  // `npm_config_cache` is returned exactly as set, blanks included. `OPENCODE_CONFIG` is blanked
  // although the member has a value.
  const linux = shellRestoreEnv(layoutOn("linux"), {
    HOME: "/home/m",
    XDG_CACHE_HOME: " /c ",
    OPENCODE_CONFIG: "/mine.json",
    npm_config_cache: "  ",
  });
  assert.deepEqual(linux, {
    XDG_CONFIG_HOME: "/home/m/.config",
    XDG_DATA_HOME: "/home/m/.local/share",
    XDG_CACHE_HOME: "/c",
    XDG_STATE_HOME: "/home/m/.local/state",
    OPENCODE_TEST_HOME: "",
    OPENCODE_CONFIG_DIR: "",
    OPENCODE_CONFIG: "",
    OPENCODE_TEST_MANAGED_CONFIG_DIR: "",
    TMPDIR: "/tmp",
    npm_config_cache: "  ",
    npm_config_fetch_timeout: "",
    npm_config_fetch_retries: "",
    npm_config_fetch_retry_mintimeout: "",
    npm_config_fetch_retry_maxtimeout: "",
    BUN_RUNTIME_TRANSPILER_CACHE_PATH: "",
    BUN_INSTALL_CACHE_DIR: "/home/m/.bun/install/cache",
  });

  const homeless = shellRestoreEnv(layoutOn("linux"), {});
  // Without `HOME` the folders start with "~", but the install cache is left out altogether.
  assert.equal(homeless["XDG_CONFIG_HOME"], "~/.config");
  assert.ok(!("BUN_INSTALL_CACHE_DIR" in homeless));

  const windows = shellRestoreEnv(layoutOn("win32"), { TEMP: "D:\\t", BUN_INSTALL: "D:\\bun" });
  assert.equal(windows["XDG_DATA_HOME"], "");
  // `TMPDIR` borrows the first known value, here from `TEMP`; the unset `TMP` stays empty.
  assert.deepEqual([windows["TMPDIR"], windows["TEMP"], windows["TMP"]], ["D:\\t", "D:\\t", ""]);
  assert.equal(windows["BUN_INSTALL_CACHE_DIR"], "D:\\bun\\install\\cache");
});
