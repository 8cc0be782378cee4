// Starts everything that a chat needs on this computer, and ends it again.
import { once } from "node:events";
import { existsSync } from "node:fs";
import { cp, mkdir } from "node:fs/promises";
import { createServer } from "node:net";
import { join } from "node:path";
import { newSecret } from "@ombrelay/foundation/values/secrets";
import { type Cloud, startCloud } from "cloud-stand-in";
import { type LocalServer, startLocalServer } from "./local-server.ts";
import { HELP, Problem, readOptions, type StartOptions } from "./options.ts";
import { passOnQuestions } from "./questions.ts";
import { createTerminal } from "./terminal.ts";
import { createWindow, WriteDenied } from "./window.ts";

const ROOT = join(import.meta.dirname, "..", "..");
const EXAMPLE = join(import.meta.dirname, "example");
const TELL_EVERY_MS = 2000;

const REFUSED = `
  read ../diary/today.md   (refused: it belongs to another project)`;
const whatToTry = (isExample: boolean) => `Send a prompt there, for example:
  write a haiku to poem.txt, then list the files${isExample ? REFUSED : ""}
Then reload the page: the chat is still there. What the agent needs your yes for, it asks here.
Ctrl-C here ends everything.`;

let cloud: Cloud | undefined;
let server: LocalServer | undefined;
const quitting = new AbortController();

process.on("SIGINT", () => {
  if (!quitting.signal.aborted) return void quit(0);
  server?.kill();
  process.exit(130);
});
for (const signal of ["SIGTERM", "SIGHUP"] as const) process.on(signal, () => quit(0));

try {
  const options = readOptions(process.argv.slice(2), process.env, ROOT);
  if (options) await start(options);
  else console.log(HELP);
} catch (error) {
  // What fails because everything is ending is no news.
  if (!quitting.signal.aborted) {
    console.error(error instanceof Problem ? error.message : error);
    await quit(1);
  }
}

async function quit(code: number) {
  if (quitting.signal.aborted) return;
  quitting.abort();
  await server?.stop();
  await cloud?.stop();
  process.exit(code);
}

async function start({ workspace, approval, port, data, model }: StartOptions) {
  await checkPort(port);
  cloud = await startCloud({ otherModel: model, pauseMs: 15 });
  if (model) await telling("Waiting for the model's first answer", checkModel(cloud));

  await mkdir(data, { recursive: true });
  const secrets = { token: newSecret(), hostToken: newSecret(), memberKey: newSecret() };
  server = startLocalServer({
    data,
    modelApi: cloud.modelApi,
    settings: {
      ...secrets,
      ...(workspace ? { workspace } : await exampleIn(data)),
      port,
      approvalMode: approval,
      engine: join(ROOT, "node_modules", ".bin", "opencode-stand-in"),
      accessToken: cloud.accessToken,
    },
  });
  const ready = server.ready();
  const { url, workspaceId } = await telling("Starting the server and its engine", ready);
  server.ended.then(async () => {
    if (!quitting.signal.aborted) {
      console.error(`The local server has ended. ${data}/server.log tells why.`);
    }
    await quit(1);
  });

  const window = createWindow({ url, ...secrets });
  passOnQuestions({ window, terminal: createTerminal(process) }, quitting.signal);
  console.log(`Open ${url}/ui#token=${await window.issuePageToken()}\n`);
  if (approval === "manual") {
    console.log(`The app asks there to choose its organisation. On the first start it has no model until then.
Under "Config", press "Refresh approvals", then "Allow".\n`);
  }
  const { organizationId } = cloud;
  if (!(await isAllowed(() => window.chooseOrganisation(organizationId)))) {
    return console.log(
      "Denied. If this was the first start, the chat has no model. The next one asks again.",
    );
  }
  await window.offerModels(workspaceId);
  console.log(whatToTry(workspace === undefined));
}

/** Asks again for as long as nobody answers. */
async function isAllowed(ask: () => Promise<void>): Promise<boolean> {
  for (;;) {
    try {
      await ask();
      return true;
    } catch (error) {
      if (!(error instanceof WriteDenied)) throw error;
      if (!error.isTimeout) return false;
    }
  }
}

/** The server itself would take another port without a word. */
async function checkPort(port: number) {
  const probe = createServer().listen(port, "127.0.0.1");
  await once(probe, "listening").catch(({ code }: NodeJS.ErrnoException) => {
    const why = code === "EADDRINUSE" ? "is in use" : `can't be taken (${code})`;
    throw new Problem(
      `Port ${port} ${why}. End what runs there, or choose another one: npm start -- --port 0`,
    );
  });
  probe.close();
  await once(probe, "close");
}

/** One short call, so that a wrong key shows now and not in the chat. */
async function checkModel({ modelApi, accessToken }: Cloud) {
  const headers = { authorization: `Bearer ${accessToken}`, "content-type": "application/json" };
  const list = await fetch(`${modelApi}/models`, { headers });
  const { data } = (await list.json()) as { data: { id: string }[] };
  const messages = [{ role: "user", content: "Say yes." }];
  const body = JSON.stringify({ model: data[0]?.id, messages });
  const answer = await fetch(`${modelApi}/chat/completions`, { method: "POST", headers, body });
  if (answer.ok) return;
  const text = await answer.text();
  const said = /"message":\s*("(?:[^"\\]|\\.)*")/.exec(text)?.[1];
  const what = said ? JSON.parse(said) : `The model answers ${answer.status}: ${text}`;
  const settings = "STAND_IN_MODEL_URL, STAND_IN_MODEL and STAND_IN_MODEL_KEY";
  throw new Problem(`${what}\nThe settings ${settings} say which model answers.`);
}

/** A folder to try the agent on, and one of another project. What the chats changed there stays. */
async function exampleIn(data: string) {
  const place = async (name: string) => {
    const folder = join(data, "example", name);
    if (!existsSync(folder)) await cp(join(EXAMPLE, name), folder, { recursive: true });
    return folder;
  };
  return { workspace: await place("garden"), otherWorkspaces: [await place("diary")] };
}

/** Tells what takes long, again and again. */
async function telling<Result>(what: string, work: Promise<Result>) {
  const began = Date.now();
  const timer = setInterval(() => {
    console.log(`${what}: ${Math.round((Date.now() - began) / 1000)} s ...`);
  }, TELL_EVERY_MS);
  return work.finally(() => clearInterval(timer));
}
