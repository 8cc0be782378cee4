/*
 * Checks the launcher with a recorder in the place of real programs, comparing the returned
 * message and the exact words that would have been run. The commands for Linux go through the
 * desktop entry reader first, as an `Exec` line would. The last test keeps the default ways of
 * starting, so its failures come from the system and from the splitting of the line.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { readDesktopEntry } from "./desktop-entry.ts";
import { createOpenWithApp } from "./open-with.ts";

function setUp(platform: NodeJS.Platform) {
  const ran: string[][] = [];
  // Both ways of starting share this recorder, so `ran` shows the program and its arguments on
  // either platform.
  const run = async (program: string, args: string[]) => void ran.push([program, ...args]);
  return { ran, ...createOpenWithApp({ platform, runProgram: run, startProgram: run }) };
}

test("only an offered application runs, and only with a full path", async () => {
  const { ran, offer, open } = setUp("darwin");
  offer("/Applications/Text Pad.app");
  for (const [file, appPath, message] of [
    ["", "/Applications/Text Pad.app", "Target and app path are required."],
    ["--help", "/Applications/Text Pad.app", "Open with needs the full path of a file."],
    ["/a.md", "/bin/sh", "That application was not offered for this file."],
    ["/a.md", "/Applications/Text Pad.app", undefined],
  ] as const) {
    assert.equal(await open(file, appPath), message);
  }
  // One entry after four calls: the three refusals came back before anything was launched.
  assert.deepEqual(ran, [["open", "-a", "/Applications/Text Pad.app", "/a.md"]]);
});

for (const [exec, ...words] of [
  ["pad --new-window %F", "pad", "--new-window"],
  ['"/opt/Text Pad/pad" %i --title=%c "%u" -a ""', "/opt/Text Pad/pad", "--title=", "-a", ""],
  [String.raw`pad "say \\"hi\\" \\$HOME \\\\" 100%%f`, "pad", 'say "hi" $HOME \\', "100%f"],
  ["pad ; $(reboot) 'two words' *", "pad", ";", "$(reboot)", "two words", "*"],
]) {
  test(`Exec=${exec} is split without a shell, and the file comes last`, async () => {
    const { ran, offer, open } = setUp("linux");
    const { command } = readDesktopEntry(`[Desktop Entry]\nName=Pad\nExec=${exec}\n`)!;
    offer(command);
    // A name with spaces, quotes and a field code has to arrive as one unchanged argument.
    assert.equal(await open('/a "b" %f.md', command), undefined);
    assert.deepEqual(ran, [[...words, '/a "b" %f.md']]);
  });
}

test("a command line that cannot be started is reported", async () => {
  const { offer, open } = createOpenWithApp({ platform: "linux" });
  for (const [line, failure] of [
    ["/no/such/program --flag", /ENOENT/],
    ['pad "left open', /never closed/],
    ["%i", /names no program/],
  ] as const) {
    // Without the offer, `open` would refuse the line before it tried to start it.
    offer(line);
    assert.match((await open("/a.md", line)) ?? "", failure);
  }
});
