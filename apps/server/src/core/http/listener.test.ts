/*
 * Runs real listeners on loopback, each with a handler made for its test, and checks what reaches
 * a client. Raw sockets send requests that `fetch` would normalize or refuse, `node:http` gives
 * control over when a body is read or dropped, and `fetch` covers the rest. The endless bodies
 * report how much was read and when they were released, which shows whether the listener holds a
 * source back and lets go of it. Each listener is stopped when its test ends.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { type IncomingMessage, request } from "node:http";
import { type AddressInfo, connect, createServer } from "node:net";
import { Readable } from "node:stream";
import { type TestContext, test } from "node:test";
import { createResponse } from "./answers.ts";
import { type RequestHandler, serve } from "./listener.ts";

async function start(t: TestContext, fetch: RequestHandler) {
  const listener = await serve({ hostname: "127.0.0.1", port: 0, fetch, idleTimeout: 120 });
  // `stop` doesn't use `this`, so it can be passed on its own. A test may also call it earlier,
  // because a repeated call returns the first promise.
  t.after(listener.stop);
  return { ...listener, address: `http://127.0.0.1:${listener.port}` };
}

/** Sends raw text, and returns everything received until the server closes the connection. */
async function exchange(port: number, text: string): Promise<string> {
  const socket = connect(port, "127.0.0.1");
  socket.write(text);
  // This resolves only when the server closes, so the last request sent must ask for "Connection:
  // close".
  return (await socket.setEncoding("latin1").toArray()).join("");
}

async function open(address: string): Promise<IncomingMessage> {
  // Destroying the answer, or a server that cuts it off, can emit "error", which would end the
  // process if nothing listened. A failed connection still fails the test, because `once` rejects
  // on "error" while it waits.
  const asked = request(address)
    .on("error", () => {})
    .end();
  const [answer] = (await once(asked, "response")) as [IncomingMessage];
  return answer.on("error", () => {});
}

const silently = (t: TestContext) => t.mock.method(console, "error", () => {});

/**
 * An endless body, as a Node stream and as a web stream, with how much was read and when it was
 * released.
 */
const endlessBodies = {
  "a Node stream": (chunk?: Buffer) => {
    let read = 0;
    const stream = new Readable({
      read() {
        // Without a chunk the stream stays open and silent, like a source that has nothing to say
        // yet.
        if (!chunk) return;
        read += chunk.length;
        setImmediate(() => stream.push(chunk));
      },
    });
    const released = once(stream, "close");
    return { answer: createResponse({ content: stream }), released, read: () => read };
  },
  "a web stream": (chunk?: Buffer) => {
    let read = 0;
    // The stream's `cancel` is this promise's resolver, so `released` settles when the reader
    // gives the body up.
    const { promise: released, resolve: cancel } = Promise.withResolvers<unknown>();
    const body = new ReadableStream({
      async pull(controller) {
        if (!chunk) return new Promise(() => {});
        read += chunk.length;
        await new Promise(setImmediate);
        controller.enqueue(chunk);
      },
      cancel,
    });
    return { answer: new Response(body), released, read: () => read };
  },
};

test("a handler gets the request as sent, with the peer's true address", async (t) => {
  const { port } = await start(t, async (asked) =>
    Response.json({
      method: asked.method,
      url: asked.url,
      twice: asked.headers.get("x-twice"),
      peer: asked.headers.get("x-ombrelay-remote-address"),
      body: asked.body && (await asked.text()),
    }),
  );
  // The client forges the peer's address here. The listener must drop that value and put the
  // socket's own address in its place.
  const head = "Host: other\r\nX-Twice: a\r\nx-twice: b\r\nX-Ombrelay-Remote-Address: 9.9.9.9\r\n";
  const base = `http://127.0.0.1:${port}`;
  for (const [line, body, url, read] of [
    ["POST /a%2Fb?c=%20d", "text", "/a%2Fb?c=%20d", "text"],
    ["DELETE /a", "", "/a", ""],
    ["GET /a", "text", "/a", null],
    ["OPTIONS *", "", "/*", ""],
    ["GET http://elsewhere/a", "", "/http://elsewhere/a", null],
  ] as const) {
    const length = `Content-Length: ${body.length}\r\nConnection: close`;
    const answer = await exchange(port, `${line} HTTP/1.1\r\n${head}${length}\r\n\r\n${body}`);
    // Falling back to the raw answer makes a failed parse show what the server really sent.
    const json = /\{.*\}/.exec(answer)?.[0] ?? answer;
    const method = line.split(" ")[0];
    const expected = { method, url: base + url, twice: "a, b", peer: "127.0.0.1", body: read };
    assert.deepEqual(JSON.parse(json), expected);
  }
});

