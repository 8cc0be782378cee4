/*
 * Lists tools from real child processes and loopback HTTP servers, so that spawning, transports
 * and caching run without stubs. A started program connects back to a TCP server of its test: the
 * accepted sockets count the starts, and their closing shows that the program is gone. Time moves
 * by hand, through `now` for the age of a cached listing and through a mocked setTimeout for the
 * time limits. The cache and changes to process.env outlive a test, so entries are kept apart by
 * what they contain, mostly a port.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { mkdtemp, rm, symlink, writeFile } from "node:fs/promises";
import { createServer as createHttpServer, type ServerResponse } from "node:http";
import { type AddressInfo, createServer, type Server, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { json } from "node:stream/consumers";
import { type TestContext, test } from "node:test";
import { fileURLToPath, pathToFileURL } from "node:url";
import { knownMcpServerTools, listMcpServerTools } from "./tool-list.ts";

/**
 * Port 0 lets the system pick a free port, which address() can only tell once the server is
 * listening.
 */
async function listen(t: TestContext, server: Server) {
  t.after(() => server.close());
  await once(server.listen(0, "127.0.0.1"), "listening");
  return (server.address() as AddressInfo).port;
}

/**
 * A local server's entry, and for each start a promise that its last process has exited. `runner` is a
 * package runner's name.
 */
async function localServer(t: TestContext, answers: string, runner?: string) {
  // Filled as programs connect, so a test reads it only after a listing has settled or a
  // connection was seen.
  const ends: Promise<unknown>[] = [];
  const watcher = createServer((helper: Socket) => {
    // Unread data would keep the socket from reaching its end, and "close" would not come.
    helper.on("error", () => {}).resume();
    ends.push(once(helper, "close"));
  });
  const program = fileURLToPath(new URL("./testing/local-server.ts", import.meta.url));
  // The port is part of the entry, and so of the cache key, which ties a cached listing to this
  // watcher.
  const environment = { PORT: `${await listen(t, watcher)}`, ANSWERS: answers };
  let command = process.execPath;
  // The link bears the runner's name but leads to Node, so the command looks like a package
  // runner's while nothing is downloaded.
  if (runner) {
    const folder = await mkdtemp(join(tmpdir(), "runner-"));
    t.after(() => rm(folder, { recursive: true }));
    command = join(folder, runner);
    await symlink(process.execPath, command);
  }
  return {
    entry: { type: "local", command: [command, program], environment },
    ends,
    watcher,
  };
}

const MINUTE = 60_000;
const TOOLS = [
  { name: "get.file", title: "Get" },
  { name: "list", title: null },
];

test("a local server is started once in five minutes, and is gone with its answer", async (t) => {
  const { entry, ends } = await localServer(t, "tools");
  // Both calls are made before either answer is in, so the second gets the first one's pending
  // promise: 240,000 ms is less than the 300,000 ms a listing is kept.
  const both = [0, 4 * MINUTE].map((now) => listMcpServerTools(entry, { now }));
  assert.deepEqual(await Promise.all(both), [TOOLS, TOOLS]);
  await Promise.all(ends);
  assert.equal(ends.length, 1);
  // The age counts from the first ask at 0, since a cache hit doesn't renew it. At exactly 300,000
  // ms the listing is no longer fresh, and a second process starts.
  assert.deepEqual(await listMcpServerTools(entry, { now: 5 * MINUTE }), TOOLS);
  await Promise.all(ends);
  assert.equal(ends.length, 2);
});

test("a local server doesn't see the token of the one that asks", async (t) => {
  process.env.OMBRELAY_TOKEN = "secret";
  const { entry } = await localServer(t, "token");
  // The expected name stops at the colon, so a value behind it would fail the comparison.
  assert.deepEqual(await listMcpServerTools(entry), [{ name: "token:", title: null }]);
});

for (const { answers, message } of [
  { answers: "error", message: "The server gave no list of tools." },
  { answers: "exit", message: "The server ended before it answered." },
  { answers: "endless", message: "The server's answer is too long." },
]) {
  test(`a local server's "${answers}" is a failure that leaves nothing running`, async (t) => {
    // This clock is never ticked, so the 15-second limit can't be what rejects; the failure has to
    // come from the server's behaviour.
    t.mock.timers.enable({ apis: ["setTimeout"] });
    const { entry, ends } = await localServer(t, answers);
    await assert.rejects(listMcpServerTools(entry), { message });
    // The handler that drops a failed listing is attached before the caller gets the promise, so
    // the entry is already out of the cache here.
    await assert.rejects(listMcpServerTools(entry), { message }); // asked again, not remembered
    await Promise.all(ends);
    assert.equal(ends.length, 2);
  });
}

