// Starts everything that a chat needs on this computer, and ends it again.
import { once } from "node:events";
import { existsSync } from "node:fs";
import { cp, mkdir } from "node:fs/promises";
import { createServer } from "node:net";
import { join } from "node:path";
import { newSecret } from "@ombrelay/foundation/secrets";
import { type Cloud, startCloud } from "cloud-stand-in";
import { type LocalServer, startLocalServer } from "./local-server.ts";
import { HELP, Problem, readOptions, type StartOptions } from "./options.ts";
import { createWindow, Refused } from "./window.ts";

const ROOT = join(import.meta.dirname, "..", "..");
const EXAMPLE = join(import.meta.dirname, "example");
/** Nobody finds the question on the page in the usual half minute. */
const APPROVAL_TIMEOUT_MS = 120_000;

let cloud: Cloud | undefined;
let server: LocalServer | undefined;
let isQuitting = false;

process.on("SIGINT", () => {
  if (!isQuitting) return void quit(0);
  server?.kill();
  process.exit(130);
});
for (const signal of ["SIGTERM", "SIGHUP"] as const) process.on(signal, () => quit(0));

try {
  const options = readOptions(process.argv.slice(2), process.env, ROOT);
  if (options) await start(options);
  else console.log(HELP);
} catch (error) {
  // What fails because all is being ended is no news.
  if (!isQuitting) {
    console.error(error instanceof Problem ? error.message : error);
    await quit(1);
  }
}

async function quit(code: number) {
  if (isQuitting) return;
  isQuitting = true;
  await server?.stop();
  await cloud?.stop();
  process.exit(code);
}

async function start({ workspace, approval, port, data, model }: StartOptions) {
  await checkPort(port);
  await mkdir(data, { recursive: true });
  cloud = await startCloud({ otherModel: model, pauseMs: 15 });
  if (model) await waiting("for the model's first answer", checkModel(cloud));

  const secrets = { token: newSecret(), hostToken: newSecret(), memberKey: newSecret() };
  const userData = join(data, "app");
  const logFile = join(data, "server.log");
  server = startLocalServer({
    userData,
    modelApi: cloud.modelApi,
    logFile,
    settings: {
      ...secrets,
      workspace: workspace ?? (await exampleIn(data)),
      port,
      approvalMode: approval,
      approvalTimeoutMs: APPROVAL_TIMEOUT_MS,
      engine: join(ROOT, "node_modules", ".bin", "opencode-stand-in"),
      scratchRoot: join(userData, "agent", "scratch"),
      accessToken: cloud.accessToken,
    },
  });
  const { url, workspaceId } = await waiting("for the server and its engine", server.ready());
  server.ended.then(() => {
    if (isQuitting) return;
    console.error(`The local server has ended. Its log tells why: ${logFile}`);
    return quit(1);
  });

  const window = createWindow({ url, ...secrets });
}
