// The start that everybody who tries the project waits for, beside an empty app on the same runtime.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { launchApp } from "desktop-stand-in";
import { connectPlaywright } from "../app-tests/connect.ts";
import { ROOT } from "../start/places.ts";
import type { Line } from "./lines.ts";
import { asRatioOfTimes, compare } from "./measuring.ts";
import { makeFolder } from "./processes.ts";

const EMPTY_APP = join(import.meta.dirname, "programs/empty-app.mjs");

/**
 * Both sides end their process and wait for that before they return, so no start competes with the
 * remains of the one before.
 */
export async function measureNpmStart(): Promise<Line[]> {
  await using folder = await makeFolder();
  const resources = join(folder.path, "resources");
  await mkdir(join(resources, "app-dist"), { recursive: true });
  // The empty app loads this page from its resources folder, so it has to exist before the first
  // launch.
  await writeFile(join(resources, "app-dist", "index.html"), "<p>Empty</p>");

  async function timeEmptyApp() {
    const began = performance.now();
    const app = launchApp({
      app: EMPTY_APP,
      home: join(folder.path, "empty"),
      resources,
      headless: true,
    });
    await app.loaded();
    // Taken before the stop, so that shutting down is not part of the figure.
    const ms = performance.now() - began;
    await app.stop();
    return ms;
  }

  // The data folder is the same in all eight starts. What the first start creates there falls into
  // the uncounted round, and the seven that count meet a folder already in use.
  const times = await compare(7, () => timeStart(join(folder.path, "data")), timeEmptyApp);
  return [
    {
      what: "from npm start to a usable window, with server and engine up",
      against: "an empty app on the same runtime",
      ...asRatioOfTimes(times),
      aim: { atMost: 3 },
    },
  ];
}

async function timeStart(data: string) {
  const began = performance.now();
  // What npm runs for "start".
  const command = [
    "tools/run.mjs",
    "tools/start/start.mjs",
    "--headless",
    "--json",
    "--data",
    data,
  ];
  const start = spawn(process.execPath, command, {
    cwd: ROOT,
    stdio: ["ignore", "pipe", "inherit"],
  });
  // Listened for from the beginning: if the process ended before `finally` asked, the event would
  // be gone and the wait would never finish.
  const exited = once(start, "exit");
  try {
    // The first line decides, as the body returns or throws. If the output closes without a line,
    // the loop ends and the error below is reached.
    for await (const line of createInterface({ input: start.stdout })) {
      const { page } = await connectPlaywright(JSON.parse(line).debugging);
      // Waiting for a locator would look too seldom.
      await page.waitForFunction('document.querySelector("button") !== null');
      // The figure is fixed here; `finally` still ends the process afterwards, at no cost to it.
      return performance.now() - began;
    }
    throw new Error("npm start ended without a window.");
  } finally {
    start.kill();
    await exited;
  }
}
