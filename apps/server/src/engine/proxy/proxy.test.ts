/*
 * Runs the proxy behind a real HTTP listener, between a client and an engine that records what it
 * was asked. The tests compare both ends: what reaches the engine, what comes back to the client,
 * and which route or error type was noted about the call. Many engine answers are functions that
 * hold, pack or break a response, so that a test decides when each side moves. The last tests
 * cover how mount paths are read and how a message outlives an engine that crashed.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { type IncomingMessage, type ServerResponse, request as send } from "node:http";
import { pipeline, Readable } from "node:stream";
import { json, text } from "node:stream/consumers";
import { type TestContext, test } from "node:test";
import { brotliCompressSync, createGzip } from "node:zlib";
import { silenceDrive } from "@ombrelay/foundation/testing/silent-drive";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { type ArtifactsPort, setArtifactsPort } from "../../core/desktop-slots/artifacts-port.ts";
import { isMemberRequest } from "../../core/desktop-slots/member-request.ts";
import { createEngineInstances } from "../../core/engine-client/instances.ts";
import { createMcpTries } from "../../core/engine-client/mcp-tries.ts";
import { startRecordingEngine } from "../../core/engine-client/testing/recording-engine.ts";
import { ApiError, type RequestCall } from "../../core/http/errors.ts";
import { serve } from "../../core/http/listener.ts";
import { writeRuntimeOpencodeConfig } from "../../core/state/engine-record.ts";
import { temporaryServer } from "../../core/state/testing/temporary-server.ts";
import { until } from "../../testing/until.ts";
import { createEngineReload } from "../hosting/reload.ts";
import { readEngineRequest } from "./engine-request.ts";
import { createPermissionAnswers } from "./permission-answers.ts";
import { parseWorkspaceMount, parseWorkspaceOpencodeMount, proxyOpencodeRequest } from "./proxy.ts";
import { createWaitingMessages } from "./waiting-messages.ts";

/** A listener that forwards everything to the engine at `baseUrl`, and what it noted of the call. */
async function startProxy(
  t: TestContext,
  baseUrl: string,
  managed: Partial<ServerConfig> = {},
  stopped?: AbortSignal,
) {
  // One object serves all requests of this listener, so a test reads what the latest call noted,
  // and what an earlier one noted can still be there.
  const call: RequestCall = {};
  // The percent sign and the space in the path are there on purpose: they show whether the folder
  // is encoded properly when it travels in a header.
  const workspace = {
    ...{ id: "ws_1", name: "Site", path: "/projects/50% off", preset: "starter" },
    ...{ workspaceType: "local", baseUrl, opencodeUsername: "me", opencodePassword: "secret" },
  };
  const engineInstances = createEngineInstances();
  const config = {
    workspaces: [workspace],
    engineInstances,
    mcpTries: createMcpTries(),
    ...managed,
  } as unknown as ServerConfig;
  const { port, stop } = await serve({
    hostname: "127.0.0.1",
    port: 0,
    async fetch(request) {
      call.route = "/opencode/*";
      try {
        const url = new URL(request.url);
        // The config keeps the original object, which the test also gets. A test that changes its
        // baseUrl during a request therefore doesn't change this copy, and the proxy can learn the
        // new address only from the config.
        const copy = { ...workspace }; // as a request resolves it
        return await proxyOpencodeRequest({
          ...{ config, request, url, workspace: copy, call, stopped },
          asked: readEngineRequest(request.method, url.pathname, isMemberRequest(request)),
          permissions: createPermissionAnswers(async () => false),
        });
      } catch (error) {
        // Turns a refusal into its status with the bare code as body, which is what tests compare,
        // such as 409 and folder_busy. Any other error becomes an empty 500.
        const isRefusal = error instanceof ApiError;
        return new Response(isRefusal ? error.code : "", {
          status: isRefusal ? error.status : 500,
        });
      }
    },
  });
  t.after(stop);
  return { call, workspace, address: `http://127.0.0.1:${port}/opencode` };
}