test("a server that npx installs for longer than 15 seconds isn't ended, nor installed twice, and its tools are there the next time", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { entry, ends, watcher } = await localServer(t, "late", "npx");
  // Waiting begins before the listing does, so the connection can't be missed.
  const connection = once(watcher, "connection");
  const listed = listMcpServerTools(entry);
  const [helper] = await connection;
  // The clock moves only after the program has connected, so the limit passes for a program that
  // is running. It rejects this caller's promise, while the cached one stays pending.
  t.mock.timers.tick(15_000);
  await assert.rejects(listed, { message: "The server did not answer." });
  assert.deepEqual(knownMcpServerTools(entry), []);
  // Lets the waiting program go on and answer.
  helper.write("installed");
  // `enabled` is left out of the cache key, so this call joins the pending listing instead of
  // starting a second installation.
  assert.deepEqual(await listMcpServerTools({ ...entry, enabled: true }), TOOLS);
  assert.deepEqual(knownMcpServerTools(entry), TOOLS);
  await Promise.all(ends);
  assert.equal(ends.length, 1);
});

// Without a runner the process is ended at the same 15 seconds at which the caller gives up. With
// uvx the caller's limit lies within the five minutes ticked, so it is the wait for `ends` that
// shows the process itself was ended.
for (const { runner, ms } of [{ ms: 15_000 }, { runner: "uvx", ms: 5 * MINUTE }]) {
  test(`a silent server ${runner ? `of ${runner} ` : ""}is ended after ${ms / 1000} seconds`, async (t) => {
    t.mock.timers.enable({ apis: ["setTimeout"] });
    const { entry, ends, watcher } = await localServer(t, "silence", runner);
    const helped = once(watcher, "connection");
    // The rejection is awaited from the start, so it has a handler when the tick causes it.
    const listed = assert.rejects(listMcpServerTools(entry));
    await helped;
    t.mock.timers.tick(ms);
    await listed;
    await Promise.all(ends);
  });
}

test("a command with a relative path is started in the project, or where the app is when that is away", async (t) => {
  const folder = await mkdtemp(join(tmpdir(), "project-"));
  t.after(() => rm(folder, { recursive: true }));
  const server = fileURLToPath(new URL("./testing/local-server.ts", import.meta.url));
  // The script only imports the real server by its absolute URL. "./notes.mjs" is found only if
  // the process starts in `folder`.
  await writeFile(join(folder, "notes.mjs"), `import ${JSON.stringify(pathToFileURL(server))};`);
  const { entry } = await localServer(t, "tools");
  const relative = { ...entry, command: [process.execPath, "./notes.mjs"] };
  assert.deepEqual(await listMcpServerTools(relative, { folder }), TOOLS);
  // The folder isn't part of the cache key, but the command differs from the one above, so this is
  // a new start. stat fails for "gone", and the program starts without a folder of its own.
  assert.deepEqual(await listMcpServerTools(entry, { folder: join(folder, "gone") }), TOOLS);
});

test("a program that can't be started is a failure", async () => {
  const list = (command: unknown) => listMcpServerTools({ type: "local", command });
  // Here the error of Node's spawn reaches the caller unchanged, whereas a command that isn't text
  // is turned down with a message of the listing's own.
  await assert.rejects(list(["no-such-program"]), { message: /^spawn no-such-program/ });
  await assert.rejects(list([7]), { message: "The server has no command." });
});

/**
 * What one request carried; a header that wasn't sent is undefined.
 */
type Asked = { method: string; session: string | undefined; key: string | undefined };

/** A remote server that responds to the request for its tools with `answer`. */
async function remoteServer(t: TestContext, answer: (response: ServerResponse) => void) {
  const asked: Asked[] = [];
  const server = createHttpServer(async (request, response) => {
    const { "mcp-session-id": session, "x-key": key } = request.headers;
    // A DELETE comes without a body, which json() would fail to parse, so it is handled first.
    if (request.method === "DELETE") {
      asked.push({ method: "DELETE", session: session?.toString(), key: key?.toString() });
      return void response.end();
    }
    const { method } = (await json(request)) as { method: string };
    asked.push({ method, session: session?.toString(), key: key?.toString() });
    if (method === "tools/list") answer(response);
    else if (method === "initialize") response.setHeader("mcp-session-id", "s1").end("{}");
    else response.writeHead(202).end();
  });
  const url = `http://127.0.0.1:${await listen(t, server)}/mcp`;
  const others = { OMBRELAY_TOKEN: "secret", OTHER_API_KEY: "of another tool" };
  Object.assign(process.env, { NOTES_KEY: "k", ...others });
  // Only the first reference may be filled in. The other two variables are set but must become
  // empty text, so the header arrives as "k". The number in `odd` must not make the request fail.
  const headers = { "x-key": "{env:NOTES_KEY}{env:OMBRELAY_TOKEN}{env:OTHER_API_KEY}", odd: 1 };
  return { entry: { type: "remote", url, headers }, asked };
}

