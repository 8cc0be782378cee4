// A flood of terminal output on its way to the page, beside the pseudo-terminal library alone.
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { BRIDGE_GLOBAL, type DesktopBridge } from "@ombrelay/types/desktop/bridge";
import { connectControl, launchApp } from "desktop-stand-in";
import { loadSpawnTerminal } from "../../apps/desktop/shell/system/pseudo-terminal.ts";
import { installBuiltApp } from "./built-app.ts";
import type { Line } from "./lines.ts";
import { asRatioOfTimes, compare } from "./measuring.ts";
import { makeFolder } from "./processes.ts";

/**
 * Ten characters. The leading line break makes it match a whole line only, and the end is "\r\n"
 * because a terminal puts a carriage return before each line feed that a program writes.
 */
const LAST_LINE = "\n1000000\r\n";

export async function measureTerminal(): Promise<Line[]> {
  await using folder = await makeFolder();
  const resources = join(folder.path, "resources");
  const shell = await installBuiltApp(resources);
  // Both sides start this in place of a shell. It stays, so that neither waits for an exit.
  const flood = join(folder.path, "flood");
  // The mode makes the script executable, since it is started directly as a program.
  await writeFile(flood, "#!/bin/sh\nseq 1 1000000\nread _\n", { mode: 0o755 });

  const launched = launchApp({
    app: shell,
    home: join(folder.path, "home"),
    env: { ...process.env, SHELL: flood },
    resources,
    packaged: true,
    headless: true,
    onOutput() {},
  });
  // Stops the app even if something below throws. It is declared after the folder and so disposed
  // before it, while the app's home still exists.
  await using _app = { [Symbol.asyncDispose]: async () => void (await launched.stop()) };
  const control = connectControl((await launched.loaded()).control);
  const { pageId } = (await control.windows())[0]!.layers[0]!;
  // Puts the function's source text into an expression that calls it in the page. JSON.stringify
  // writes the line breaks of the last line as escapes, so they arrive as part of a string
  // literal.
  const inPage = `(${timeInPage})(${BRIDGE_GLOBAL}.terminal, ${JSON.stringify(LAST_LINE)})`;

  const times = await compare(
    7,
    async () => (await control.evaluate(pageId, inPage)) as number,
    () => timeInLibrary(flood),
  );
  return [
    {
      what: "a million lines from a terminal to the page",
      against: "the pseudo-terminal library alone",
      ...asRatioOfTimes(times),
      aim: { atMost: 1.5 },
    },
  ];
}

/** Runs in the page, so it may use nothing of this module. */
async function timeInPage(terminal: DesktopBridge["terminal"], lastLine: string) {
  // The clock starts before the terminal is created, and in timeInLibrary before the spawn, so
  // both sides count the start of the program.
  const began = performance.now();
  const arrived = Promise.withResolvers<number>();
  let tail = "";
  // Listens before the terminal exists, so that no early output is missed.
  const stopListening = terminal.onData(({ data }) => {
    // The last line may be split over two chunks. Keeping ten characters is enough to join them:
    // "\n1000" and then "000\r\n" make the whole line.
    tail = (tail + data).slice(-lastLine.length);
    if (tail === lastLine) arrived.resolve(performance.now() - began);
  });
  const { terminalId } = await terminal.create();
  const ms = await arrived.promise;
  // The time is fixed by now, so neither this nor the kill is counted.
  stopListening();
  await terminal.kill(terminalId);
  return ms;
}

async function timeInLibrary(program: string) {
  // Loaded before the clock starts, so the ratio doesn't include the loading of the library.
  const spawn = await loadSpawnTerminal();
  const began = performance.now();
  const terminal = spawn(program, {});
  let tail = "";
  return new Promise<number>((resolve) => {
    terminal.onData((data) => {
      tail = (tail + data).slice(-LAST_LINE.length);
      if (tail === LAST_LINE) resolve(performance.now() - began);
    });
  }).finally(() => terminal.kill());
}
