// The web view's command line, which it reads once, before the app is ready.
import { createServer } from "node:net";
import {
  trustSwitchReaders,
  WEB_VIEW_TRUST_SWITCHES,
} from "@ombrelay/foundation/build/trust-switches";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import type { CommandLine } from "electron";

/** The test flows search the same ports. */
const DEBUG_PORT_CANDIDATES = [9223, 9224, 9225, 9226, 9227];

const DEBUG_CHANNEL_SWITCHES = [
  "remote-debugging-port",
  "remote-debugging-pipe",
  "remote-debugging-address",
];

type Needs = {
  commandLine: Pick<CommandLine, "appendSwitch" | "removeSwitch">;
  testBuild: boolean;
  env: Environment;
  /** Whether a port is free. */
  probe?(port: number): Promise<boolean>;
};

export async function setWebViewSwitches({
  commandLine,
  testBuild,
  env,
  probe = probePort,
}: Needs) {
  // Each window holds an event stream from the local server, and the web view opens only six
  // connections to a host.
  commandLine.appendSwitch("ignore-connections-limit", "127.0.0.1");
  if (!testBuild) {
    // Else any local program could take over the installed app by starting it with one of these.
    for (const name of [...DEBUG_CHANNEL_SWITCHES, ...WEB_VIEW_TRUST_SWITCHES]) {
      commandLine.removeSwitch(name);
    }
    return;
  }
  const read = trustSwitchReaders(testBuild);
  if (read.mockKeychain(env)) commandLine.appendSwitch("use-mock-keychain");
  const port = await debugPortFor(read.remoteDebugPort(env), probe);
  if (port) {
    commandLine.appendSwitch("remote-debugging-port", String(port));
    commandLine.appendSwitch("remote-debugging-address", "127.0.0.1");
  }
  for (const [name, value] of switchesIn(read.extraLaunchArgs(env))) {
    if (value === undefined) commandLine.appendSwitch(name);
    else commandLine.appendSwitch(name, value);
  }
  if (read.fakeMedia(env)) commandLine.appendSwitch("use-fake-device-for-media-stream");
}

async function debugPortFor(explicitPort: number, probe: (port: number) => Promise<boolean>) {
  if (explicitPort > 0) return explicitPort;
  for (const port of DEBUG_PORT_CANDIDATES) {
    if (await probe(port)) return port;
  }
  return undefined;
}

const probePort = (port: number) =>
  new Promise<boolean>((resolve) => {
    const server = createServer();
    server.once("error", () => resolve(false));
    server.listen(port, "127.0.0.1", () => server.close(() => resolve(true)));
  });

const switchesIn = (text: string): [name: string, value?: string][] =>
  text
    .split(/\s+/)
    .map((piece) => piece.replace(/^--/, ""))
    .filter(Boolean)
    .map((piece) => {
      const at = piece.indexOf("=");
      return at > 0 ? [piece.slice(0, at), piece.slice(at + 1)] : [piece];
    });
