// The packaged app's first window beside that of a run from sources, each on its own data folder.
import { join } from "node:path";
import { readOptions } from "../start/options.ts";
import { startStandIns } from "../start/stand-ins.ts";
import type { Line } from "./lines.ts";
import { asRatioOfTimes, compare, timed } from "./measuring.ts";
import { makeFolder } from "./processes.ts";

export async function measurePackagedWindow(): Promise<Line[]> {
  await using started = new AsyncDisposableStack();
  const { path } = started.use(await makeFolder());

  async function prepare(name: string, ...args: string[]) {
    const options = readOptions(["--headless", "--data", join(path, name), ...args], process.env);
    const standIns = started.adopt(await startStandIns(options), ({ stop }) => stop());
    await standIns.pageBuilt;
    return async () => {
      const app = standIns.launch();
      // The time is settled before the stop begins, and `finally` holds the next launch back until
      // the stop is done.
      return timed(app.loaded).finally(app.stop);
    };
  }

  const times = await compare(5, await prepare("packaged", "--packaged"), await prepare("sources"));
  return [
    {
      what: "from process start to the packaged app's first loaded window",
      against: "a run from sources",
      ...asRatioOfTimes(times),
      aim: { atMost: 1 },
    },
  ];
}