test("What a window asks of every project reaches the engine only where something was done", async (t) => {
  const status = { ses_1: { type: "busy" } };
  const engine = await startRecordingEngine(t, { "GET /session/status": status, "GET /mcp": {} });
  const engineInstances = createEngineInstances();
  // Only another folder is named here, so nothing has been done in the project's own folder yet.
  // The three questions below must then get empty answers without a call to the engine.
  engineInstances.begin(engine.baseUrl, "/elsewhere");
  const { address } = await startProxy(t, engine.baseUrl, { engineInstances });
  const ask = async (path: string) => (await fetch(address + path)).json();

  const atRest = await Promise.all(["/session/status", "/permission", "/question/"].map(ask));
  assert.deepEqual([atRest, engine.asked], [[{}, [], []], []]);
  // This call counts as something done in the project, so the same status question reaches the
  // engine afterwards.
  await ask("/mcp");
  assert.deepEqual(await ask("/session/status"), status);
});

test("Work in a project on a silent drive is refused before the engine hangs on it", async (t) => {
  const engine = await startRecordingEngine(t, { "GET /global/health": {} });
  const engineInstances = createEngineInstances();
  engineInstances.begin(engine.baseUrl, "/elsewhere");
  const { address, workspace } = await startProxy(t, engine.baseUrl, { engineInstances });
  // If this or the send below were called, its failure would have a message that doesn't match the
  // expected one, and assert.rejects would fail.
  const getReadyForMessage = async () => assert.fail("asked about the folder");
  const config = { workspaces: [workspace] } as unknown as ServerConfig;
  const { hold } = createWaitingMessages({ config, getReadyForMessage });
  const silence = /50% off can't be reached now/;

  // The drive speaks again when the test's scope ends, also after a failed assertion. Among the
  // calls below only the health check gets through, as it needs no folder.
  using _ = silenceDrive(workspace.path);
  const send = async () => assert.fail("sent");
  const [newChat, health] = await Promise.all([
    fetch(`${address}/session`, { method: "POST", body: "{}" }),
    fetch(`${address}/global/health`),
    assert.rejects(hold({ workspace, chat: "ses_1" }, send), silence),
    assert.rejects(createEngineReload(config)(workspace), silence),
  ]);
  assert.deepEqual(
    [newChat.status, await newChat.text(), health.status],
    [409, "folder_busy", 200],
  );
  assert.equal(engine.asked.length, 1);
});

test("The engine is told its own credentials and the folder, and nothing of who asks", async (t) => {
  const engine = await startRecordingEngine(t, { "POST /session/ses_1/message": { ok: 1 } });
  // The base address has a path of its own, yet the engine must see the request path alone, with
  // the query still encoded as 1%202.
  const { call, address } = await startProxy(t, `${engine.baseUrl}/some/path`);
  const asked = send(`${address}/session/ses_1/message?limit=1%202`, {
    method: "POST",
    headers: {
      authorization: "Bearer token",
      "x-ombrelay-host-token": "host",
      "x-ombrelay-client-id": "window",
      "x-brivane-member": "key",
      origin: "http://127.0.0.1:5173",
      traceparent: "00-1-2-01",
      tracestate: "a=b",
      te: "trailers",
      expect: "100-continue",
      "accept-encoding": "gzip",
      "x-custom": "kept",
    },
  }).end('{"parts":[]}');
  const [answer] = (await once(asked, "response")) as [IncomingMessage];

  assert.deepEqual(await json(answer), { ok: 1 });
  assert.equal(call.route, "/opencode/session/:id/message");
  const [seen] = engine.asked;
  assert.equal(seen?.request, "POST /session/ses_1/message?limit=1%202");
  assert.equal(seen?.body, '{"parts":[]}');
  // The whole set is compared, so a header that slips through fails the test as surely as a
  // missing one. The caller's tokens, origin and trace are gone, its gzip has become identity, and
  // authorization is the workspace's own. In the folder, each slash becomes %2F, the percent sign
  // %25 and the space %20. The body's 12 bytes give the content length.
  assert.deepEqual(seen?.headers, {
    host: new URL(engine.baseUrl).host,
    connection: "keep-alive",
    "x-custom": "kept",
    "x-ombrelay-remote-address": "127.0.0.1",
    "accept-encoding": "identity",
    "x-opencode-directory": "%2Fprojects%2F50%25%20off",
    authorization: `Basic ${btoa("me:secret")}`,
    "content-length": "12",
  });
});

