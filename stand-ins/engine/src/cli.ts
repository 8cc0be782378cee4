/** The command `opencode-stand-in serve`. */
import { setGlobalProxyFromEnv } from "node:http";
import { resolve } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { parseArgs } from "node:util";
import { createEngine } from "./engine.ts";
import { readFaults } from "./faults.ts";

const USAGE = `opencode-stand-in serve [--hostname 127.0.0.1] [--port 0] [--cors ORIGIN]

Takes the agent engine's place. OPENCODE_SERVER_PASSWORD (and OPENCODE_SERVER_USERNAME, else
"opencode") are the credentials that every request must carry. OPENCODE_CONFIG names the
configuration file. STAND_IN_FAULTS makes it misbehave: see src/faults.ts.`;

/** How long a stop may take before the process ends anyway. */
const STOP_LIMIT_MS = 900;

/**
 * Checks its input before it starts anything, then prints the ready line only once the engine
 * listens, because whoever started the process reads the address from it. A missing or empty
 * password ends the start.
 */
async function serve(args: string[]) {
  const { values, positionals } = parseArgs({
    args,
    allowPositionals: true,
    options: {
      hostname: { type: "string", default: "127.0.0.1" },
      port: { type: "string", default: "0" },
      cors: { type: "string", multiple: true, default: [] },
      help: { type: "boolean", short: "h", default: false },
    },
  });
  if (values.help) return void console.log(USAGE);
  if (positionals.join(" ") !== "serve") throw new Error(USAGE);
  const { env: environment } = process;
  const password = environment.OPENCODE_SERVER_PASSWORD;
  if (!password)
    throw new Error("Set OPENCODE_SERVER_PASSWORD: the engine runs commands for whoever knows it.");

  const { faults, unknown } = readFaults(environment.STAND_IN_FAULTS);
  if (unknown.length > 0) console.error(`Faults the engine doesn't have: ${unknown.join(", ")}`);
  setGlobalProxyFromEnv(environment);
  // An empty name counts as unset here, which ?? would not do.
  const username = environment.OPENCODE_SERVER_USERNAME || "opencode";
  const engine = createEngine({
    environment,
    workingFolder: process.cwd(),
    credentials: { username, password },
    cors: values.cors,
    faults,
  });

  let isStopping = false;
  // Shared by both signals. Having a handler replaces Node's default of ending the process, so
  // with "ignore-stop" the signal has no effect. A second signal during a stop changes nothing.
  async function stop() {
    if (faults["ignore-stop"] || isStopping) return;
    isStopping = true;
    // Whichever comes first, the engine's stop or the limit, leads to exit code 0. A stop that
    // fails is logged and ends the same way.
    await Promise.race([engine.stop(), pause(STOP_LIMIT_MS)]).catch(console.error);
    process.exit(0);
  }
  // A plugin's unhandled rejection must not end everybody's sessions.
  process.on("unhandledRejection", (error) => console.error("Nobody handled this:", error));
  process.on("SIGTERM", stop);
  process.on("SIGINT", stop);

  const address = await engine.listen(Number(values.port), values.hostname);
  // The engine does listen by now; only the line that tells of it is held back.
  if (faults["never-ready"]) return;
  console.log(`opencode server listening on ${faults["no-address"] ? "a port" : address}`);
  // Compared with undefined so that 0 counts too, as a crash right after the ready line.
  if (faults["crash-after"] !== undefined) {
    await pause(faults["crash-after"]);
    console.error("Crashing, as STAND_IN_FAULTS asks.");
    process.exit(1);
  }
}

/** With this variable set the engine is a plain script runner: plugins start children that way. */
function runScript([script = "", ...args]: string[]) {
  const file = resolve(script);
  // The script sees its arguments where a directly started one would: given "a.mjs x", argv
  // becomes the Node path, the full path of a.mjs, and "x". This must precede the import, which
  // runs the script.
  process.argv = [process.execPath, file, ...args];
  return import(pathToFileURL(file).href);
}

const args = process.argv.slice(2);
try {
  await (process.env.BUN_BE_BUN ? runScript(args) : serve(args));
} catch (error) {
  // Serving prints just the message, such as the usage text. A script's error is printed whole,
  // with its stack.
  console.error(error instanceof Error && !process.env.BUN_BE_BUN ? error.message : error);
  process.exit(1);
}