for (const [kind, endless] of Object.entries(endlessBodies)) {
  test(`a client that leaves ends ${kind} at once, though it is quiet`, async (t) => {
    const quiet = endless();
    const aborted = Promise.withResolvers<void>();
    // The signal is built when first read, and only then does the listener watch for the client
    // leaving on its behalf.
    const { address } = await start(t, ({ signal }) => {
      signal.addEventListener("abort", () => aborted.resolve());
      return quiet.answer;
    });
    const answer = await open(address); // the headers have come without a first chunk
    answer.destroy();
    await Promise.all([aborted.promise, quiet.released]);
  });

  test(`${kind} is read no faster than the client reads`, async (t) => {
    const chunk = Buffer.alloc(64 * 1024);
    const endlessly = endless(chunk);
    const { address } = await start(t, () => endlessly.answer);
    const answer = await open(address);
    // Time for twice the limit below, if nothing held the body back.
    for (let turn = 0; turn < 4000; turn += 1) await new Promise(setImmediate);
    // Socket and stream buffers take some chunks before the source is held back, so the bound is
    // wide: 64 MiB is 1024 chunks of 64 KiB.
    const held = endlessly.read();
    assert.ok(held < 64 * 1024 * 1024);
    answer.resume();
    for (let turn = 0; turn < 4000 && endlessly.read() === held; turn += 1) {
      await new Promise(setImmediate);
    }
    assert.ok(endlessly.read() > held, "it goes on when the client does");
    answer.destroy();
    await endlessly.released;
  });
}

test("an answer whose source breaks never passes for a whole one", async (t) => {
  const log = silently(t);
  async function* half() {
    yield Buffer.from("half");
    await new Promise(setImmediate);
    throw new Error("The disk went away");
  }
  // The source ends without an error after 4 of the 8 bytes promised. Only the listener's count of
  // missing bytes can tell that this answer is incomplete.
  const shrunk = () => Readable.from([Buffer.from("half")]);
  const { address } = await start(t, ({ url }) => {
    if (url.endsWith("/web")) return new Response(ReadableStream.from(half()));
    if (url.endsWith("/node")) return createResponse({ content: Readable.from(half()) });
    return createResponse({ headers: { "Content-Length": "8" }, content: shrunk() });
  });
  for (const path of ["/web", "/node", "/shrunk"]) {
    // The status has already gone out as a success, so a cut connection is the only sign of
    // failure. The callback covers both steps, since either the `fetch` or the reading may be what
    // rejects.
    await assert.rejects(async () => (await fetch(address + path)).text(), TypeError);
  }
  assert.equal(log.mock.callCount(), 3);
});

test("a source that broke before its answer was written fails that answer alone", async (t) => {
  silently(t);
  const { address } = await start(t, async ({ url }) => {
    if (url.endsWith("/well")) return new Response("well");
    const stream = new Readable({ read() {} });
    const answer = createResponse({ content: stream });
    stream.destroy(new Error("The engine went away"));
    // `once` from `node:events` would reject on the "error" that comes before "close", so the wait
    // is written out by hand. After it the source is already closed, and the listener must notice
    // that without a further event.
    await new Promise((closed) => stream.once("close", closed));
    return answer;
  });
  // Nothing has been sent yet, so a proper 500 is still possible. The second request shows that
  // the server outlived the failure.
  assert.equal((await fetch(`${address}/broken`)).status, 500);
  assert.equal(await (await fetch(`${address}/well`)).text(), "well");
});

test("a handler's failure is answered, and told in the log alone", async (t) => {
  const log = silently(t);
  const { address } = await start(t, () => {
    throw new Error("secret");
  });
  const answer = await fetch(address);
  assert.equal(answer.status, 500);
  assert.equal(answer.headers.get("content-type"), "application/json");
  assert.equal(await answer.text(), '{"error":"internal_error"}');
  // The first argument is the log's fixed prefix, the second the error itself.
  assert.match(String(log.mock.calls[0]?.arguments[1]), /secret/);
});

