/** Starts an engine in a temporary folder, with a model that answers as the test says. */
import { once } from "node:events";
import { mkdir, mkdtemp, realpath, rm, writeFile } from "node:fs/promises";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { createEngine } from "./engine.ts";
import type { EngineEvent } from "./events.ts";
import { createOwnClient } from "./http/own-client.ts";
import type { Config } from "./setup/config-file.ts";
import type { Message, Session } from "./store/types.ts";

/**
 * The parsed body is passed to the model as it is. Nothing checks that it has these fields.
 */
export type ModelRequest = {
  messages: { role: string; content: unknown }[];
  tools?: { function: { name: string; description: string } }[];
};
/**
 * A `refusal` overrides everything else, and `isCut` drops the calls and the token counts. An
 * empty reply is valid: it ends normally without any text.
 */
type Reply = {
  text?: string;
  calls?: [tool: string, args: object][];
  /** Breaks the response off after its text. */
  isCut?: boolean;
  /** What the model says the request took. */
  tokens?: number;
  /** Refuses the call. */
  refusal?: [status: number, message: string];
};
/**
 * Nothing is sent until the reply is there, so a test can hold a turn open by returning a promise
 * that it settles later.
 */
export type Model = (request: ModelRequest) => Reply | Promise<Reply>;

export const credentials = { username: "engine", password: "secret" };

export async function createTestPlace(t: TestContext, model: Model, config: Config = {}) {
  // The system's temporary folder can lie behind a symbolic link, as on macOS. The real path is
  // used so that paths reported by programs compare equal to this one.
  const root = await realpath(await mkdtemp(join(tmpdir(), "engine-")));
  // `force` accepts a folder that is already gone, and the retries help where a file is still held
  // for a moment.
  t.after(() => rm(root, { recursive: true, force: true, maxRetries: 3 }));
  const directory = join(root, "project");
  await mkdir(directory);
  // The window is 1,000 tokens, so a reply with `tokens: 950` reports a request that nearly fills
  // it.
  const provider = {
    test: {
      options: { baseURL: await serveModel(t, model) },
      models: { small: { limit: { context: 1_000 } } },
    },
  };
  const configFile = join(root, "config.json");
  // The spread is shallow: a test's own `provider` replaces the one above as a whole, and the
  // engine then knows nothing of the test's model.
  await writeFile(configFile, JSON.stringify({ provider, ...config }));
  // Written out instead of copied from `process.env`, so that settings of the machine don't leak
  // into a test. Home, setup and data all lie below `root` and disappear with it.
  const environment = {
    PATH: process.env.PATH,
    SystemRoot: process.env.SystemRoot,
    TMPDIR: root,
    OPENCODE_TEST_HOME: join(root, "home"),
    OPENCODE_CONFIG: configFile,
    OPENCODE_CONFIG_DIR: join(root, "setup"),
    XDG_DATA_HOME: join(root, "data"),
  };
  return { root, directory, environment };
}

export async function startTestEngine(t: TestContext, model: Model, config?: Config) {
  const place = await createTestPlace(t, model, config);
  const { directory, environment } = place;
  // A delay of 1 ms keeps tests of failed model calls from waiting for the usual pause between
  // attempts.
  const options = { environment, workingFolder: directory, credentials, retryDelayMs: 1 };
  const engine = createEngine(options);
  const url = await engine.listen(0, "127.0.0.1");
  t.after(engine.stop);
  return { ...place, url, ...createTestClient(url, directory) };
}

