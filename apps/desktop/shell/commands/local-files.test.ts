/*
 * Checks the local file commands with a fake shell that records its calls and a temporary home
 * folder that holds real files. Each command returns its refusal as text or null, and the record
 * in done shows whether anything reached the system. Paths are recorded relative to the home
 * folder, so the expected lists stay the same on each run. Some cases need an application to be
 * listed first, since starting one depends on that earlier call.
 */
import assert from "node:assert/strict";
import { mkdir, writeFile } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import { type TestContext, test } from "node:test";
import { silenceDrive } from "@ombrelay/foundation/testing/silent-drive";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import { createLocalFileCommands } from "./local-files.ts";

const entry = (name: string) => `.local/share/applications/${name}.desktop`;

async function setUp(t: TestContext, platform: NodeJS.Platform = "linux") {
  // The first entry tests the parsing: a translated name to skip, blanks and a carriage return
  // around the real name, and a %U to drop from the command. The second has no command left once
  // %f is gone, so it must not be listed as another "Pad".
  const home = await temporaryFolder(t, {
    "docs/plan.md": "",
    "Applications/Pad.app/x": "",
    [entry("pad")]: "[Desktop Entry]\nName[de]=Block\nName= Pad \r\nExec=/no/such/pad -n %U\n",
    [entry("empty")]: "[Desktop Entry]\nName=Pad\nExec=%f\n",
  });
  const done: string[] = [];
  const note = (what: string, path: string) => void done.push(`${what} ${relative(home, path)}`);
  const commands = createLocalFileCommands({
    platform,
    realHome: home,
    shell: {
      // The note gives undefined, which becomes the empty string that Electron's openPath uses for
      // success.
      openPath: async (path) => note("open", path) ?? "",
      showItemInFolder: (path) => note("show", path),
      trashItem: async (path) => note("trash", path),
    },
    // The size is put into the icon's text, so a test can see which size was asked for.
    async getFileIcon(path, { size }) {
      if (path === "/broken") throw new Error("No icon");
      return { isEmpty: () => path === "/empty", toDataURL: () => `${size} icon` };
    },
    memberFolders: () => ["//nas/team"],
    listProjectFolders: () => [join(home, "docs")],
    mainLogFolder: () => join(home, "docs"),
  });
  return { commands, home, done };
}

test("revealing a missing file opens its folder, unless that would launch it", async (t) => {
  const { commands, home, done } = await setUp(t);
  const reveal = (name: string) => commands.__revealItemInDir(null, join(home, name));
  assert.equal(await reveal("docs/plan.md"), undefined);
  assert.equal(await reveal("docs/gone.md"), undefined);
  // The missing file's parent is the bundle itself. Opening that would launch it, so it is refused
  // and only shown, as the last record below proves.
  assert.match((await reveal("Applications/Pad.app/gone")) ?? "", /^Not opened: \.app files/);
  // Here the parent is missing too, so nothing is opened and nothing recorded.
  assert.equal(await reveal("gone/a.md"), `Could not find "${join(home, "gone/a.md")}" on disk.`);
  assert.equal(await commands.__revealItemInDir(null, " "), "Path is required.");
  assert.deepEqual(done, ["show docs/plan.md", "open docs", "show Applications/Pad.app"]);
});

test("a file is found by its composed name, as the lists have it", async (t) => {
  const { commands, home, done } = await setUp(t);
  // On disk each umlaut is a letter plus a combining mark, while the commands are given the
  // composed form. The records must hold the name on disk.
  const onDisk = "docs/Verträge/Büro.pdf".normalize("NFD");
  await mkdir(dirname(join(home, onDisk)));
  await writeFile(join(home, onDisk), "");
  const path = join(home, onDisk.normalize());
  for (const run of [commands.__openPath, commands.__revealItemInDir, commands.__trashItem]) {
    await run(null, path);
  }
  assert.deepEqual(done, [`open ${onDisk}`, `show ${onDisk}`, `trash ${onDisk}`]);
});

test("a silent drive is named to the member, and all looks at it hold one thread", async (t) => {
  const { commands, home, done } = await setUp(t);
  // The application has to be offered first, or the last command below would be refused for that
  // reason and never name the drive.
  await commands.__getApplicationsForFile(null, "/a.md");
  const path = join(home, "docs/plan.md");
  using drive = silenceDrive(join(home, "docs"));
  for (const run of [
    commands.__openPath,
    commands.__revealItemInDir,
    commands.__trashItem,
    (event: null, file: string) => commands.__openWithApp(event, file, "/no/such/pad -n"),
  ]) {
    assert.match((await run(null, path)) ?? "", /docs can't be reached now/);
  }
  assert.equal(await commands.__getFileIcon(null, path), null);
  // Five commands asked about the drive, yet one look is held and the shell was never called.
  assert.deepEqual([drive.held.length, done], [1, []]);
});

test("no command touches a path on an unknown computer", async (t) => {
  const { commands, home, done } = await setUp(t);
  // The home path already starts with a slash, so this one starts with two, the form of a network
  // path.
  const path = `/${home}/docs/plan.md`; // Exists on this system, so only the refusal stops it.
  const elsewhere = /the file is on another computer/;
  assert.match(await commands.__openPath(null, path), elsewhere);
  assert.match((await commands.__revealItemInDir(null, path)) ?? "", elsewhere);
  assert.equal(await commands.__getFileIcon(null, path), null);
  assert.deepEqual(done, []);
  // This folder is in memberFolders, so the same kind of path is served.
  assert.equal(await commands.__getFileIcon(null, "//nas/team/a.md", "large"), "large icon");
});

test("a file without a usable icon has none, and a size that is unknown or missing is the normal one", async (t) => {
  const { commands } = await setUp(t);
  const paths = ["/a.md", "/broken", "/empty", ""];
  // The size "huge" is unknown and becomes normal; the broken icon, the empty one and the blank
  // path each give null.
  const icons = await Promise.all(paths.map((path) => commands.__getFileIcon(null, path, "huge")));
  assert.deepEqual(icons, ["normal icon", null, null, null]);
  const { commands: onMac } = await setUp(t, "darwin");
  assert.equal(await onMac.__getFileIcon(null, "/a.md", "large"), "normal icon");
});

test("an application can be started only after it was listed", async (t) => {
  const { commands } = await setUp(t);
  const open = async () => (await commands.__openWithApp(null, "/a.md", "/no/such/pad -n")) ?? "";
  assert.match(await open(), /not offered/);
  const listed = await commands.__getApplicationsForFile(null, "/a.md");
  // The computer's own applications may be listed as well, so the test looks only at this name.
  assert.deepEqual(
    listed.filter(({ name }) => name === "Pad"),
    [{ name: "Pad", appPath: "/no/such/pad -n", icon: "small icon" }],
  );
  // The failed start proves that the offer was accepted, and that "-n" was split off as an
  // argument and not taken for part of the program's name.
  assert.match(await open(), /spawn \/no\/such\/pad ENOENT/);
});

test("macOS lists application bundles, and Windows nothing", async (t) => {
  const { commands, home } = await setUp(t, "darwin");
  const appPath = join(home, "Applications/Pad.app");
  const listed = await commands.__getApplicationsForFile(null, "/a.md");
  // The bundle in the home folder comes last, after those that the computer itself may have.
  assert.deepEqual(listed.at(-1), { name: "Pad", appPath, icon: "small icon" });
  const onWindows = await setUp(t, "win32");
  assert.deepEqual(await onWindows.commands.__getApplicationsForFile(null, "/a.md"), []);
});
