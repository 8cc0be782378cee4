/*
 * Checks who may send which request to the engine, which bodies count as setting a chat's rules,
 * and which folders a request may name. The access cases need no disk: a request line goes through
 * `readEngineRequest` and on to the gate for three callers. The folder cases share a real
 * directory tree with a link in it, made once before the tests; `confine` returns either the
 * confined request or the code of its refusal.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtemp, realpath, rm, symlink } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";
import type { ServerConfig } from "../../core/config/server-config.ts";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import type { Actor } from "../../core/http/actor.ts";
import { hashToken } from "../../core/http/tokens.ts";
import { readEngineRequest } from "./engine-request.ts";
import {
  assertOpencodeProxyAllowed,
  confineOpencodeRequest,
  heldOpencodeDirectories,
  setsSessionPermission,
} from "./gates.ts";

const config = { token: "the server's" } as ServerConfig;
/**
 * The hash matches the server's own token, so a reply to a question from this actor is refused
 * outside the window.
 */
const actorOf = (scope: string) =>
  ({ type: "remote", tokenHash: hashToken(config.token), scope }) as Actor;

/** What the server's own token gets: "open", "window" for the desktop's own window alone, "closed". */
for (const [request, access] of [
  ["GET /opencode/session", "open"],
  ["POST /opencode/session/ses_1/message", "open"],
  ["GET /opencode/permission", "open"],
  ["GET /opencode/config", "open"],
  ["PATCH /opencode/config", "open"],
  ["POST /opencode/mcp", "open"],
  ["GET /opencode/provider/auth", "open"],
  ["GET /opencode/api/session", "open"],
  ["POST /opencode/permission/per_1/reply", "window"],
  ["GET /opencode/question", "open"],
  ["POST /opencode/question/que_1/reply", "window"],
  ["POST /opencode/Question%2Fque_1/reject", "window"],
  ["POST /opencode//PERMISSION/per_1/reply/", "window"],
  ["POST /opencode/permission%2Fper_1/repl%79", "window"],
  ["post /opencode/session/ses_1/permissions/per_1", "window"],
  ["POST /opencode/api/session/ses_1/permission/per_1/reply", "window"],
  ["DELETE /opencode/%61uth/x", "window"],
  ["GET /opencode/%61uth/%ff", "window"],
  ["GET /opencode/auth;x/brivane", "window"],
  ["GET /opencode/global/config", "window"],
  ["PUT /opencode/provider/brivane", "window"],
  ["POST /opencode/experimental/session/move", "closed"],
  ["POST /opencode/Experimental%2Fsession%3Bx/MOVE", "closed"],
  ["POST /opencode/api/session", "closed"],
  ["POST /opencode/%2Fapi/session", "closed"],
  ["POST /opencode/API;x/session", "closed"],
  ["POST /opencode/api/session/;x/permission/per_1/reply", "closed"],
] as const) {
  test(`${request} is ${access}`, () => {
    const [method = "", path = ""] = request.split(" ");
    const allows = (scope: string, fromWindow: boolean) => {
      try {
        // The gate sees decoded segments: "Experimental%2Fsession%3Bx/MOVE" arrives as
        // experimental, session, move. "api/session/;x/permission/per_1/reply" is cut to
        // "api/session", so it holds no permission reply and is refused as a v2 write.
        const asked = readEngineRequest(method, path, fromWindow);
        assertOpencodeProxyAllowed(config, actorOf(scope), asked);
        return true;
      } catch (error) {
        // A failed assertion in the catch still escapes, so an error other than a 403 fails the
        // test instead of passing for a refusal.
        assert.equal((error as { status?: number }).status, 403);
        return false;
      }
    };
    assert.equal(allows("collaborator", false), access === "open");
    assert.equal(allows("collaborator", true), access !== "closed");
    assert.equal(allows("viewer", true), access !== "closed" && method === "GET");
  });
}

for (const { request, body, sets } of [
  { request: "POST /opencode/session", body: '{"permission":[]}', sets: true },
  { request: "POST /opencode/session", body: '\ufeff{"\\u0070ermission":[]}', sets: true },
  { request: "PATCH /opencode/Session/ses_1", body: '{"permission":[]}', sets: true },
  { request: "POST /opencode/session;/ses_1/message", body: '{"permission":[]}', sets: true },
  { request: "POST /opencode/session", body: "permission=allow", sets: true },
  { request: "POST /opencode/session", body: '{"title":"permission"}', sets: false },
  { request: "POST /opencode/session", body: '["permission"]', sets: false },
  { request: "POST /opencode/session/ses_1/message", body: '{"permission":[]}', sets: false },
]) {
  test(`${request} with ${body} ${sets ? "sets" : "leaves"} the chat's rules`, () => {
    const [method = "", path = ""] = request.split(" ");
    assert.equal(setsSessionPermission(readEngineRequest(method, path), Buffer.from(body)), sets);
  });
}

