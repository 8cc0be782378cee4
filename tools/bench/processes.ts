// Everything that is measured runs as a process of its own, and ends with the bench.
import { type ChildProcess, fork, type StdioOptions, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, realpath, rm } from "node:fs/promises";
import { get } from "node:http";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as after } from "node:timers/promises";

const SERVER = join(import.meta.dirname, "../../dist/ombrelay-server.mjs");
export const TOKEN = "bench-token";

const running = new Set<ChildProcess>();
process.once("exit", () => {
  for (const child of running) child.kill("SIGKILL");
});

function kept(child: ChildProcess) {
  running.add(child);
  const gone = once(child, "exit").finally(() => running.delete(child));
  return {
    child,
    async [Symbol.asyncDispose]() {
      child.kill();
      const insist = setTimeout(() => child.kill("SIGKILL"), 5000);
      await gone.finally(() => clearTimeout(insist));
    },
  };
}

/** One of the programs beside this file. When it is ready it sends its port, or its result. */
export async function startProgram<Sent = number>(name: string, ...args: (string | number)[]) {
  const file = join(import.meta.dirname, "programs", `${name}.ts`);
  const program = kept(fork(file, args.map(String), { execArgv: ["--no-warnings"] }));
  const [sent] = await Promise.race([
    once(program.child, "message"),
    once(program.child, "exit").then(() => Promise.reject(new Error(`${name} ended early`))),
  ]);
  return { ...program, sent: sent as Sent };
}

/** A folder for one row, until it is done. */
export async function makeFolder() {
  const path = await realpath(await mkdtemp(join(tmpdir(), "bench-")));
  const remove = () => rm(path, { recursive: true, maxRetries: 5 });
  return { path, [Symbol.asyncDispose]: remove };
}

async function freePort(): Promise<number> {
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const address = server.address();
  server.close();
  await once(server, "close");
  return typeof address === "object" && address ? address.port : 0;
}

const START_LIMIT_MS = 20_000;

export type Program = Awaited<ReturnType<typeof startNode>>;

/** Starts a server that needs no compiling, and waits until it answers "GET /health". */
async function startNode(args: (port: number) => string[], env: NodeJS.ProcessEnv = {}) {
  const port = await freePort();
  const stdio: StdioOptions = ["ignore", "ignore", "inherit", "ipc"];
  const began = performance.now();
  const program = kept(
    spawn(process.execPath, args(port), { stdio, env: { ...process.env, ...env } }),
  );
  while (!(await isHealthy(port))) {
    const isLate = performance.now() - began > START_LIMIT_MS;
    if (isLate || program.child.exitCode !== null) throw new Error(`Not started: ${args(port)}`);
    await after(1);
  }
  return { ...program, port, startMs: performance.now() - began };
}

const isHealthy = (port: number): Promise<boolean> =>
  new Promise((answered) => {
    const request = get({ port, host: "127.0.0.1", path: "/health", agent: false }, (response) => {
      response.resume().once("end", () => answered(response.statusCode === 200));
    });
    request.once("error", () => answered(false));
  });

/** Loaded into a program, it reports that program's memory in bytes. */
const TELL_MEMORY = `data:text/javascript,${encodeURIComponent(`
  process.on("message", (asked) => {
    if (asked === "in use") gc({ type: "major", execution: "sync", flavor: "last-resort" });
    process.send(process.memoryUsage().rss);
  });
`)}`;

/** In MB: as the system sees it, or what is in use once all garbage is gone. */
export async function memoryOf(
  { child }: Pick<Program, "child">,
  asked: "in all" | "in use",
): Promise<number> {
  child.send(asked);
  const [bytes] = await once(child, "message");
  return bytes / 1024 / 1024;
}

const before = (isTellingMemory: boolean) =>
  isTellingMemory ? ["--expose-gc", "--import", TELL_MEMORY] : [];

/** The built server, with one project. `options` are its command-line options. */
export const startShipped = (folder: string, options: string[] = [], isTellingMemory = false) =>
  startNode(
    (port) => [
      ...before(isTellingMemory),
      SERVER,
      ...["--port", String(port), "--token", TOKEN, "--workspace", folder, ...options],
    ],
    {
      OMBRELAY_MACHINE_ROOT: join(folder, "machine"),
      OMBRELAY_CONTENT_ROOT: join(folder, "content"),
    },
  );

/** Options with which the server takes an engine that runs already. */
export const beforeEngine = (port: number) => ["--opencode-base-url", `http://127.0.0.1:${port}`];

const EMPTY_SERVER = `require("node:http")
  .createServer((request, response) => response.end("{}"))
  .listen(Number(process.argv[1]), "127.0.0.1")`;

export const startEmpty = (isTellingMemory = false) =>
  startNode((port) => [...before(isTellingMemory), "--eval", EMPTY_SERVER, String(port)]);

const USUAL_PROXY = join(import.meta.dirname, "programs/usual-proxy.mjs");

export const startUsualProxy = (upstream: number, isTellingMemory = false) =>
  startNode((port) => [...before(isTellingMemory), USUAL_PROXY, String(upstream), String(port)]);