test("An answer keeps its status and body, and loses its packing", async (t) => {
  const engine = await startRecordingEngine(t, {
    "GET /broken": (response: ServerResponse) => {
      response.writeHead(503, { "content-type": "application/json" });
      response.end('{"name":"DatabaseError"}');
    },
    "GET /packed": (response: ServerResponse) => {
      response.writeHead(200, { "content-encoding": "br", "set-cookie": ["a=1", "b=2"] });
      response.end(brotliCompressSync("unpacked"));
    },
    "HEAD /packed": (response: ServerResponse) => {
      // Declares gzip but, as an answer to HEAD, has no body to unpack. It must still arrive as a
      // 200.
      response.writeHead(200, { "content-encoding": "gzip" }).end();
    },
  });
  const { call, address } = await startProxy(t, engine.baseUrl);

  const missing = await fetch(`${address}/session/ses_2`);
  assert.equal(missing.status, 404);
  assert.deepEqual(await missing.json(), { name: "NotFoundError", data: {} });
  // Has to be checked before the next request, which writes its error type to the same call. A 404
  // notes none, while the 503 below notes the name from its JSON body.
  assert.equal(call.errorType, undefined);

  const broken = await fetch(`${address}/broken`);
  assert.equal(broken.status, 503);
  assert.equal(await broken.text(), '{"name":"DatabaseError"}');
  assert.equal(call.errorType, "DatabaseError");

  const packed = await fetch(`${address}/packed`);
  assert.equal(await packed.text(), "unpacked");
  assert.equal(packed.headers.get("content-encoding"), null);
  assert.deepEqual(packed.headers.getSetCookie(), ["a=1", "b=2"]);
  assert.equal((await fetch(`${address}/packed`, { method: "HEAD" })).status, 200);
});

for (const packing of ["", "gzip"]) {
  test(`Events pass as they are sent (${packing || "plain"}), until the client leaves`, async (t) => {
    const { promise: closed, resolve: close } = Promise.withResolvers<void>();
    let say = (_event: string) => {};
    const engine = await startRecordingEngine(t, {
      "GET /event": (response: ServerResponse) => {
        response.writeHead(200, {
          "content-type": "text/event-stream",
          "cache-control": "no-cache",
          "content-encoding": packing,
        });
        // Sends the headers before there is a body. Without this the fetch below would keep
        // waiting, since the first event is only sent after it has resolved.
        response.flushHeaders();
        response.on("close", close);
        const packer = createGzip();
        if (packing) packer.pipe(response);
        // A compressor holds back small writes, so each event is flushed out of it at once.
        // Otherwise the reader would wait for an event that is still inside the packer.
        say = (event) => {
          if (!packing) response.write(event);
          else if (packer.write(event)) packer.flush();
        };
      },
    });
    const { address } = await startProxy(t, engine.baseUrl);
    const leaving = new AbortController();
    const answer = await fetch(`${address}/event`, { signal: leaving.signal });
    assert.equal(answer.headers.get("connection"), "close");
    assert.equal(answer.headers.get("cache-control"), "no-store");
    const events = answer.body!.pipeThrough(new TextDecoderStream()).getReader();
    // The second event is sent only when the first has been read, so a proxy that gathered events
    // before passing them on would make the test hang.
    for (const event of ["data: 1\n\n", "data: 2\n\n"]) {
      say(event);
      assert.equal((await events.read()).value, event);
    }
    leaving.abort();
    await closed;
  });
}