let root = "";
before(async () => {
  // The system's temporary folder can itself lie behind a link, and the expected values below are
  // resolved paths.
  root = await realpath(await mkdtemp(join(tmpdir(), "gates-")));
  // The bare % is an invalid escape, so a name that is decoded or encoded once too often or too
  // seldom shows up.
  await mkdir(join(root, "site 50%"));
  await mkdir(join(root, "other"));
  await symlink(join(root, "site 50%"), join(root, "link"));
});
after(() => rm(root, { recursive: true }));

/** Asks the engine of the project here, or of a workspace elsewhere. */
async function confine(query: string, headers: Record<string, string> = {}, place = "here") {
  // Asked "here", the first workspace allows its path and "/srv/app". Asked "there", the second
  // allows "/far" and, through the shared `baseUrl`, "C:\far". "/farther" has another `baseUrl`,
  // and "/away" is refused because a remote workspace's `path` isn't collected.
  const workspaces = [
    { workspaceType: "local", path: join(root, "site 50%"), directory: "/srv/app" },
    { workspaceType: "remote", path: "/away", directory: "/far", baseUrl: "http://a" },
    { workspaceType: "remote", path: "", directory: "C:\\far", baseUrl: "http://a" },
    { workspaceType: "remote", path: "", directory: "/farther", baseUrl: "http://b" },
  ] as WorkspaceInfo[];
  const held = heldOpencodeDirectories(workspaces, workspaces[place === "here" ? 0 : 1]!);
  const address = new URL(`http://127.0.0.1/opencode/session${query}`);
  try {
    return await confineOpencodeRequest(held, address, new Headers(headers));
  } catch (error) {
    return (error as { code: string }).code;
  }
}

test("A held folder is passed on as sent, and one named through a link as it is held", async () => {
  const site = join(root, "site 50%");
  const link = join(root, "link");
  const once = encodeURIComponent;

  // `directory` is encoded twice because the query parser removes one layer and `decodedOnce` the
  // other; `location[directory]` has just the parser's layer. A rebuilt query would spell the
  // brackets as %5B, so the equal `search` shows that it was passed on untouched.
  const sent = `?directory=${once(once(site))}&x=1+2&location[directory]=${once("/srv/app")}`;
  const { search } = new URL(`http://127.0.0.1/${sent}`);
  const headers = { "x-opencode-directory": once(site) };
  const folders = [site, "/srv/app"];
  assert.deepEqual(await confine(sent, headers), { search, header: undefined, folders });

  const linked = `?directory=${once(once(link))}&location%5Bdirectory%5D=${once(link)}&a=`;
  const confined = await confine(linked, { "x-opencode-directory": once(link) });
  assert.ok(typeof confined === "object");
  assert.equal(confined.header, site);
  const query = new URLSearchParams(confined.search);
  // One layer of encoding must remain after parsing, as in the request, while the header and
  // `location[directory]` carry the plain folder.
  assert.equal(query.get("directory"), once(site));
  assert.equal(query.get("location[directory]"), site);
  assert.equal(query.get("a"), "");
});

test("A folder of another computer is open there alone, and never looked up here", async () => {
  const answers = async (directory: string, place: string) => {
    const confined = await confine("", { "x-opencode-directory": directory }, place);
    return typeof confined === "object";
  };
  // Names for another computer are compared letter by letter, so "/far/" fails where "/far"
  // passes. The link leads to a held folder, but that is found out on this disk and so counts here
  // alone.
  for (const [directory, here, there] of [
    ["/far", false, true],
    ["C:%5Cfar", false, true],
    ["/far/", false, false],
    ["/farther", false, false],
    ["/away", false, false],
    ["/srv/app", true, false],
    [encodeURIComponent(join(root, "link")), true, false],
  ] as const) {
    assert.equal(await answers(directory, "here"), here, directory);
    assert.equal(await answers(directory, "there"), there, directory);
  }
});

test("No other folder, and none of the engine's own workspaces, is reached", async () => {
  const other = encodeURIComponent(join(root, "other"));
  const refused = "directory_not_allowed";
  assert.equal(await confine("?directory=/etc"), refused);
  assert.equal(await confine("?directory=site"), refused);
  assert.equal(await confine(`?directory=/srv/app&directory=${other}`), refused);
  assert.equal(await confine(`?%64irectory=${other}`), refused);
  assert.equal(await confine(`?location%5Bdirectory%5D=${other}`), refused);
  assert.equal(await confine("", { "x-opencode-directory": other }), refused);
  // This begins with a held folder but climbs out of it once decoded, so a matching prefix must
  // not be enough.
  assert.equal(await confine("", { "x-opencode-directory": `/srv/app/..%2f..${other}` }), refused);
  assert.equal(await confine("", { "x-opencode-directory": "/away" }), refused);

  assert.equal(await confine("?workspace=w"), "workspace_not_allowed");
  assert.equal(await confine("?location[workspace]=w"), "workspace_not_allowed");
  assert.equal(await confine("", { "x-opencode-workspace": "w" }), "workspace_not_allowed");
  // Empty values name nothing: they pass both checks, and the query is returned as it came.
  const empty = { search: "?workspace=&directory=", header: undefined, folders: [] };
  assert.deepEqual(await confine(empty.search, { "x-opencode-workspace": "" }), empty);
});
