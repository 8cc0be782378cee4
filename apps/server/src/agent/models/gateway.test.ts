/*
 * Runs calls through handleBrivaneProxy and checks both sides: what the engine gets back, and what
 * reaches the model API. Most tests go through the helper call, which builds the request in
 * memory, records what is sent upstream and hands out prepared responses in order. Streaming, a
 * client that leaves and a broken connection need real sockets, so those tests use between, which
 * puts the proxy between two local HTTP servers' connections. Tables of cases generate many of the
 * tests. The test of the model lock is one sequence under a single session id, so its steps depend
 * on their order.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { request as ask, createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { buffer } from "node:stream/consumers";
import { type TestContext, test } from "node:test";
import { ApiError } from "../../core/http/errors.ts";
import { REMOTE_ADDRESS_HEADER, serve } from "../../core/http/listener.ts";
import { externalFetch } from "../../core/http/outbound.ts";
import type { Ending } from "./answer-stream.ts";
import { parseModelFacts } from "./facts.ts";
import { type BrivaneProxyInput, handleBrivaneProxy } from "./gateway.ts";
import type { ModelCalls } from "./model-calls.ts";

/**
 * Shared by the models that take a level. With none chosen, the tests expect "high" of these two.
 */
const levels = { supported_parameters: ["reasoning_effort"], reasoning_levels: ["low", "high"] };
/**
 * The entries differ in what the proxy decides by: small has a narrow window, large has a wide one
 * and a variant for pricing, and plain takes no level. The variant lists no levels itself, so a
 * level sent with large-cache must have been worked out from the entry of large.
 */
const FACTS = parseModelFacts({
  data: [
    { id: "small", ...levels, context_length: 60_000 },
    { id: "large", ...levels, context_length: 500_000 },
    { id: "large-cache" },
    { id: "plain" },
  ],
});

type Sent = { url: string; headers: Headers; text: string };
/**
 * Any input of the proxy can be replaced for one call; the fields added here shape the request and
 * the upstream's responses.
 */
type Call = Partial<BrivaneProxyInput> & {
  path?: string;
  body?: unknown;
  method?: string;
  headers?: Record<string, string>;
  /** The model API's responses, in order. */
  answers?: Response[];
};

/** One call through the proxy: what the engine gets, and what the model API got. */
async function call({ path = "/chat/completions", body, method, answers, ...more }: Call) {
  const sent: Sent[] = [];
  // A string body is sent as it is, so a test controls its exact bytes; anything else is
  // serialised, and undefined means no body, which a GET requires. The call's own headers come
  // last, so that a case can overwrite even the remote address.
  const request = new Request(`http://127.0.0.1/brivane/v1${path}`, {
    method: method ?? "POST",
    headers: { [REMOTE_ADDRESS_HEADER]: "127.0.0.1", authorization: "Bearer own", ...more.headers },
    body: body === undefined || typeof body === "string" ? (body as string) : JSON.stringify(body),
  });
  const answer = await handleBrivaneProxy({
    request,
    url: new URL(request.url),
    authorize: async () => {},
    resolveOrganization: async () => "org-1",
    resolveModelFacts: async () => FACTS,
    // Two different tokens, so that the authorization header sent upstream shows whether a renewal
    // was forced.
    getAccessToken: async (options) => (options?.forceRefresh ? "renewed" : "member"),
    upstreamBase: "https://model.example/v1",
    // Plays the model API. Wrapping the body in a Response reads it whatever its kind, and a
    // missing one gives an empty text. Once the prepared answers are used up, or if there are
    // none, it answers 200. The shift empties the caller's array, so an array of answers serves
    // one call only.
    upstreamFetch: async (address, init) => {
      const text = await new Response(init?.body).text();
      sent.push({ url: String(address), headers: new Headers(init?.headers), text });
      return answers?.shift() ?? Response.json({ fine: true });
    },
    ...more,
  });
  return { answer, sent };
}

