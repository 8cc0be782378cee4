/*
 * Drives a running cloud over HTTP, as its clients do. Most tests share one cloud, which starts
 * before them and stops after them, so a fault that a test sets must be used up by that test, or
 * it would hit the next. The chat tests send a conversation, gather the streamed answer into text
 * and a tool call, append a made-up tool result and send the whole conversation again. The test
 * with another model starts a cloud of its own, because the model is chosen at the start.
 */
import assert from "node:assert/strict";
import { createHash, createPublicKey, randomBytes, verify } from "node:crypto";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { after, before, test } from "node:test";
import { type Cloud, startCloud } from "./index.ts";

let cloud: Cloud;
before(async () => {
  cloud = await startCloud();
});
after(() => cloud.stop());

const TOOLS = ["read", "write", "glob"].map((name) => ({ type: "function", function: { name } }));

/**
 * `more` is spread last, so a test can replace the model or add fields. The default for the last
 * parameter is read at each call, when `before` has already filled `cloud`.
 */
const ask = (messages: unknown[], more = {}, { modelApi, accessToken } = cloud) =>
  fetch(`${modelApi}/chat/completions`, {
    method: "POST",
    headers: { authorization: `Bearer ${accessToken}` },
    body: JSON.stringify({ model: "zur-5.3-flash", tools: TOOLS, messages, ...more }),
  });

/**
 * Gathers a server-sent stream into one answer. Frames are parted by blank lines, and "[DONE]"
 * must come last; it is taken off before the rest is parsed as JSON. The finish reason is expected
 * in the last frame but one, and the usage in the last.
 */
async function streamed(messages: unknown[]) {
  const answer = await ask(messages, { stream: true });
  const lines = (await answer.text()).split("\n\n").filter(Boolean);
  assert.equal(lines.pop(), "data: [DONE]");
  const frames = lines.map((line) => JSON.parse(line.replace("data: ", "")));
  // A frame with an empty `choices` list adds nothing here.
  const deltas = frames.flatMap(({ choices }) =>
    choices.map((choice: { delta: object }) => choice.delta),
  );
  // The arguments of a call arrive as fragments of JSON text, which can be parsed only once
  // joined. The id and name are read from the first fragment. All fragments are taken as one call,
  // so an answer with two calls would not parse.
  const calls = deltas.flatMap((delta) => delta.tool_calls ?? []);
  return {
    text: deltas.map((delta) => delta.content ?? "").join(""),
    call: calls[0] && {
      id: calls[0].id,
      name: calls[0].function.name,
      args: JSON.parse(calls.map((call) => call.function.arguments).join("")),
    },
    argumentPieces: calls.length,
    finish: frames.at(-2).choices[0].finish_reason,
    usage: frames.at(-1).usage,
  };
}

/**
 * Gives the two messages that follow a tool call: the assistant's own call, and the tool's answer
 * tied to it by the same id. The arguments go back to JSON text, the form in which the API carries
 * them.
 */
const called = ({ id, name, args }: { id: string; name: string; args: object }, answer: string) => [
  {
    role: "assistant",
    content: "",
    tool_calls: [{ id, type: "function", function: { name, arguments: JSON.stringify(args) } }],
  },
  { role: "tool", tool_call_id: id, content: answer },
];

test("a streamed answer calls a tool, and goes on from its result to the end", async () => {
  const messages: unknown[] = [
    { role: "user", content: "write a haiku to poem.txt, then list the files" },
  ];
  const first = await streamed(messages);
  assert.equal(first.call.name, "write");
  assert.equal(first.call.args.filePath, "poem.txt");
  assert.equal(first.finish, "tool_calls");
  // More than two pieces show that the arguments really come split up, so that the joining in
  // `streamed` is put to use.
  assert.ok(first.argumentPieces > 2);
  assert.ok(first.usage.prompt_tokens > 0);

  // Each request carries the conversation so far. The second answer moves on to listing the files
  // because the finished write is now among the messages.
  messages.push(...called(first.call, "Wrote poem.txt."));
  const second = await streamed(messages);
  assert.equal(second.call.name, "glob");

  messages.push(...called(second.call, "poem.txt\nnotes.md"));
  const last = await streamed(messages);
  assert.equal(last.call, undefined);
  assert.equal(last.finish, "stop");
  // The `s` flag lets the dot cross line breaks. The pattern also fixes the order: the write is
  // told before the list.
  assert.match(last.text, /wrote poem\.txt.*notes\.md/s);
});

