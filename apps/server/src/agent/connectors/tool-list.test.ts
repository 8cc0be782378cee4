import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer as createHttpServer, type ServerResponse } from "node:http";
import { type AddressInfo, createServer, type Server, type Socket } from "node:net";
import { json } from "node:stream/consumers";
import { type TestContext, test } from "node:test";
import { fileURLToPath } from "node:url";
import { listMcpServerTools } from "./tool-list.ts";

async function listen(t: TestContext, server: Server) {
  t.after(() => server.close());
  await once(server.listen(0, "127.0.0.1"), "listening");
  return (server.address() as AddressInfo).port;
}

/** A local server's entry, and for each start a promise that its last process has exited. */
async function localServer(t: TestContext, answers: string) {
  const ends: Promise<unknown>[] = [];
  const watcher = createServer((helper: Socket) => {
    helper.on("error", () => {}).resume();
    ends.push(once(helper, "close"));
  });
  const program = fileURLToPath(new URL("./testing/local-server.ts", import.meta.url));
  const environment = { PORT: `${await listen(t, watcher)}`, ANSWERS: answers };
  return {
    entry: { type: "local", command: [process.execPath, program], environment },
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
  const both = [listMcpServerTools(entry, 0), listMcpServerTools(entry, 4 * MINUTE)];
  assert.deepEqual(await Promise.all(both), [TOOLS, TOOLS]);
  await Promise.all(ends);
  assert.equal(ends.length, 1);
  assert.deepEqual(await listMcpServerTools(entry, 5 * MINUTE), TOOLS);
  await Promise.all(ends);
  assert.equal(ends.length, 2);
});

test("a local server doesn't see the token of the one that asks", async (t) => {
  process.env.OMBRELAY_TOKEN = "secret";
  const { entry } = await localServer(t, "token");
  assert.deepEqual(await listMcpServerTools(entry), [{ name: "token:", title: null }]);
});

for (const { answers, message } of [
  { answers: "error", message: "The server gave no list of tools." },
  { answers: "exit", message: "The server ended before it answered." },
  { answers: "endless", message: "The server's answer is too long." },
]) {
  test(`a local server's "${answers}" is a failure that leaves nothing running`, async (t) => {
    t.mock.timers.enable({ apis: ["setTimeout"] });
    const { entry, ends } = await localServer(t, answers);
    await assert.rejects(listMcpServerTools(entry), { message });
    await assert.rejects(listMcpServerTools(entry), { message }); // asked again, not remembered
    await Promise.all(ends);
    assert.equal(ends.length, 2);
  });
}

test("a local server that takes longer than 15 seconds isn't ended, and its tools are there the next time", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { entry, ends, watcher } = await localServer(t, "late");
  const connection = once(watcher, "connection");
  const listed = listMcpServerTools(entry);
  const [helper] = await connection;
  t.mock.timers.tick(15_000);
  await assert.rejects(listed, { message: "The server did not answer." });
  helper.write("installed");
  assert.deepEqual(await listMcpServerTools(entry), TOOLS);
  await Promise.all(ends);
  assert.equal(ends.length, 1);
});

test("a local server that stays silent is ended after five minutes", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { entry, ends, watcher } = await localServer(t, "silence");
  const helped = once(watcher, "connection");
  const listed = assert.rejects(listMcpServerTools(entry));
  await helped;
  t.mock.timers.tick(5 * MINUTE);
  await listed;
  await Promise.all(ends);
});

test("a program that can't be started is a failure", async () => {
  const list = (command: unknown) => listMcpServerTools({ type: "local", command });
  await assert.rejects(list(["no-such-program"]), { message: /^spawn no-such-program/ });
  await assert.rejects(list([7]), { message: "The server has no command." });
});

type Asked = { method: string; session: string | undefined; key: string | undefined };

/** A remote server that responds to the request for its tools with `answer`. */
async function remoteServer(t: TestContext, answer: (response: ServerResponse) => void) {
  const asked: Asked[] = [];
  const server = createHttpServer(async (request, response) => {
    const { method } = (await json(request)) as { method: string };
    const { "mcp-session-id": session, "x-key": key } = request.headers;
    asked.push({ method, session: session?.toString(), key: key?.toString() });
    if (method === "tools/list") answer(response);
    else if (method === "initialize") response.setHeader("mcp-session-id", "s1").end("{}");
    else response.writeHead(202).end();
  });
  const url = `http://127.0.0.1:${await listen(t, server)}/mcp`;
  const others = { OMBRELAY_TOKEN: "secret", OTHER_API_KEY: "of another tool" };
  Object.assign(process.env, { NOTES_KEY: "k", ...others });
  const headers = { "x-key": "{env:NOTES_KEY}{env:OMBRELAY_TOKEN}{env:OTHER_API_KEY}", odd: 1 };
  return { entry: { type: "remote", url, headers }, asked };
}

test("a remote server is asked in one session, with the entry's own headers and the variables in them", async (t) => {
  const { entry, asked } = await remoteServer(t, (response) => {
    const [early, late] = [{ result: {} }, { result: { tools: [{ name: "list" }] } }];
    response.setHeader("content-type", "text/event-stream; charset=utf-8");
    response.end(
      `event: message\ndata: ${JSON.stringify(early)}\n\ndata:${JSON.stringify(late)}\n\n`,
    );
  });
  assert.deepEqual(await listMcpServerTools(entry), [{ name: "list", title: null }]);
  assert.deepEqual(asked, [
    { method: "initialize", session: undefined, key: "k" },
    { method: "notifications/initialized", session: "s1", key: "k" },
    { method: "tools/list", session: "s1", key: "k" },
  ]);
});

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