const TURN = { "x-ombrelay-agent": "ombrelay" };
const hello = { role: "user", content: "hello" };
/**
 * 200,000 characters, which the expected limits below count as 50,000 tokens: one for every four
 * characters, rounded up. The five characters of hello count as 2.
 */
const long = { role: "user", content: "word".repeat(50_000) };
/**
 * The folder contains $&, which String.replace would expand to the matched text if it stood in a
 * replacement string. The expected bodies have it unchanged.
 */
const ENVIRONMENT =
  "Here is some useful information about the environment you are running in:\n<env>\n  Folder: $& a\n</env>";
/**
 * Differs from chat to chat, like the environment. The proxy is expected to take it out of the
 * tool's description and put it into the first user message, leaving a fixed sentence behind.
 */
const temporary = "Use `/tmp/a` for temporary work outside the workspace.";
const bash = (description: string) => [{ function: { name: "bash", description } }];

// Here becomes holds the top-level fields that the proxy changes or adds; without it, the body
// must go on untouched. Limits follow from the window: small with hello gets 60,000 - 2 = 59,998,
// and with one long message 60,000 - 50,000 = 10,000. For large, 499,998 would be left, so the
// ceiling of 100,000 applies. Two long messages make 100,000 tokens and leave no room in small, so
// its limit of 9 stays. An explicit null counts as a level of the call's own.
for (const { what, headers, body, becomes } of [
  {
    what: "gets a level and room for a long reply",
    headers: TURN,
    body: { model: "small", max_tokens: 32_000, messages: [hello] },
    becomes: { max_tokens: 59_998, reasoning_effort: "high" },
  },
  {
    what: "gets no more than the ceiling, and is billed by its variant",
    headers: TURN,
    body: { model: "large", max_tokens: 32_000, messages: [hello] },
    becomes: { model: "large-cache", max_tokens: 100_000, reasoning_effort: "high" },
  },
  {
    what: "asks for no more than the room left, and keeps a level of its own",
    headers: TURN,
    body: { model: "small", max_tokens: 59_999, reasoning_effort: null, messages: [hello] },
    becomes: { max_tokens: 59_998 },
  },
  {
    what: "that summarises a full chat gets the room left, too",
    headers: { "x-ombrelay-agent": "compaction" },
    body: { model: "small", max_tokens: 32_000, reasoning_effort: "low", messages: [long] },
    becomes: { max_tokens: 10_000 },
  },
  {
    what: "whose messages alone fill the window is left to the model API's refusal",
    headers: TURN,
    body: { model: "small", max_tokens: 9, reasoning_effort: "low", messages: [long, long] },
  },
  {
    what: "of a title keeps the engine's limit",
    headers: { "x-ombrelay-agent": "title" },
    body: { model: "small", max_tokens: 500, messages: [hello] },
    becomes: { reasoning_effort: "high" },
  },
  {
    what: "of a model that takes no level and isn't the agent's has nothing to change",
    body: { model: "plain", max_tokens: 5, messages: [hello, { role: "assistant", content: "x" }] },
  },
  {
    what: "loses the replies that came back empty",
    body: {
      model: "plain",
      messages: [
        { role: "assistant", content: " ", tool_calls: [] },
        { role: "assistant", content: [{ type: "text", text: "" }] },
        { role: "assistant", content: null, tool_calls: [{ id: "c1" }] },
        { role: "assistant", content: [{ type: "image_url" }] },
        hello,
      ],
    },
    becomes: {
      messages: [
        { role: "assistant", content: null, tool_calls: [{ id: "c1" }] },
        { role: "assistant", content: [{ type: "image_url" }] },
        hello,
      ],
    },
  },
  {
    what: "begins like every other chat's, with the chat's facts behind the tools",
    body: {
      model: "plain",
      messages: [{ role: "system", content: `Work well.\n${ENVIRONMENT}\nMore.` }, hello, hello],
      tools: bash(`Runs it. ${temporary} Carefully.`),
    },
    becomes: {
      messages: [
        { role: "system", content: "Work well.\nMore." },
        { role: "user", content: `${ENVIRONMENT}\n${temporary}\n\nhello` },
        hello,
      ],
      tools: bash(
        "Runs it. For temporary work outside the workspace, use the temporary folder named with the environment information. Carefully.",
      ),
    },
  },
  {
    what: "has the chat's facts before an image too",
    body: {
      model: "plain",
      messages: [
        { role: "system", content: ENVIRONMENT },
        { role: "user", content: [{ type: "image_url" }] },
      ],
    },
    becomes: {
      messages: [
        { role: "system", content: "" },
        {
          role: "user",
          content: [{ type: "text", text: `${ENVIRONMENT}\n` }, { type: "image_url" }],
        },
      ],
    },
  },
]) {
  test(`a call ${what}`, async () => {
    // Indented, so that a re-serialised body would differ from the original bytes.
    const text = JSON.stringify(body, null, 1);
    const { sent } = await call({ body: text, headers });
    // Compares text, not parsed values, so the order of the keys counts too: a changed field keeps
    // its place, and an added one such as reasoning_effort comes last.
    assert.equal(sent[0]?.text, becomes ? JSON.stringify({ ...body, ...becomes }) : text);
  });
}