/** Calls an engine as the app does. */
export function createTestClient(url: string, directory: string) {
  const client = createOwnClient(url, credentials, directory);

  // The client returns failures instead of throwing them. Here they become exceptions, so a test
  // stops at the call that failed. `Answer` is only a cast: the response isn't checked against it.
  async function ask<Answer>(method: string, path: string, body?: unknown) {
    const { data, error } = await client.call(method, path, { body });
    if (error) throw new Error(`${method} ${path}: ${JSON.stringify(error)}`);
    return data as Answer;
  }
  const prompt = (text: string) => ({ parts: [{ type: "text", text }] });

  return {
    ask,
    newSession: (title = "Test") => ask<Session>("POST", "/session", { title }),
    /** Returns once the turn is over. */
    say: ({ id }: Session, text: string) =>
      ask<Message>("POST", `/session/${id}/message`, prompt(text)),
    begin: ({ id }: Session, text: string) =>
      ask("POST", `/session/${id}/prompt_async`, prompt(text)),
    messages: ({ id }: Session) => ask<Message[]>("GET", `/session/${id}/message`),
    async toolStates({ id }: Session) {
      const all = await ask<Message[]>("GET", `/session/${id}/message`);
      return all.flatMap(({ parts }) =>
        parts.filter((part) => part.type === "tool").map(({ state }) => state),
      );
    },
    /** The folder's events from now on. */
    async events(t: { after(stop: () => void): void }) {
      // An event stream doesn't end by itself, so the request is aborted when the test is over.
      const stop = new AbortController();
      t.after(() => stop.abort());
      const { username, password } = credentials;
      const authorization = `Basic ${Buffer.from(`${username}:${password}`).toString("base64")}`;
      const headers = { authorization, "x-opencode-directory": encodeURIComponent(directory) };
      // Uses `fetch` directly because the client reads a whole response as one JSON value, which a
      // stream of events never is. The headers therefore repeat what the client would send.
      const response = await fetch(`${url}/event`, { headers, signal: stop.signal });
      const stream = readEvents(response);
      // This event is dropped, so a test sees only what follows it. Waiting for it keeps a test
      // from acting before its listener is in place.
      await stream.next(); // the engine listens
      return {
        next: async () => (await stream.next()).value as EngineEvent,
        /** Every event up to the first of this type. */
        async until(type: string) {
          // The list includes the event that ends it. What is read here is used up, so a later
          // `next` or `until` goes on behind it.
          const seen: EngineEvent[] = [];
          while (seen.at(-1)?.type !== type) {
            const { value, done } = await stream.next();
            if (done) throw new Error(`The stream ended before ${type}.`);
            seen.push(value);
          }
          return seen;
        },
      };
    },
  };
}

/**
 * Events end with a blank line, but a chunk may end anywhere. The last piece of each split is kept
 * in `rest` until its end arrives: `data: {"a"` waits for `:1}` and the blank line. Blocks without
 * "data:", such as heartbeats, are skipped.
 */
async function* readEvents(response: Response): AsyncGenerator<EngineEvent> {
  const decoder = new TextDecoder();
  let rest = "";
  for await (const chunk of response.body!) {
    // `stream: true` holds back the bytes of a character that is split between two chunks.
    const blocks = (rest + decoder.decode(chunk, { stream: true })).split("\n\n");
    rest = blocks.pop()!;
    for (const block of blocks) if (block.startsWith("data:")) yield JSON.parse(block.slice(5));
  }
}

async function serveModel(t: TestContext, model: Model) {
  const server = createServer(async (request, response) => {
    // Answers every request alike, whatever its method and path, so the model function alone
    // decides what happens.
    const reply = await model(JSON.parse(Buffer.concat(await request.toArray()).toString()));
    send(response, reply);
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  // Open connections, including idle ones that are kept alive, are cut so that they can't delay
  // the closing of the server.
  t.after(() => {
    server.closeAllConnections();
    server.close();
  });
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`;
}

function send(response: ServerResponse, reply: Reply) {
  const { text = "", calls = [], tokens = 1, isCut, refusal } = reply;
  if (refusal) {
    const [status, message] = refusal;
    return void response.writeHead(status).end(JSON.stringify({ error: { message } }));
  }
  response.writeHead(200, { "content-type": "text/event-stream" });
  const write = (delta: object, finish_reason: string | null = null) =>
    response.write(`data: ${JSON.stringify({ choices: [{ delta, finish_reason }] })}\n\n`);
  // Sends pieces of up to five characters, so "Hello world" goes out as "Hello", " worl" and "d".
  // The `s` flag lets line breaks match too; without it they would be lost. Empty text matches
  // nothing and sends no piece.
  for (const content of text.match(/.{1,5}/gs) ?? []) write({ content });
  // Waits for the next round of the event loop, so that the text written above can go out before
  // the connection breaks.
  if (isCut) return void setImmediate(() => response.destroy());
  for (const [index, [name, args]] of calls.entries()) {
    // The arguments arrive in two pieces, which the reader must join by `index`: `{"path":"a"}` is
    // sent as `{"pa` and `th":"a"}`. Only the first piece carries the id and the name.
    const whole = JSON.stringify(args);
    const id = `call-${index}`;
    write({ tool_calls: [{ index, id, function: { name, arguments: whole.slice(0, 4) } }] });
    write({ tool_calls: [{ index, function: { arguments: whole.slice(4) } }] });
  }
  write({}, calls.length > 0 ? "tool_calls" : "stop");
  // The token counts come in a chunk of their own with no choices, after the one that gives the
  // finish reason.
  const usage = { prompt_tokens: tokens, completion_tokens: 1 };
  response.end(`data: ${JSON.stringify({ choices: [], usage })}\n\ndata: [DONE]\n\n`);
}
