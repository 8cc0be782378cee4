// What the command line and the environment ask of a start.
import { statSync } from "node:fs";
import { join, resolve } from "node:path";
import { parseArgs } from "node:util";
import {
  type Environment,
  environmentValue,
} from "@ombrelay/foundation/process/environment-values";
import { readOtherModel, UsageError } from "cloud-stand-in";

/** Something that the person at the terminal can mend; its message says how. */
export class Problem extends Error {}

export const HELP = `npm start [-- OPTIONS]

Starts the local server with an agent on this computer, and prints the address of its page.
  --workspace DIR      a folder of your own in place of the example
  --approval MODE      "manual" asks you on the page before a setting changes; "auto", the default, doesn't
  --port NUMBER        the page's port (8787); 0 takes any free one
  --data DIR           where chats, settings and the example are kept (.data)

A small model with a few rules answers. For a real one, name any OpenAI-compatible address:
  STAND_IN_MODEL_URL, STAND_IN_MODEL, STAND_IN_MODEL_KEY (where it needs one)`;

export type StartOptions = NonNullable<ReturnType<typeof readOptions>>;

/** Nothing when only the help is asked for. */
export function readOptions(args: string[], env: Environment, root: string) {
  const { values } = parse(args);
  if (values.help) return undefined;

  // npm changes into the repository's folder first.
  const place = (path: string) => resolve(environmentValue(env, "INIT_CWD") ?? ".", path);
  const workspace = values.workspace === undefined ? undefined : place(values.workspace);
  if (workspace && !statSync(workspace, { throwIfNoEntry: false })?.isDirectory()) {
    throw new Problem(`There is no folder ${workspace}. Name one that exists after --workspace.`);
  }
  const approval = (["auto", "manual"] as const).find((mode) => mode === values.approval);
  if (!approval) {
    throw new Problem(`--approval takes "auto" or "manual", not "${values.approval}".`);
  }
  const { port } = values;
  if (!/^\d{1,5}$/.test(port) || Number(port) > 65_535) {
    throw new Problem(`--port takes a number from 0 to 65535, not "${port}".`);
  }
  return {
    workspace,
    approval,
    port: Number(port),
    data: values.data === undefined ? join(root, ".data") : place(values.data),
    model: readModel(env),
  };
}

function parse(args: string[]) {
  try {
    return parseArgs({
      args,
      options: {
        workspace: { type: "string" },
        approval: { type: "string", default: "auto" },
        port: { type: "string", default: "8787" },
        data: { type: "string" },
        help: { type: "boolean", short: "h", default: false },
      },
    });
  } catch (error) {
    throw new Problem(`${(error as Error).message}\nSee npm start -- --help.`);
  }
}

/** The real model that answers in place of the rules. */
function readModel(env: Environment) {
  try {
    return readOtherModel(env);
  } catch (error) {
    if (error instanceof UsageError) throw new Problem(error.message);
    throw error;
  }
}
