// The shell that ships beside an empty app, both on the stand-in runtime and with the same page.
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { targetTriple } from "@ombrelay/foundation/build/target-triple";
import { launchApp } from "desktop-stand-in";
import { installBuiltApp } from "./built-app.ts";
import type { Line } from "./lines.ts";
import { asRatioOfTimes, compare } from "./measuring.ts";
import { makeFolder } from "./processes.ts";

const EMPTY_APP = join(import.meta.dirname, "programs/empty-app.mjs");

/** Never answers, and ends with the app. */
const SILENT_ENGINE = '#!/bin/sh\nwhile kill -0 "$PPID" 2>/dev/null; do sleep 0.2; done\n';

export async function measureFirstWindow(): Promise<Line[]> {
  await using folder = await makeFolder();
  const resources = join(folder.path, "resources");
  const shell = await installBuiltApp(resources);
  const engine = join(resources, `opencode-${targetTriple(process.platform)}`);
  await writeFile(engine, SILENT_ENGINE, { mode: 0o755 });

  async function timeOf(app: string, name: string) {
    const settings = { home: join(folder.path, name), resources, packaged: true, headless: true };
    const began = performance.now();
    const launched = launchApp({ app, ...settings, onOutput() {} });
    const { pid } = await launched.loaded();
    const ms = performance.now() - began;
    // An orderly quit would wait ten seconds for the engine.
    process.kill(pid, "SIGKILL");
    await launched.exited;
    return ms;
  }

  const times = await compare(
    15,
    () => timeOf(shell, "shell"),
    () => timeOf(EMPTY_APP, "empty"),
  );
  return [
    {
      what: "from process start to the first loaded window, while the engine is silent",
      against: "an empty app on the same runtime",
      ...asRatioOfTimes(times),
      aim: { atMost: 1.3 },
    },
  ];
}
