/*
 * Checks which install folders go on PATH and in what order. The first test uses real folders in a
 * temporary home, while the Windows and macOS ones pass in made-up lookups, so they run on any
 * system.
 */
import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { installFolders, pathWithInstallFolders } from "./install-folders.ts";

const skip = process.platform === "win32" && "its paths hold the separator";

test("what a member installs is found before the rest of PATH, and once", { skip }, (t) => {
  const home = mkdtempSync(join(tmpdir(), "installed-"));
  t.after(() => rmSync(home, { recursive: true }));
  const own = (name: string) => `${home}/${name}`;
  // As text, "v9.11.2" would sort ahead of "v22.1.0", so this pair shows that versions are
  // compared by number.
  for (const folder of [".nvm/versions/node/v9.11.2/bin", ".nvm/versions/node/v22.1.0/bin"]) {
    mkdirSync(own(folder), { recursive: true });
  }
  mkdirSync(own(".cargo/bin"), { recursive: true });
  mkdirSync(own(".bun"));
  // A plain file in a folder's place: it exists, but must not get onto PATH.
  writeFileSync(own(".bun/bin"), "no folder");

  // The empty entry between the two colons is dropped. The cargo folder is listed already, so it
  // keeps its place instead of moving to the front.
  const env = { PATH: `/usr/local/bin:/usr/local/sbin::${own(".cargo/bin")}:/bin` };
  const path = pathWithInstallFolders({ platform: "linux", home, env });
  assert.deepEqual(path, {
    key: "PATH",
    value: [
      own(".nvm/versions/node/v22.1.0/bin"),
      own(".nvm/versions/node/v9.11.2/bin"),
      "/usr/local/bin",
      "/usr/local/sbin",
      own(".cargo/bin"),
      "/bin",
    ].join(":"),
  });
  // With the result as the new PATH nothing is missing, so repeated calls don't make it grow.
  const whole = { platform: "linux" as const, home, env: { PATH: path?.value } };
  assert.equal(pathWithInstallFolders(whole), undefined);
});

test("on Windows the newest Python comes first, on the one PATH that there is", () => {
  const local = "C:\\Local";
  // Only folders below `local` exist, which rules out those in the home folder. "Python2" fails
  // the name pattern, and "Launcher" is added after the versions wherever it is listed.
  const look = {
    isFolder: (path: string) => path.startsWith(local) && !path.includes("pnpm"),
    namesIn: () => ["Python39", "Launcher", "Python313", "Python2"],
    systemPath: () => [],
  };
  const computer = {
    platform: "win32" as const,
    home: "C:\\m",
    env: { Path: "C:\\Windows", LOCALAPPDATA: local },
  };
  const python = `${local}\\Programs\\Python`;
  assert.deepEqual(pathWithInstallFolders(computer, look), {
    key: "Path",
    value: [
      `${python}\\Python313`,
      `${python}\\Python313\\Scripts`,
      `${python}\\Python39`,
      `${python}\\Python39\\Scripts`,
      `${python}\\Launcher`,
      `${local}\\Microsoft\\WinGet\\Links`,
      "C:\\Windows",
    ].join(";"),
  });
});

test("on macOS the folders of a login shell come first", () => {
  const look = { isFolder: () => true, namesIn: () => [], systemPath: () => ["/etc/x/bin"] };
  const folders = installFolders({ platform: "darwin", home: "/Users/m", env: {} }, look);
  assert.deepEqual(folders.slice(0, 2), ["/etc/x/bin", "/opt/homebrew/bin"]);
  assert.ok(folders.includes("/Users/m/Library/pnpm"));
});
