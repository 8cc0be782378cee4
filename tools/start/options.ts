// What the command line and the environment ask of a start.
import { accessSync, constants, existsSync, realpathSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { parseArgs } from "node:util";
import {
  type Environment,
  environmentValue,
} from "@ombrelay/foundation/process/environment-values";
import { readOtherModel, readTokenSeconds, UsageError } from "cloud-stand-in";
import { ROOT } from "./places.ts";

/** Something that the person at the terminal can fix; its message says how. */
export class Problem extends Error {}

export const HELP = `npm start [-- OPTIONS [-- ARGUMENTS OF THE APP]]

Starts the app with its stand-ins, and prints the address at which a browser shows its windows.
  --workspace DIR   makes that folder a project, and selects it
  --data DIR        where everything is kept (.data, or ~/.plenvo-data where the sources belong to
                    another user); the app's home folder is DIR/home
  --port NUMBER     the viewer's port (8787, or a free one when that is taken)
  --signed-in       signs the member in, binds "org-example" and offers its models
  --headless        no viewer: a message box gets its cancel button, a picker is cancelled
  --packaged        makes a test build in the data folder and runs it as an installed app; the build's
                    variables count, such as DESKTOP_APP_IDENTITY=beta. Its update feed is the
                    folder "updates" in the data folder
  --electron        runs that build on Electron's own program, which is downloaded the first time
  --json            opens the windows' debugging port, and prints one line of JSON for programs

A small model with a few rules answers. For a real one, name any OpenAI-compatible address:
  STAND_IN_MODEL_URL, STAND_IN_MODEL, STAND_IN_MODEL_KEY (where it needs one)
STAND_IN_TOKEN_SECONDS says how long the access tokens of a sign-in live (3600).`;

/**
 * Derived from the result, so an option added to `parse` reaches everyone who takes a
 * `StartOptions`.
 */
export type StartOptions = ReturnType<typeof readOptions>;

/**
 * Only the part before the first `--` is parsed; the rest goes to the app untouched. From `--port
 * 0 -- --lang de`, `end` is 2, `parse` sees `--port 0` and `appArgs` becomes `--lang de`. A
 * mistake in any value throws a `Problem` before anything is started.
 */
export function readOptions(args: string[], env: Environment) {
  // Without a `--`, `end` is the full length, and the later slice from `end + 1` gives no
  // arguments for the app.
  const end = args.includes("--") ? args.indexOf("--") : args.length;
  const { values } = parse(args.slice(0, end));
  // npm changes into the repository's folder first.
  const place = (path: string) => resolve(environmentValue(env, "INIT_CWD") ?? ".", path);
  // The port is still text at this point, so `--port 0` counts as given. With several of these
  // options, the message names the first in this order.
  const needsStandIn = (["signed-in", "headless", "json", "port"] as const).find(
    (name) => values[name],
  );
  if (values.electron && needsStandIn) {
    throw new Problem(
      `--${needsStandIn} needs the stand-in runtime, so it can't go with --electron.`,
    );
  }
  // The order matters: the raw texts from `values` come first, and the checked paths and numbers
  // below replace them.
  return {
    ...values,
    packaged: values.packaged || values.electron,
    workspace: values.workspace === undefined ? undefined : readFolder(place(values.workspace)),
    data: values.data === undefined ? usualDataFolder() : place(values.data),
    port: values.port === undefined ? undefined : readPort(values.port),
    appArgs: args.slice(end + 1),
    ...readCloudSettings(env),
    env,
  };
}

/**
 * The root is a parameter so that a test can try it on a folder of its own.
 */
export function usualDataFolder(root = ROOT): string {
  const folder = join(root, ".data");
  try {
    // A `.data` that exists must be writable itself, whatever the root allows. Where there is none
    // yet, the root must be writable, because the folder will be created in it.
    accessSync(existsSync(folder) ? folder : root, constants.W_OK);
    return folder;
  } catch {
    return join(homedir(), ".plenvo-data");
  }
}

/**
 * `parseArgs` is strict by default: it throws on an unknown option, a missing value or a stray
 * word. Its message is kept, with a pointer to the help.
 */
function parse(args: string[]) {
  try {
    return parseArgs({
      args,
      options: {
        workspace: { type: "string" },
        data: { type: "string" },
        port: { type: "string" },
        "signed-in": { type: "boolean", default: false },
        headless: { type: "boolean", default: false },
        packaged: { type: "boolean", default: false },
        electron: { type: "boolean", default: false },
        json: { type: "boolean", default: false },
        help: { type: "boolean", short: "h", default: false },
      },
    });
  } catch (error) {
    throw new Problem(`${(error as Error).message}\nSee npm start -- --help.`);
  }
}

function readFolder(path: string) {
  // A missing path gives undefined instead of an exception, so it ends in the same message as a
  // path that leads to a file. Links are resolved, so the project is known by its real path.
  if (statSync(path, { throwIfNoEntry: false })?.isDirectory()) return realpathSync(path);
  throw new Problem(`There is no folder ${path}. Name one that exists after --workspace.`);
}

function readPort(text: string) {
  // The pattern comes first because `Number` alone would take "1e3", "0x50" or an empty text.
  // "65536" passes the pattern and fails the limit; "0" is valid.
  if (/^\d{1,5}$/.test(text) && Number(text) <= 65_535) return Number(text);
  throw new Problem(`--port takes a number from 0 to 65535, not "${text}".`);
}

/** `model` is the real model that answers in place of the rules. */
function readCloudSettings(env: Environment) {
  try {
    return { model: readOtherModel(env), tokenSeconds: readTokenSeconds(env) };
  } catch (error) {
    // Only a usage error is the person's to fix. Anything else keeps its type and its stack.
    if (error instanceof UsageError) throw new Problem(error.message);
    throw error;
  }
}