test("The engine's settings pass with their secrets masked, but for the app's window", async (t) => {
  // Builds both the engine's answer and the expected one, so everything but the secret has to stay
  // the same. It stands in four places: a header, the argument after --api-key, the provider's key
  // and its apiKey option. The name in env is no secret and stays.
  const settings = (secret: string) => ({
    mcp: {
      mail: { url: "https://mail.example", headers: { Authorization: secret } },
      crm: { command: ["crm", "--api-key", secret] },
    },
    providers: [
      {
        id: "brivane",
        env: ["BRIVANE_KEY"],
        key: secret,
        options: { apiKey: secret, baseURL: "here" },
      },
    ],
  });
  const engine = await startRecordingEngine(t, {
    "GET /config": settings("s3cret"),
    "GET /config/providers": settings("s3cret"),
    "GET //CONFIG%2Fproviders": settings("s3cret"),
    "HEAD /config": {},
    "GET /provider": (response: ServerResponse) => response.writeHead(401).end("Unauthorized"),
  });
  const { address } = await startProxy(t, engine.baseUrl);
  // The last path is an unusual spelling of the second, with a doubled slash, capitals and an
  // encoded slash. It must not get round the masking.
  for (const path of ["/config", "/config/providers", "//CONFIG%2Fproviders"]) {
    const answer = await fetch(address + path);
    assert.deepEqual(await answer.json(), settings("<redacted>"));
  }
  assert.equal((await fetch(`${address}/config`, { method: "HEAD" })).status, 200);
  const refused = await fetch(`${address}/provider`);
  assert.deepEqual([refused.status, await refused.text()], [401, "Unauthorized"]);

  // The port is shared by the whole process, so it is set only after the masked answers were
  // checked, and taken back when the test ends. A request with the matching member header then
  // sees the settings unmasked.
  setArtifactsPort({ memberKey: "member" } as ArtifactsPort);
  t.after(() => setArtifactsPort(null));
  const headers = { "x-brivane-member": "member" };
  assert.deepEqual(
    await (await fetch(`${address}/config`, { headers })).json(),
    settings("s3cret"),
  );
});

test("A connector that failed says which program or variable is missing, and quotes no key", async (t) => {
  const { config } = await temporaryServer(t);
  // The engine inherits no credential that the member hasn't saved in the app.
  process.env.TEA_API_KEY = "brewed";
  t.after(() => delete process.env.TEA_API_KEY);
  // Both variables are set in this process, but only TEA_API_KEY is named in the advice. PATH must
  // not be reported as missing.
  const environment = { KEY: "{env:TEA_API_KEY}", PLACE: "{env:PATH}" };
  const entry = { type: "local", command: ["tea"], environment };
  await writeRuntimeOpencodeConfig(config, () => ({ mcp: { notes: entry, key: entry } }));
  const advice =
    " (The app has no value for TEA_API_KEY. Save each in Brivane Plenvo Environment Variables: the change takes effect the next time the app starts.)";
  // Makes the engine's answer and the expected one. Between them, notes gets a sentence about the
  // missing program, the quoted key is masked in far and key, and only key, which has an entry in
  // the config, gets the advice added. The error of own gives a full path to its program and stays
  // as it was.
  const states = (missing: string, key: string, more = "") => ({
    notes: { status: "failed", error: missing },
    own: { status: "failed", error: "spawn /opt/tea EACCES" },
    far: {
      status: "failed",
      error: `No answer from https://x.example/?token=${key} yet.`,
    },
    key: {
      status: "failed",
      error: `Connection closed: Started with API_KEY=${key} for you.${more}`,
    },
    on: { status: "connected" },
  });
  for (const missing of [
    "spawn uvx ENOENT",
    "spawn uvx EACCES",
    'Executable not found in $PATH: "uvx"',
    "ENOENT: no such file or directory, posix_spawn 'uvx'",
  ]) {
    const engine = await startRecordingEngine(t, { "GET /mcp": states(missing, "abc") });
    const { address } = await startProxy(t, engine.baseUrl, { configPath: config.configPath });
    const told = "uvx is not installed. Install it, then switch the connector on again.";
    const shown = await (await fetch(`${address}/mcp`)).json();
    assert.deepEqual(shown, states(told, "<redacted>", advice));
  }
});

