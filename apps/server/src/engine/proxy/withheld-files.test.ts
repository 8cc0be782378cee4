/*
 * Checks which file parts of a prompt are replaced by a note before the engine gets it, and that
 * other bodies stay as they were sent. Most tests call the filter directly on a prompt built
 * around one address. The last one sends whole requests through the proxy to a recording engine
 * and compares what arrives there. They share one temporary home, whose layout and token file must
 * exist before the first of them runs.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { pathToFileURL } from "node:url";
import { type Roots, resolveRoots, serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { createEngineInstances } from "../../core/engine-client/instances.ts";
import { startRecordingEngine } from "../../core/engine-client/testing/recording-engine.ts";
import { readEngineRequest } from "./engine-request.ts";
import { createPermissionAnswers } from "./permission-answers.ts";
import { proxyOpencodeRequest } from "./proxy.ts";
import { withoutPlenvoFileParts } from "./withheld-files.ts";

let home: string;
let roots: Roots;
before(async () => {
  // The temporary folder can itself lie behind a symbolic link, as on macOS. With its real path,
  // the paths expected below agree with resolved ones.
  home = await realpath(await mkdtemp(join(tmpdir(), "withheld-")));
  // Set before any folders are worked out. The proxy looks them up by itself in the last test,
  // without being given this home, and must arrive at the same token file.
  process.env["OMBRELAY_MACHINE_ROOT"] = join(home, "app");
  roots = serverRoots({ home });
  await mkdir(roots.server.dir, { recursive: true });
  await writeFile(roots.server.tokensFile, "token");
  // A link outside the app's folders that leads to a file inside them.
  await symlink(roots.server.tokensFile, join(home, "notes.txt"));
});
after(() => rm(home, { recursive: true }));

/**
 * Mentions a file address in mere words, with quotes around another, and must come through
 * unchanged.
 */
const text = { type: "text", text: 'My "file" is file:///x' };
const note = (why: string) => ({
  type: "text",
  text: `(${why}, so it was not attached.)`,
  synthetic: true,
});
const own = (path: string) => note(`${path} is in Brivane Plenvo's own folders`);

/**
 * Returns a fixed phrase if the filter gave back the same array, not just an equal one. Otherwise
 * it checks that the text part and the other fields survived, and returns what took the file
 * part's place.
 */
async function forwarded(url: unknown, layout = roots) {
  const prompt = { agent: "a", parts: [text, { type: "file", url, mime: "x" }], system: "s" };
  const body = new TextEncoder().encode(JSON.stringify(prompt));
  const asked = readEngineRequest("POST", "/opencode/session/ses_1/command");
  const sent = await withoutPlenvoFileParts(asked, body, () => layout);
  if (sent === body) return "the very bytes";
  const { parts, ...rest } = JSON.parse(new TextDecoder().decode(sent));
  assert.deepEqual([parts[0], rest], [text, { agent: "a", system: "s" }]);
  return parts[1];
}

test("the app's own files are left out of a prompt, however their address is written", async (t) => {
  const warned = t.mock.method(console, "warn", () => {});
  const { tokensFile, runtimeDb, dir } = roots.server;
  const address = pathToFileURL(tokensFile).href;
  // URL parsing ignores the case of the scheme, drops tabs and newlines, and trims spaces and
  // control characters at the ends, so these are all the token file's address.
  for (const url of [
    address,
    ` ${address.replace("file", "FI\tLE")}\n`,
    `\u0001${address}?start=1`,
  ]) {
    assert.deepEqual(await forwarded(url), own(tokensFile));
  }
  assert.deepEqual(warned.mock.calls[0]?.arguments, [
    `[plenvo-folders] ${tokensFile} is in Brivane Plenvo's own folders and was not attached`,
  ]);
  // Neither a database's side file nor "new" was created here, so a file needn't exist to be left
  // out. For the link, the note names the path as sent and not its target.
  for (const path of [`${runtimeDb}-wal`, join(dir, "new"), join(home, "notes.txt")]) {
    assert.deepEqual(await forwarded(pathToFileURL(path).href), own(path));
  }
});