test("a refused tool call is told with its reason, and what rests on it isn't tried", async () => {
  const asked = { role: "user", content: "read ../b.md then write x to c.md" };
  const { call } = await streamed([asked]);
  // The bracketed code at the front is for programs. The pattern below wants the reason right
  // after the colon, so the code must not appear there.
  const refusal = "[outside-folders] ../b.md lies outside this chat's folders.";
  const { text, ...last } = await streamed([asked, ...called(call, refusal)]);
  assert.equal(last.call, undefined);
  assert.match(text, /couldn't read \.\.\/b\.md: \.\.\/b\.md lies outside.*didn't write c\.md/s);
});

// A case without `content` asks to read b.md. The folder listing starts with a bracket, as a coded
// refusal does, yet must be told as a successful read.
for (const { content = "read b.md", answer, told } of [
  { answer: "EACCES: permission denied, open 'b.md'", told: /couldn't read b\.md: EACCES/ },
  { answer: "[DIR] Archive\n[FILE] b.md", told: /I read b\.md:.*\[DIR\] Archive/s },
  {
    content: "write x to b.md",
    answer: "b.md was not replaced: it has changed.",
    told: /couldn't write b\.md/,
  },
]) {
  // The listing has two lines, and only the first goes into the test's name.
  test(`"${answer.split("\n")[0]}" is told as what it is`, async () => {
    const asked = { role: "user", content };
    const { call } = await streamed([asked]);
    assert.match((await streamed([asked, ...called(call, answer)])).text, told);
  });
}

// Each case spoils a valid request in one way, either by a second message or by fields that `ask`
// spreads over its own.
for (const { rule, message, more } of [
  { rule: "an unknown reasoning level", more: { reasoning_effort: "huge" } },
  {
    rule: "a level for a model that takes none",
    more: { model: "zur-5.3-plain", reasoning_effort: "low" },
  },
  { rule: "an empty assistant message", message: { role: "assistant", content: " " } },
  { rule: "a reply longer than the window leaves room for", more: { max_tokens: 199_999 } },
]) {
  test(`the model API refuses ${rule}`, async () => {
    const hello = { role: "user", content: "hello there" };
    const answer = await ask(message ? [hello, message] : [hello], more);
    assert.equal(answer.status, 400);
    const { error } = (await answer.json()) as { error: { code: string; message: string } };
    assert.ok(error.code && error.message);
  });
}

test("a stream is cut when asked, once, and the next one is whole", async () => {
  const hello = [{ role: "user", content: "hello" }];
  // The POST to the page isn't counted as a call, so `times=1` is left for the next chat request.
  // Three pieces of it pass, and the connection breaks at the fourth.
  await fetch(cloud.page, { method: "POST", body: "cut=3,only=/v1/chat,times=1" });
  const cut = await ask(hello, { stream: true });
  // The status is still 200, since the headers leave before the cut. Only reading the body fails.
  assert.equal(cut.status, 200);
  await assert.rejects(cut.text());
  assert.equal((await streamed(hello)).finish, "stop");
});

test("a quota refusal has the model API's form and leaves other calls alone", async () => {
  // The quota fault meets only chat calls. The request for the models therefore passes and leaves
  // `times` at 1 for the chat call after it.
  cloud.changeFaults("quota,times=1");
  const headers = { authorization: `Bearer ${cloud.accessToken}` };
  assert.equal((await fetch(`${cloud.modelApi}/models`, { headers })).status, 200);
  const answer = await ask([{ role: "user", content: "hello" }]);
  assert.equal(answer.status, 429);
  const { error } = (await answer.json()) as { error: { code: string; resets_at: string } };
  assert.equal(error.code, "daily_cap_reached");
  // The reset is the next midnight UTC, so it lies ahead at any time of day.
  assert.ok(Date.parse(error.resets_at) > Date.now());
});

test("a sign-in gives tokens that are checked, renewed once and revoked together", async () => {
  const discovery = await fetch(`${cloud.signIn}.well-known/openid-configuration`);
  const provider = (await discovery.json()) as Record<string, string>;
  // 48 random bytes give 64 base64url characters, within the 43 to 128 that PKCE allows for a
  // verifier.
  const verifier = randomBytes(48).toString("base64url");
  const redirect_uri = "http://127.0.0.1:47813/callback";
  const client_id = cloud.clientId;

  // Plays the browser's part, and returns a new code at each call. The redirect isn't followed,
  // because nothing needs to listen at the callback: the code is read from the `location` header.
  async function authorize() {
    const query = new URLSearchParams({
      response_type: "code",
      client_id,
      redirect_uri,
      scope: "openid offline_access email profile",
      state: "state-1",
      nonce: "nonce-1",
      code_challenge: createHash("sha256").update(verifier).digest("base64url"),
      code_challenge_method: "S256",
    });
    const address = `${provider.authorization_endpoint}?${query}`;
    const answer = await fetch(address, { redirect: "manual" });
    const back = new URL(answer.headers.get("location") ?? "");
    assert.equal(back.origin + back.pathname, redirect_uri);
    assert.equal(back.searchParams.get("state"), "state-1");
    return back.searchParams.get("code") ?? "";
  }
  // An empty body becomes `{}`, since `JSON.parse` would throw on it.
  const post = async (address: string | undefined, form: Record<string, string>) => {
    const body = new URLSearchParams({ client_id, ...form });
    const answer = await fetch(address ?? "", { method: "POST", body });
    return JSON.parse((await answer.text()) || "{}");
  };
  const redeem = (code: string, code_verifier: string) =>
    post(provider.token_endpoint, {
      grant_type: "authorization_code",
      code,
      redirect_uri,
      code_verifier,
    });
  const renew = (refresh_token: string) =>
    post(provider.token_endpoint, { grant_type: "refresh_token", refresh_token });
  const statusFor = async (token: string) => {
    const headers = { authorization: `Bearer ${token}` };
    return (await fetch(`${cloud.modelApi}/me/memberships`, { headers })).status;
  };

  // A try with the wrong verifier spends the code: the right verifier is refused afterwards too.
  // Hence the new code for the sign-in below.
  const tried = await authorize();
  assert.equal((await redeem(tried, "another verifier")).error, "invalid_grant");
  assert.equal((await redeem(tried, verifier)).error, "invalid_grant");

  const tokens = await redeem(await authorize(), verifier);
  const [head, claims, signature] = tokens.id_token.split(".");
  const { keys } = (await (await fetch(provider.jwks_uri ?? "")).json()) as {
    keys: [import("node:crypto").JsonWebKey];
  };
  const key = createPublicKey({ key: keys[0], format: "jwk" });
  // The signature covers the first two parts as they were sent, still encoded and joined by a dot,
  // not the JSON inside them.
  const signed = Buffer.from(`${head}.${claims}`);
  assert.ok(verify("RSA-SHA256", signed, key, Buffer.from(signature, "base64url")));
  const { iss, aud, nonce } = JSON.parse(Buffer.from(claims, "base64url").toString());
  assert.deepEqual({ iss, aud, nonce }, { iss: provider.issuer, aud: client_id, nonce: "nonce-1" });

  assert.equal(await statusFor(tokens.access_token), 200);
  assert.equal(await statusFor("made-up"), 401);
  // Renewing replaces the refresh token, so using the old one again must fail. Revoking the new
  // one then ends the access token that came with it as well.
  const renewed = await renew(tokens.refresh_token);
  assert.equal((await renew(tokens.refresh_token)).error, "invalid_grant");
  await post(provider.revocation_endpoint, { token: renewed.refresh_token });
  assert.equal((await renew(renewed.refresh_token)).error, "invalid_grant");
  assert.equal(await statusFor(renewed.access_token), 401);
});

test("with another model set, calls go there with its name and key, and come back as they are", async () => {
  const frames = 'data: {"choices":[]}\n\ndata: [DONE]\n\n';
  const seen: { key?: string; body: Record<string, unknown> }[] = [];
  const model = createServer(async (request, response) => {
    const body = JSON.parse(await text(request));
    seen.push({ key: request.headers.authorization ?? "", body });
    // `seen` already holds the current call, so the first gets 200 and later ones 401.
    response.writeHead(seen.length === 1 ? 200 : 401, { "content-type": "text/event-stream" });
    response.end(frames);
  }).listen(0, "127.0.0.1");
  await once(model, "listening");
  const url = `http://127.0.0.1:${(model.address() as AddressInfo).port}/v1/`;
  const other = await startCloud({ otherModel: { url, model: "their-model", key: "their-key" } });
  try {
    const hello = [{ role: "user", content: "hello" }];
    const answer = await ask(hello, { stream: true, reasoning_effort: "max" }, other);
    // Compared as text rather than parsed, so that any change to the frames on the way would show.
    assert.equal(await answer.text(), frames);
    assert.equal(seen[0]?.key, "Bearer their-key");
    assert.equal(seen[0]?.body.model, "their-model");
    assert.deepEqual(seen[0]?.body.messages, hello);
    // A refused key must not read as the member's refused token.
    assert.equal((await ask(hello, {}, other)).status, 400);
  } finally {
    // Both servers are closed even when an assertion fails, as an open one could keep the test
    // process running.
    await other.stop();
    model.close();
  }
});