test("A client that leaves before the engine has answered frees the engine", async (t) => {
  const { promise: asked, resolve: ask } = Promise.withResolvers<ServerResponse>();
  // The resolver itself is the handler, so the engine gets the request and never answers. The test
  // holds the response and can see it close when the client leaves.
  const engine = await startRecordingEngine(t, { "GET /slow": ask });
  const { call, address } = await startProxy(t, engine.baseUrl);
  const leaving = new AbortController();
  const answer = fetch(`${address}/slow`, { signal: leaving.signal });
  const held = await asked;
  leaving.abort();
  await assert.rejects(answer, { name: "AbortError" });
  await once(held, "close");
  assert.equal(call.errorType, "client_aborted");

  // Here the engine stays in restart, so the client gives up during the wait for it. The client's
  // timeout can come before the server has noticed that it left, which is why the error type is
  // polled for.
  const starting = await startProxy(t, engine.baseUrl, { managedEngineState: () => "restarting" });
  const impatient = fetch(`${starting.address}/slow`, { signal: AbortSignal.timeout(100) });
  await assert.rejects(impatient, { name: "TimeoutError" });
  await until(() => starting.call.errorType === "client_aborted");
});

test("An engine is read no faster than the client reads", async (t) => {
  // 400 entries of one million bytes make 400 MB, but all are the same buffer, so the test needs
  // little memory. The counter therefore also tells the megabytes handed on.
  const chunks = Array<Buffer>(400).fill(Buffer.alloc(1_000_000));
  let sent = 0;
  const engine = await startRecordingEngine(t, {
    "GET /large": (response: ServerResponse) => {
      const file = Readable.from(chunks).on("data", () => sent++);
      pipeline(file, response, () => {});
    },
    "GET /path": {},
  });
  const { address } = await startProxy(t, engine.baseUrl);
  const [answer] = (await once(send(`${address}/large`).end(), "response")) as [IncomingMessage];
  answer.on("error", () => {});
  // Nobody reads the stream. Other requests go on, until backpressure stops the engine from
  // sending.
  for (let before = -1; before < sent; ) {
    // A round of 20 small requests gives the large answer time to move. If the count went from 5
    // to 9 meanwhile, another round follows; once it stands still, the buffers are full and the
    // loop ends.
    before = sent;
    for (let asked = 0; asked < 20; asked++) await (await fetch(`${address}/path`)).text();
  }
  assert.ok(sent < chunks.length / 2, `${sent} MB were taken from the engine`);
  answer.destroy();
});

test("An answer that breaks off doesn't pass for a whole one", async (t) => {
  const engine = await startRecordingEngine(t, {
    "GET /file": (response: ServerResponse) => {
      response.writeHead(200, { "content-length": "1000" });
      // Breaks the connection only after the four bytes are written, though 1000 were announced.
      // If the proxy ended its own answer normally here, the client would take these four for the
      // whole file.
      response.write("half", () => response.destroy());
    },
  });
  const { address } = await startProxy(t, engine.baseUrl);
  await assert.rejects(fetch(`${address}/file`).then((answer) => answer.text()));
});

test("A command is accepted once the engine has it, and fails when it refuses or can't get it", async (t) => {
  // The engine never answers the command in ses_1, so the accepted answer below can't have waited
  // for the command to finish. The refusal in ses_2 still has to reach the client.
  const { promise: asked, resolve: ask } = Promise.withResolvers<ServerResponse>();
  const engine = await startRecordingEngine(t, {
    "POST /session/ses_1/command": ask,
    "POST /session/ses_2/command": (response: ServerResponse) =>
      void response.writeHead(404).end("no such command"),
  });
  const { call, address } = await startProxy(t, engine.baseUrl);
  const command = (chat = "ses_1") =>
    fetch(`${address}/session/${chat}/command`, { method: "POST", body: '{"command":"init"}' });

  const refused = await command("ses_2");
  assert.deepEqual([refused.status, await refused.text()], [404, "no such command"]);

  assert.deepEqual(await (await command()).json(), { ok: true, accepted: true });
  // The client already has its answer when the connection breaks, so the break can only be logged.
  // One warning in all is expected up to the end of the test, the unreachable engine included.
  const warned = t.mock.method(console, "warn", () => {});
  (await asked).destroy();
  // Index 0 is the refused command of ses_2, so this is the one that was accepted.
  assert.equal(engine.asked[1]?.body, '{"command":"init"}');

  engine.stop();
  assert.equal((await command()).status, 500);
  assert.equal(call.errorType, "engine_unreachable");
  assert.equal(warned.mock.callCount(), 1);
});