test("a remote server is asked in one session, with the entry's own headers and the variables in them", async (t) => {
  const { entry, asked } = await remoteServer(t, (response) => {
    // The first message has a result without tools and must be passed over. The two also differ in
    // form: the second has no event line and no space after "data:", which event streams allow.
    const [early, late] = [{ result: {} }, { result: { tools: [{ name: "list" }] } }];
    response.setHeader("content-type", "text/event-stream; charset=utf-8");
    response.end(
      `event: message\ndata: ${JSON.stringify(early)}\n\ndata:${JSON.stringify(late)}\n\n`,
    );
  });
  assert.deepEqual(await listMcpServerTools(entry), [{ name: "list", title: null }]);
  // The listing may settle before its DELETE arrives, so this yields to the event loop until all
  // four requests are in.
  while (asked.length < 4) await new Promise(setImmediate);
  assert.deepEqual(asked, [
    { method: "initialize", session: undefined, key: "k" },
    { method: "notifications/initialized", session: "s1", key: "k" },
    { method: "tools/list", session: "s1", key: "k" },
    { method: "DELETE", session: "s1", key: "k" },
  ]);
});

test("a remote server of the older transport is asked over its event stream, unless that leads elsewhere", async (t) => {
  const asked: unknown[] = [];
  let inbox = "/inbox?session=1";
  let stream: ServerResponse | undefined;
  const server = createHttpServer(async (request, response) => {
    // Refusing the POST makes the client fall back to a GET, whose stream first names the address
    // for messages and later carries the answers.
    if (request.url === "/sse" && request.method === "POST")
      return void response.writeHead(405).end();
    if (request.url === "/sse") {
      stream = response.writeHead(200, { "content-type": "text/event-stream" });
      return void stream.write(`event: endpoint\ndata: ${inbox}\n\n`);
    }
    const { id, method } = (await json(request)) as { id?: number; method: string };
    asked.push([method, request.headers["x-key"]]);
    response.writeHead(202).end();
    const result = method === "tools/list" ? { tools: [{ name: "list" }] } : {};
    // A notification has no id and gets no answer.
    if (id) stream?.write(`event: message\ndata: ${JSON.stringify({ id, result })}\n\n`);
  });
  const port = await listen(t, server);
  // The event stream is never ended by this server, so its connection has to be cut for close() to
  // finish.
  t.after(() => server.closeAllConnections());
  const entry = { type: "remote", url: `http://127.0.0.1:${port}/sse`, headers: { "X-Key": "k" } };
  assert.deepEqual(await listMcpServerTools(entry), [{ name: "list", title: null }]);
  const methods = ["initialize", "notifications/initialized", "tools/list"];
  // splice also empties the list, so the last assertion sees only what the second listing sent.
  assert.deepEqual(
    asked.splice(0),
    methods.map((method) => [method, "k"]),
  );
  // The same server under another host name, hence another origin: a message sent there would
  // still be recorded in `asked`.
  inbox = `http://localhost:${port}/inbox`;
  // `oauth` changes the cache key; with the same entry the earlier listing would be returned
  // without a request.
  await assert.rejects(listMcpServerTools({ ...entry, oauth: false }), /answered 405/);
  assert.deepEqual(asked, []);
});

// In order: a refused status, valid JSON that holds no tools, a body that isn't JSON, and 17 MiB
// of spaces, which must fail for its length.
for (const { answer, failure } of [
  { answer: (to) => to.writeHead(401).end("{}"), failure: /^The server answered 401\.$/ },
  { answer: (to) => to.end("null"), failure: /^The server gave no list of tools\.$/ },
  { answer: (to) => to.end("<html>"), failure: /JSON/ },
  { answer: (to) => to.end(" ".repeat(17 * 2 ** 20)), failure: /too long/ },
] satisfies { answer: (to: ServerResponse) => void; failure: RegExp }[]) {
  test(`a remote server's answer can fail with ${failure}`, async (t) => {
    t.mock.timers.enable({ apis: ["setTimeout"] });
    const { entry } = await remoteServer(t, answer);
    await assert.rejects(listMcpServerTools(entry), { message: failure });
  });
}
