// Starts and stops one headless Chromium. It also ends by itself when its pipe closes, so none
// outlives the app, however the app ends.
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { mkdirSync } from "node:fs";
import type { Readable, Writable } from "node:stream";
import { patient } from "../patience.ts";
import { createConnection } from "./connection.ts";
import type { ChromiumProgram } from "./find.ts";

const STOP_GRACE_MS = 3000;

const SWITCHES = [
  "--headless",
  "--remote-debugging-pipe",
  "--no-startup-window",
  "--no-first-run",
  "--site-per-process",
  "--disable-popup-blocking",
  "--disable-background-networking",
  // Chromium must never ask the machine's real keychain.
  "--password-store=basic",
  "--use-mock-keychain",
  // The real runtime lets a file: page load modules and has neither of these two features.
  "--allow-file-access-from-files",
  "--disable-features=BackForwardCache,LocalNetworkAccessChecks",
  // Containers give /dev/shm too little room for a page's pictures.
  "--disable-dev-shm-usage",
  // The viewer sends each step of a wheel; animating it again would only add delay.
  "--disable-smooth-scrolling",
  // Without this a headless page believes that it has no mouse, and shows no hover styles.
  "--blink-settings=primaryHoverType=2,availableHoverTypes=2,primaryPointerType=4,availablePointerTypes=4",
];

export type ChromiumOptions = {
  program: ChromiumProgram;
  profile: string;
  switches: string[];
  debugging: boolean;
};

/** Without its sandbox Chromium only starts when told so. */
function canSandbox(): boolean {
  if (process.getuid?.() === 0) return false;
  // On Linux it needs a user namespace, which most containers and some distributions refuse.
  const namespace = ["--user", "--map-root-user", "true"];
  return process.platform !== "linux" || spawnSync("unshare", namespace).status === 0;
}

export function spawnChromium({ program, profile, switches, debugging }: ChromiumOptions) {
  mkdirSync(profile, { recursive: true });
  const args = [
    ...switches,
    ...SWITCHES,
    `--user-data-dir=${profile}`,
    ...(debugging ? ["--remote-debugging-port=0"] : []),
    ...(canSandbox() ? [] : ["--no-sandbox"]),
  ];
  const child = spawn(program.path, args, {
    env: { ...process.env, ...program.environment },
    stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
    // In a group of its own, Ctrl-C doesn't end it before the app has quit in order.
    detached: process.platform !== "win32",
  });
  const connection = createConnection(child.stdio[3] as Writable, child.stdio[4] as Readable);
  const debuggingAddress = Promise.withResolvers<string | undefined>();
  if (!debugging) debuggingAddress.resolve(undefined);

  let lastOutput = "";
  child.stderr!.on("data", (chunk) => {
    lastOutput = (lastOutput + chunk).slice(-2000);
    const host = /DevTools listening on ws:\/\/([^/]+)\//.exec(lastOutput)?.[1];
    if (host) debuggingAddress.resolve(`http://${host}`);
  });
  const ended = once(child, "exit").then(
    ([code, signal]) => (signal ? `signal ${signal}` : `exit code ${code}\n${lastOutput}`.trim()),
    (error: Error) => error.message,
  );

  return {
    pid: child.pid,
    connection,
    debuggingAddress: debuggingAddress.promise,
    /** Resolves with how Chromium ended. */
    ended,
    async stop() {
      // An orderly close writes cookies and storage to disk. It ends before it can answer.
      connection.browser.send("Browser.close").catch(() => {});
      const insist = setTimeout(() => child.kill("SIGKILL"), patient(STOP_GRACE_MS));
      await ended.finally(() => clearTimeout(insist));
    },
  };
}