// On /messages the model stays large although a pricing variant exists, since only chat requests
// are rewritten. The engine's own token is replaced by the member's, and the session header and
// the cookie are dropped.
test("what isn't a chat request goes on byte for byte, with the headers that count", async () => {
  const headers = { "anthropic-version": "1", "x-ombrelay-session": "ses_1", cookie: "a=b" };
  const messages = await call({ path: "/messages", body: '{ "model": "large" }', headers });
  assert.equal(messages.sent[0]?.text, '{ "model": "large" }');
  assert.deepEqual(Object.fromEntries(messages.sent[0]?.headers ?? []), {
    "anthropic-version": "1",
    authorization: "Bearer member",
    "content-type": "text/plain;charset=UTF-8",
    "x-brivane-org": "org-1",
  });
  // A chat request whose body can't be parsed is forwarded as well, and left to the model API to
  // judge.
  assert.equal((await call({ body: "no JSON" })).sent[0]?.text, "no JSON");
  const { sent } = await call({ path: "/models?a=1", method: "GET" });
  assert.deepEqual([sent[0]?.url, sent[0]?.text], ["https://model.example/v1/models?a=1", ""]);
});

// Whether a turn goes on is seen from the last message: after a tool's result it continues, after
// a user's message a new one begins. The proxy has to remember the model of the session ses_lock
// between these calls, so reordering them changes the results.
test("a turn ends on the model it began with, and the next one follows the lock", async () => {
  const headers = { ...TURN, "x-ombrelay-session": "ses_lock" };
  const goesOn = { role: "tool", content: "done" };
  // Sends one call of the session and returns the model and level that went upstream. The engine
  // asks for plain each time; chat is the locked model, if there is a lock. The fields of more
  // come last and replace the shared ones whole, so the title call below has no session header
  // either.
  const modelSent = async (messages: unknown[], chat?: string, more: Call = {}) => {
    const resolveModelLock = async () => (chat ? { chat, effort: "low" } : undefined);
    const body = { model: "plain", messages };
    const { sent } = await call({ body, headers, resolveModelLock, ...more });
    const { model, reasoning_effort: effort } = JSON.parse(sent[0]?.text ?? "");
    return [model, effort];
  };
  assert.deepEqual(await modelSent([hello]), ["plain", undefined]);
  // The lock to small came during the turn, so neither its model nor its level applies yet.
  assert.deepEqual(await modelSent([hello, goesOn], "small"), ["plain", undefined]);
  assert.deepEqual(await modelSent([hello], "small"), ["small", "low"]);
  // The lock has moved to large, but the turn that began on small finishes there.
  assert.deepEqual(await modelSent([hello, goesOn], "large"), ["small", "low"]);
  // A locked model is sent under its pricing variant as well.
  assert.deepEqual(await modelSent([hello], "large"), ["large-cache", "low"]);
  const title = { headers: { "x-ombrelay-agent": "title" } };
  assert.deepEqual(await modelSent([hello], "small", title), ["plain", undefined]);
  // The lock fixes the model; the member's own reasoning level still applies.
  const choice = { resolveReasoningEffort: async () => "high" };
  assert.deepEqual(await modelSent([hello], "small", choice), ["small", "high"]);
});