test("other files and addresses pass untouched", async () => {
  const paths = [join(roots.agent.root, "x"), join(roots.content.root, "x"), join(home, "x")];
  // The word "file" in an address isn't enough: the scheme decides. Values that aren't text must
  // not make the filter throw.
  const addresses = ["https://x/file:", "data:,file:///x", "file", 7, null];
  for (const url of [...paths.map((path) => pathToFileURL(path).href), ...addresses]) {
    assert.equal(await forwarded(url), "the very bytes", String(url));
  }
});

test("an address that names no file here doesn't cost the member the message", async () => {
  // A Windows layout on any computer. A file address without a drive letter names no path there,
  // and an encoded slash is refused in a path on other systems, too.
  const windows = resolveRoots({
    platform: "win32",
    env: {},
    home: "C:\\m",
    userData: "C:\\m\\app",
  });
  for (const [url, layout] of [
    ["file:///mnt/c/Users/x", windows],
    ["file:///a%2Fb", roots],
  ] as const) {
    assert.deepEqual(await forwarded(url, layout), note(`${url} is not a file on this computer`));
  }
});

test("every way to a prompt route is watched, and anything else arrives byte for byte", async (t) => {
  t.mock.method(console, "warn", () => {});
  const engine = await startRecordingEngine(t);
  const workspace = {
    ...{ id: "ws_1", name: "Site", path: home, preset: "starter" },
    ...{ workspaceType: "local", baseUrl: engine.baseUrl },
  };
  const engineInstances = createEngineInstances();
  // There is no managed engine state here, so the proxy would rethrow a failed call as it is and
  // the test would show the real cause.
  const config = { workspaces: [workspace], engineInstances } as unknown as ServerConfig;
  const permissions = createPermissionAnswers(async () => false);
  const post = async (path: string, body: string | Uint8Array<ArrayBuffer>) => {
    const request = new Request(`http://127.0.0.1/opencode${path}`, { method: "POST", body });
    const url = new URL(request.url);
    const asked = readEngineRequest("POST", url.pathname);
    await proxyOpencodeRequest({ config, request, url, asked, workspace, permissions, call: {} });
    return engine.asked.at(-1);
  };
  const secret = pathToFileURL(roots.server.tokensFile).href;
  const prompt = `{ "parts": [ {"type":"file", "url":"${secret}"} ], "model" : 1.0 }`;
  // Different spellings of prompt routes, with an encoded slash, a doubled slash, a capital letter
  // or a suffix after a semicolon.
  for (const path of [
    "/session/a/prompt_async",
    "/session/a%2Fmessage",
    "//Session/a/message;x",
    "/session/a/message%3Bx/y",
  ]) {
    const asked = await post(path, prompt);
    // A changed body is written anew, so its spaces are gone and 1.0 has become 1.
    assert.equal(asked?.body, JSON.stringify({ parts: [own(roots.server.tokensFile)], model: 1 }));
    // The length must be that of the rewritten body, in bytes.
    assert.equal(Number(asked.headers["content-length"]), Buffer.byteLength(asked.body));
  }
  // A shell call isn't a prompt route, so the same body keeps even its spaces and its 1.0.
  assert.equal((await post("/session/a/shell", prompt))?.body, prompt);
  // Nothing to replace in these: an escaped "file:" in plain text, which rewriting would unescape,
  // a surplus brace that makes the JSON invalid, and a bare null.
  for (const body of [
    '{ "parts" : [{"type":"text","text":"\\u0066ile:"}] }',
    `${prompt}}`,
    "null",
  ]) {
    assert.equal((await post("/session/a/message", body))?.body, body);
  }
  // The engine accepts such invalid text too.
  const cut = Buffer.concat([
    Buffer.from(prompt.slice(0, -1)),
    Buffer.from(',"x":"\xff"}', "latin1"),
  ]);
  // The byte 0xFF is invalid in UTF-8, yet the file part must still go. If no request was
  // recorded, the fallback contains "file:" and fails the test.
  assert.doesNotMatch((await post("/session/a/message", cut))?.body ?? secret, /file:/);
});
