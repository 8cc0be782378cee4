// What the sign-in and the cloud clients cost: a call, the first window, and a report's video.
import { join } from "node:path";
import { startCloud } from "cloud-stand-in";
import { launchApp } from "desktop-stand-in";
import { freePort } from "../../apps/desktop/shell/sign-in/testing/free-port.ts";
import { readOptions } from "../start/options.ts";
import { signInMember } from "../start/sign-in.ts";
import { startStandIns } from "../start/stand-ins.ts";
import type { Line } from "./lines.ts";
import { asRatioOfTimes, compare } from "./measuring.ts";
import { makeFolder } from "./processes.ts";

const CLIENT = join(import.meta.dirname, "programs/cloud-client.ts");

type Comparison = Awaited<ReturnType<typeof compare>>;
type StandIns = Awaited<ReturnType<typeof startStandIns>>;

export async function measureCloud(): Promise<Line[]> {
  // The runs follow one another, so that no two of them compete for the machine.
  const calls = await runClient<Comparison>("calls");
  const [videoMb, bareMb] = [await runClient<number>("video"), await runClient<number>("bytes")];
  const windows = await compareFirstWindows();
  return [
    {
      what: "a cloud call, with token and organisation remembered",
      against: "a bare net.fetch",
      value: calls.ratio,
      from: `${calls.ours.toFixed(2)} : ${calls.theirs.toFixed(2)} ms`,
      aim: { atMost: 1.2 },
    },
    {
      what: "the first window, with a saved sign-in and a provider that never answers",
      against: "a signed-out start",
      ...asRatioOfTimes(windows),
      aim: { atMost: 1.1 },
    },
    {
      what: "more memory to send a report's video of 100 MiB",
      against: "a bare fetch of its bytes",
      value: videoMb - bareMb,
      unit: "MB",
      aim: { atMost: 120 },
    },
  ];
}

/**
 * Runs one task in an app of its own, with a fresh home and cloud, and returns what it prints as
 * "figure" followed by JSON. The type is the caller's claim; nothing checks it.
 */
async function runClient<Figure>(task: "calls" | "video" | "bytes"): Promise<Figure> {
  await using folder = await makeFolder();
  await using started = new AsyncDisposableStack();
  // Chosen before the cloud starts, since the cloud and the client must agree on the same port.
  const callbackPort = await freePort();
  const cloud = started.adopt(await startCloud({ callbackPort }), ({ stop }) => stop());
  const env = {
    ...process.env,
    BRIVANE_UPSTREAM_BASE: cloud.modelApi,
    BRIVANE_OIDC_ISSUER: cloud.signIn,
    BRIVANE_OIDC_CLIENT_ID: cloud.clientId,
    BRIVANE_OIDC_CALLBACK_PORT: String(callbackPort),
    BENCH_CLOUD: JSON.stringify({ ...cloud, task }),
  };
  let output = "";
  const onOutput = (text: string) => void (output += text);
  // Waits for the app's exit, so the search below sees its whole output.
  await launchApp({ app: CLIENT, home: folder.path, env, headless: true, onOutput }).exited;
  const figure = /^figure (.*)$/m.exec(output)?.[1];
  if (!figure) throw new Error(`The cloud client printed no figure:\n${output}`);
  return JSON.parse(figure);
}

async function compareFirstWindows() {
  await using folder = await makeFolder();
  await using started = new AsyncDisposableStack();
  // Tokens this short must be refreshed at every start.
  const env = { ...process.env, STAND_IN_TOKEN_SECONDS: "60" };
  async function standInsFor(name: string, ...args: string[]) {
    const options = readOptions(["--headless", "--data", join(folder.path, name), ...args], env);
    const standIns = started.adopt(await startStandIns(options), ({ stop }) => stop());
    await standIns.pageBuilt;
    return standIns;
  }
  // Each has its own data folder, so the sign-in saved in one can't reach the other.
  const [saved, none] = [await standInsFor("saved", "--signed-in"), await standInsFor("none")];
  const first = saved.launch();
  // Signs in once, so that the timed starts find a saved sign-in. The app is stopped even if this
  // fails, and the cloud begins to hang only afterwards, because signing in needs its answers.
  await signInMember(await first.loaded()).finally(first.stop);
  saved.cloud.changeFaults("hang");
  return await compare(9, timeToWindow(saved), timeToWindow(none));
}

/**
 * Returns a function that times one complete start. The clock is read before the app is stopped,
 * so the shutdown doesn't count, and the stop is awaited so that the next start doesn't overlap
 * it.
 */
const timeToWindow = (standIns: StandIns) => async () => {
  const began = performance.now();
  const launched = standIns.launch();
  await launched.loaded();
  const ms = performance.now() - began;
  await launched.stop();
  return ms;
};