test("a refused token is renewed once, and the same bytes are sent again", async () => {
  // A function, because the body of a Response can be read only once and the last call needs two
  // of them.
  const refused = () => Response.json({ error: { code: "invalid_token" } }, { status: 401 });
  const body = { model: "small", messages: [hello] };
  const renewed = await call({ body, answers: [refused()] });
  assert.equal(renewed.answer.status, 200);
  assert.deepEqual(
    renewed.sent.map(({ headers }) => headers.get("authorization")),
    ["Bearer member", "Bearer renewed"],
  );
  assert.equal(renewed.sent[0]?.text, renewed.sent[1]?.text);
  // After the second refusal the 401 goes to the engine; a third request would mean that the proxy
  // renews without end.
  const twice = await call({ body, answers: [refused(), refused()] });
  assert.deepEqual([twice.answer.status, twice.sent.length], [401, 2]);
});

// The first try goes out as large-cache, by the old list. The refusal makes the proxy refresh, the
// new list has no variant, and the second try names large.
test("a call refused since the organisation's models changed goes out as the current list has it", async () => {
  const refused = () => Response.json({ error: { code: "model_not_found" } }, { status: 400 });
  let facts = FACTS;
  const settings = {
    // Reads the variable at each call, so the retry sees the list that refreshModelFacts has put
    // there.
    resolveModelFacts: async () => facts,
    async refreshModelFacts() {
      facts = parseModelFacts({ data: [{ id: "large", ...levels, context_length: 500_000 }] });
    },
  };
  const asked = { body: { model: "large", messages: [hello] }, ...settings };
  const { answer, sent } = await call({ ...asked, answers: [refused()] });
  assert.equal(answer.status, 200);
  assert.deepEqual(
    sent.map(({ text }) => JSON.parse(text).model),
    ["large-cache", "large"],
  );
  // The list is already the current one, so a refresh would change nothing about the request. The
  // refusal is passed on after one try, instead of the same request being sent again.
  const again = await call({ ...asked, answers: [refused()] });
  assert.deepEqual([again.answer.status, again.sent.length], [400, 1]);
});

// Both answers arrive as 429 with a retry-after of 3 seconds, and only the code differs. For the
// used-up quota the status becomes 400, retry-after goes and the type is set, while the other
// fields of the error are kept.
test("a used-up quota ends the engine's tries, and a rate limit lets it try again", async () => {
  const limited = (code: string) =>
    Response.json(
      { error: { code, message: "Wait.", resets_at: "later" } },
      { status: 429, headers: { "retry-after": "3" } },
    );
  const { answer } = await call({ body: {}, answers: [limited("daily_cap_reached")] });
  assert.deepEqual([answer.status, answer.headers.get("retry-after")], [400, null]);
  assert.deepEqual(await answer.json(), {
    error: {
      type: "invalid_request_error",
      code: "daily_cap_reached",
      message: "Wait.",
      resets_at: "later",
    },
    reference: null,
  });
  const rate = (await call({ body: {}, answers: [limited("rate_limited")] })).answer;
  assert.deepEqual([rate.status, rate.headers.get("retry-after")], [429, "3"]);
  assert.match(await rate.text(), /rate_limited/);
});

// The 500 in the message is a sum of money, but could be taken for a server error's status. The
// text is kept as it is; the status 402 becomes 400, and the type marks the request as invalid.
test("a lasting refusal isn't retried for a number in its text", async () => {
  const error = { code: "budget_used_up", message: "The budget of 500 EUR is used up." };
  const { answer } = await call({ body: {}, answers: [Response.json({ error }, { status: 402 })] });
  assert.equal(answer.status, 400);
  assert.partialDeepStrictEqual(await answer.json(), {
    error: { ...error, type: "invalid_request_error" },
  });
});