test("What may not reach the engine doesn't", async (t) => {
  const engine = await startRecordingEngine(t);
  const { address } = await startProxy(t, engine.baseUrl);
  const rules = await fetch(`${address}/session`, { method: "POST", body: '{"permission":[]}' });
  assert.deepEqual([rules.status, await rules.text()], [403, "forbidden"]);

  // Announces one byte more than 256 MiB, 268,435,457 in all, and sends only the headers. The
  // refusal must therefore come from the announced length, before any body has arrived.
  const large = send(`${address}/session`, {
    method: "POST",
    headers: { "content-length": 256 * 1024 * 1024 + 1 },
  });
  large.on("error", () => {}).flushHeaders();
  const [refusal] = (await once(large, "response")) as [IncomingMessage];
  assert.deepEqual([refusal.statusCode, await text(refusal)], [413, "proxy_payload_too_large"]);
  large.destroy();
  assert.deepEqual(engine.asked, []);

  const { address: nowhere } = await startProxy(t, " ");
  assert.equal(await (await fetch(nowhere)).text(), "opencode_unconfigured");
});

// A path without canonical or short must name no mount for that parser, and each path is given to
// both. The workspace id is decoded, as in a%2Fb to a/b, while the rest keeps its encoding, as in
// x%2Fy. A blank id or one that isn't valid UTF-8, such as %ff, gives no mount instead of an
// error.
for (const { path, canonical, short } of [
  { path: "/workspace/a%20b/opencode", canonical: ["a b", "/opencode"] },
  { path: "/workspace/a/opencode/x%2Fy", canonical: ["a", "/opencode/x%2Fy"] },
  { path: "/workspace/a/opencodex" },
  { path: "/workspace/a" },
  { path: "/workspace/%20/opencode" },
  { path: "/workspace/%ff/opencode" },
  { path: "/w/a", short: ["a", "/"] },
  { path: "/w/a%2Fb/status", short: ["a/b", "/status"] },
  { path: "/w/" },
  { path: "/w//opencode" },
]) {
  test(`${path} names ${canonical ?? short ?? "no mount"}`, () => {
    const read = (mount: ReturnType<typeof parseWorkspaceMount>) =>
      mount && [mount.workspaceId, mount.restPath];
    assert.deepEqual(read(parseWorkspaceOpencodeMount(path)), canonical);
    assert.deepEqual(read(parseWorkspaceMount(path)), short);
  });
}

test("a message that meets a crashed engine waits for the next one, unless it is stopped meanwhile", async (t) => {
  for (const [action, isStopped] of [
    ["message", false],
    ["command", false],
    ["message", true],
  ] as const) {
    const next = await startRecordingEngine(t, { [`POST /session/ses_1/${action}`]: { ok: 1 } });
    // Successive readings of the engine's state. The first two still say running although nothing
    // answers at the old address, the next two say restarting, and later ones fall back to
    // running.
    const states = ["running", "running", "restarting", "restarting"] as const;
    const stop = new AbortController();
    let asked = 0;
    const managed: Partial<ServerConfig> = {
      managedEngineState() {
        const state = states[asked++] ?? "running";
        // The workspace is declared further down, which works because this runs only when a
        // request comes in. Its new address leads to the second engine, which must get the message
        // exactly once, or not at all if the stop comes during the restart.
        if (state === "restarting") workspace.baseUrl = next.baseUrl;
        if (state === "restarting" && isStopped) stop.abort(new ApiError(409, "stopped", ""));
        return state;
      },
    };
    const { address, workspace } = await startProxy(t, "http://127.0.0.1:1", managed, stop.signal);
    const sent = { method: "POST", body: "{}" };
    const { status } = await fetch(`${address}/session/ses_1/${action}`, sent);
    const got = next.asked.map(({ body }) => body);
    assert.deepEqual([status, got], isStopped ? [409, []] : [200, ["{}"]]);
  }
});