test("a stream's answer can be read on its way, and still arrives with its headers", async (t) => {
  const { address } = await start(t, async () => {
    // Pairs are used because an object could hold "Set-Cookie" only once, and both cookies must
    // arrive as separate headers.
    const headers = [
      ["Content-Type", "application/json"],
      ["Set-Cookie", "a=1"],
      ["Set-Cookie", "b=2"],
    ] satisfies [string, string][];
    const stream = Readable.from([Buffer.from('{"a":'), Buffer.from("1}")]);
    const answer = createResponse({ status: 404, headers, content: stream });
    const copy = (await answer.clone().json()) as { a: number };
    answer.headers.set("X-Seen", String(copy.a));
    return answer;
  });
  const answer = await fetch(address);
  assert.equal(answer.status, 404);
  assert.deepEqual(answer.headers.getSetCookie(), ["a=1", "b=2"]);
  assert.equal(answer.headers.get("x-seen"), "1");
  assert.deepEqual(await answer.json(), { a: 1 });
});

// "Grüße" has 5 characters but 7 bytes, so a length counted in characters would fail. The 100,000
// bytes exceed the 16 KiB up to which a buffer is sent as text, so both ways of writing are
// covered.
for (const [kind, content] of [
  ["text", "Grüße"],
  ["bytes", Buffer.from("Grüße")],
  ["many bytes", Buffer.alloc(100_000, "ü")],
] as const) {
  test(`an answer of ${kind} arrives as it is, and "HEAD" tells its length alone`, async (t) => {
    const { address } = await start(t, () => createResponse({ content }));
    const sent = Buffer.from(content);
    const answer = await fetch(address);
    assert.deepEqual(Buffer.from(await answer.arrayBuffer()), sent);
    const head = await fetch(address, { method: "HEAD" });
    assert.equal(head.headers.get("content-length"), String(sent.length));
    assert.equal(await head.text(), "");
  });
}

test("a browser keeps no answer on disk, unless its handler allows it", async (t) => {
  const { address } = await start(t, ({ url }) => {
    const headers = url.endsWith("/kept") ? { "Cache-Control": "max-age=60" } : {};
    return createResponse({ headers, content: "a" });
  });
  const cachingOf = async (path: string) =>
    (await fetch(address + path)).headers.get("cache-control");
  assert.deepEqual([await cachingOf("/"), await cachingOf("/kept")], ["no-store", "max-age=60"]);
});

test("pipelined requests are handled one after another", async (t) => {
  const running = new Set<string>();
  const { port } = await start(t, async ({ url }) => {
    // An overlap would make this throw, and the resulting 500 has no "<...>" for the final match
    // to find. The wait below gives a second request time to start too early.
    assert.equal(running.size, 0);
    running.add(url);
    await new Promise(setImmediate);
    running.delete(url);
    return new Response(`<${new URL(url).pathname}>`);
  });
  const get = (path: string, more = "") => `GET ${path} HTTP/1.1\r\nHost: a\r\n${more}\r\n`;
  const answers = await exchange(port, get("/1") + get("/2") + get("/3", "Connection: close\r\n"));
  assert.deepEqual(answers.match(/<.*>/g), ["</1>", "</2>", "</3>"]);
});

test("in place of a port that is taken the system picks one; a host that isn't here fails", async (t) => {
  const other = createServer().listen(0, "127.0.0.1");
  await once(other, "listening");
  t.after(() => other.close());
  const taken = (other.address() as AddressInfo).port;
  const fetch = () => new Response();
  // The first bind fails with EADDRINUSE, and the listener then asks for port 0. Other errors
  // aren't retried, as the foreign address below shows with EADDRNOTAVAIL.
  const listener = await serve({ hostname: "127.0.0.1", port: taken, fetch });
  t.after(listener.stop);
  assert.notEqual(listener.port, taken);
  await assert.rejects(serve({ hostname: "192.0.2.1", port: 0, fetch }), { code: "EADDRNOTAVAIL" });
});

test("stopping cuts off what runs, once", async (t) => {
  // Without a chunk this answer never finishes by itself, so only the cut can close it.
  const quiet = endlessBodies["a Node stream"]();
  const { address, stop } = await start(t, () => quiet.answer);
  const answer = await open(address);
  // The wait for "close" is set up before stopping, since the event could otherwise pass unseen.
  const cut = new Promise((closed) => answer.once("close", closed));
  const stopped = stop();
  assert.equal(stop(), stopped);
  await Promise.all([stopped, quiet.released, cut]);
  await assert.rejects(fetch(address));
});