// Both calls get the same refusal, so the size of the messages decides. Two long ones make 100,000
// tokens against the 60,000 of small, and the advice is put before the API's own text. One makes
// 50,000, which fits, so its error comes back unchanged.
test("a chat longer than its model can read tells the member how to go on", async () => {
  const error = { code: "too_long", message: "100000 tokens pass the 60000 of small." };
  const refused = async (messages: unknown[]) => {
    const answers = [Response.json({ error }, { status: 400 })];
    const { answer } = await call({ body: { model: "small", messages }, headers: TURN, answers });
    return ((await answer.json()) as { error: typeof error }).error;
  };
  const told = await refused([long, long]);
  assert.match(
    told.message,
    /Choose a model .* take back the message .*Attach .*100000 tokens pass/,
  );
  assert.equal(told.code, error.code);
  assert.deepEqual(await refused([long]), error);
});

/**
 * Rejects with a plain Error, which carries no status. What comes of it depends on the input it is
 * given for: 401 as authorize, 502 as getAccessToken, and no refusal at all as one of the
 * settings.
 */
const failing = async () => {
  throw new Error("no disk");
};

// What remains of a case after its expectations is passed to call as input. The case that is too
// large only declares 300,000,000 bytes, with a body of two characters, so the content-length
// header alone must be enough to refuse it.
for (const { what, status, code, ...input } of [
  {
    what: "from another computer",
    headers: { [REMOTE_ADDRESS_HEADER]: "192.168.1.7" },
    status: 403,
    code: "loopback_only",
  },
  { what: "with a wrong token", authorize: failing, status: 401, code: "unauthorized" },
  {
    what: "with too small a token",
    // An ApiError keeps its own status and code, unlike the plain Error of the case before, which
    // becomes a 401.
    authorize: () => Promise.reject(new ApiError(403, "forbidden", "No.")),
    status: 403,
    code: "forbidden",
  },
  { what: "to another path", path: "/embeddings", status: 404, code: "not_found" },
  { what: "while nobody can sign in", getAccessToken: null, status: 401, code: "not_signed_in" },
  {
    what: "while nobody is signed in",
    getAccessToken: async () => null,
    status: 401,
    code: "not_signed_in",
  },
  {
    what: "without an organisation",
    resolveOrganization: async () => null,
    status: 400,
    code: "missing_org",
  },
  {
    what: "too large to forward",
    headers: { "content-length": "300000000" },
    status: 413,
    code: "payload_too_large",
  },
  {
    what: "whose token can't be renewed",
    getAccessToken: failing,
    status: 502,
    code: "upstream_unreachable",
  },
]) {
  test(`a call ${what} is refused in the model API's form`, async () => {
    const { answer, sent } = await call({ body: {}, ...input });
    const { error } = (await answer.json()) as { error: Record<string, string> };
    // The zero matters as much as the status: none of these calls may reach the model API.
    assert.deepEqual([answer.status, error["code"], sent.length], [status, code, 0]);
    assert.ok(error["message"]);
  });
}

for (const [code, toCheck] of [
  ["INTERNET_DISCONNECTED", /check this computer's internet connection/],
  ["CERT_DATE_INVALID", /check this computer's date and time/],
  ["CERT_AUTHORITY_INVALID", /check this computer's antivirus program/],
] as const) {
  test(`the network's failure ${code} tells the member what to check`, async () => {
    const upstreamFetch = () => Promise.reject(new Error(`net::ERR_${code}`));
    // As the sign-in says it, which renews the token first after an hour without a connection.
    const message = `Brivane could not be reached: login.example: connection (net::ERR_${code}).`;
    const getAccessToken = () => Promise.reject(new Error(message));
    // The same failure can appear in the request itself or earlier, while the token is fetched. In
    // the second case its code sits inside a longer sentence and must still be found.
    for (const without of [{ upstreamFetch }, { getAccessToken }]) {
      const { answer } = await call({ body: {}, ...without });
      assert.match(await answer.text(), toCheck);
    }
  });
}

// Without a network code in it there is no advice to add, so the message must come through
// exactly, with no second "could not be reached" before it.
test("a sign-in that says itself what it could not reach isn't repeated", async () => {
  const message = "Brivane could not be reached: login.example: connection.";
  const getAccessToken = () => Promise.reject(new Error(message));
  const { answer } = await call({ body: {}, getAccessToken });
  assert.equal(((await answer.json()) as { error: Error }).error.message, message);
});

// Only the status changes, from 529 to 503; the body stays the same.
test("an overload with a status that the engine doesn't know is one that it retries", async () => {
  const overloaded = { error: { type: "overloaded_error", message: "Overloaded" } };
  const { answer } = await call({
    body: {},
    answers: [Response.json(overloaded, { status: 529 })],
  });
  assert.deepEqual([answer.status, await answer.json()], [503, overloaded]);
});

// A page with status 200 would look like success, so it becomes a 502. A refusal keeps its status,
// and only its text is replaced.
for (const { page, status, shown } of [
  { page: "a network's sign-in page", status: 200, shown: 502 },
  { page: "a web filter's refusal", status: 403, shown: 403 },
]) {
  test(`${page} doesn't pass for the model's answer, and is told in words`, async () => {
    const headers = { "content-type": "text/html; charset=utf-8" };
    const { answer } = await call({
      body: {},
      answers: [new Response("<html>", { status, headers })],
    });
    assert.equal(answer.status, shown);
    const { error } = (await answer.json()) as { error: Error };
    assert.match(error.message, /could not be reached: a web page answered/);
  });
}

test("a call ends once the model API has been silent for half an hour, however long it has lasted", async (t) => {
  // Only setTimeout is mocked, so promises and streams go on by themselves while the half hours
  // pass at once.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const minutes = (count: number) => t.mock.timers.tick(count * 60_000);
  // Resolved when the proxy calls upstream. Moving the clock before that could miss a timer that
  // isn't set yet.
  const asked = Promise.withResolvers<void>();
  const unanswered = call({
    body: {},
    // Never answers by itself; it fails only when the proxy aborts the signal, as a real fetch
    // would.
    upstreamFetch: (_, init) => {
      asked.resolve();
      return new Promise((_resolve, reject) => {
        init?.signal?.addEventListener("abort", () => reject(new Error("aborted")));
      });
    },
  });
  await asked.promise;
  minutes(30);
  const { answer } = await unanswered;
  assert.equal(answer.status, 502);
  assert.match(await answer.text(), /has sent nothing for 30 minutes/);

  const pieces = new TransformStream<Uint8Array, Uint8Array>();
  const writer = pieces.writable.getWriter();
  let signal: AbortSignal | null | undefined;
  const streamed = await call({
    body: {},
    upstreamFetch: async (_, init) => {
      signal = init?.signal;
      return new Response(pieces.readable);
    },
  });
  const reader = streamed.answer.body!.getReader();
  // Each piece comes after 29 silent minutes, so the call has lasted 58 minutes by the end of the
  // loop. It survives only if every piece starts the half hour afresh.
  for (const piece of ["a", "b"]) {
    minutes(29);
    // Asked for before the write, because a TransformStream can hold a write back until its other
    // side is read.
    const read = reader.read();
    await writer.write(Buffer.from(piece));
    assert.equal(String.fromCharCode(...(await read).value), piece);
  }
  assert.equal(signal?.aborted, false);
  // Now 30 minutes have passed since the last piece. The status of 200 is long sent, so the abort
  // is observed on the signal given to the upstream.
  minutes(30);
  assert.equal(signal?.aborted, true);
});

test("settings that can't be read refuse no call", async () => {
  const { sent } = await call({
    body: { model: "plain" },
    headers: TURN,
    resolveReasoningEffort: failing,
    resolveModelFacts: failing,
    resolveModelLock: failing,
    resolveOrgModel: failing,
  });
  // The level appears although plain takes none by the list: with the facts unreadable, the proxy
  // can't know that, and resolveReasoningEffortToSend names a level when its map is empty.
  assert.equal(sent[0]?.text, '{"model":"plain","reasoning_effort":"high"}');
});

/** Runs the proxy between two real connections, and returns a call as the engine would make it. */
async function between(
  t: TestContext,
  answer: (request: IncomingMessage, response: ServerResponse) => void,
  modelCalls?: ModelCalls,
) {
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  const upstream = createServer(answer).listen(0, "127.0.0.1");
  await once(upstream, "listening");
  const { port } = upstream.address() as AddressInfo;
  const proxy = await serve({
    hostname: "127.0.0.1",
    port: 0,
    fetch: (request) =>
      handleBrivaneProxy({
        request,
        url: new URL(request.url),
        authorize: async () => {},
        resolveOrganization: async () => "org-1",
        getAccessToken: async () => "member",
        upstreamFetch: externalFetch,
        upstreamBase: `http://127.0.0.1:${port}/v1`,
        modelCalls,
      }),
  });
  // The proxy stops first. Closing a server only ends new connections, so the open ones are cut as
  // well; a test that leaves its answer unfinished would otherwise keep them alive.
  t.after(async () => {
    await proxy.stop();
    upstream.close().closeAllConnections();
  });
  const engine = ask({
    port: proxy.port,
    host: "127.0.0.1",
    method: "POST",
    path: "/brivane/v1/chat/completions",
  });
  engine.end("{}");
  // Resolves when the headers arrive, so the body may still be streaming when the test gets the
  // response.
  const [response] = (await once(engine, "response")) as [IncomingMessage];
  return { engine, response };
}

const STREAM = { "content-type": "text/event-stream" };

test("a streamed answer of 2,000 events arrives byte for byte", async (t) => {
  // In UTF-8 å takes two bytes and the owl four, so that cuts at fixed distances fall inside
  // characters.
  const events = Array.from({ length: 2000 }, (_, at) => `data: {"word":"å ${at} 🦉"}\n\n`);
  const whole = Buffer.from(events.join(""));
  const { response } = await between(t, async (_, upstream) => {
    upstream.writeHead(200, STREAM);
    // Cut anywhere, so also inside a character.
    for (let at = 0; at < whole.length; at += 37) {
      upstream.write(whole.subarray(at, at + 37));
      // Since at grows by 37, this holds for every tenth piece (0, 370, 740), and gives the
      // connections time to pass data on between the writes.
      if (at % 10 === 0) await new Promise(setImmediate);
    }
    upstream.end();
  });
  assert.equal(response.headers["content-type"], "text/event-stream");
  assert.ok(whole.equals(await buffer(response)));
});

test("an event goes on before the next one comes, and a client that leaves ends the call", async (t) => {
  const left = Promise.withResolvers<void>();
  const ended = Promise.withResolvers<Ending>();
  const answer = (_: IncomingMessage, upstream: ServerResponse) => {
    upstream.on("close", left.resolve);
    // The response is left open, so the first event can reach the client only if the proxy doesn't
    // wait for more.
    upstream.writeHead(200, STREAM).write("data: 1\n\n");
  };
  const watch = () => ({ read() {}, end: ended.resolve });
  const { engine, response } = await between(t, answer, {
    start: () => ({ traceparent: undefined, fail() {}, watch }),
  });
  const [first] = await once(response, "data");
  assert.equal(String(first), "data: 1\n\n");
  // The client leaves in the middle of the answer. That has to close the upstream connection, and
  // be recorded with the ending "left".
  engine.destroy();
  await left.promise;
  assert.equal(await ended.promise, "left");
});

// Cut off after its first event has been written. If the proxy simply ended its own response
// there, the client would take the piece for the full answer; a reset connection makes the read
// fail.
test("an answer that the model API breaks off doesn't pass for a whole one", async (t) => {
  const { response } = await between(t, (_, upstream) => {
    upstream.writeHead(200, STREAM).write("data: 1\n\n", () => upstream.destroy());
  });
  await assert.rejects(buffer(response), { code: "ECONNRESET" });
});
