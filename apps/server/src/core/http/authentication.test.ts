/*
 * Runs each authentication mode against real Request objects and compares the outcome with an
 * expected actor or an expected refusal. Tokens come from a small in-memory table, while the
 * desktop's member key comes from a port that is installed globally. Tests that install the port
 * therefore have to put it back, or the key would carry over into later ones. The last test covers
 * the scope check that handlers make after authentication.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import type { ServerConfig } from "../config/server-config.ts";
import { setArtifactsPort } from "../desktop-slots/artifacts-port.ts";
import { MEMBER_HEADER } from "../desktop-slots/member-request.ts";
import { authenticate, requireClientScope } from "./authentication.ts";
import type { AuthMode } from "./routing.ts";
import { hashToken, type TokenScope } from "./tokens.ts";

const SCOPES: Record<string, TokenScope> = { O: "owner", C: "collaborator", V: "viewer" };
const tokens = { scopeForToken: async (token: string) => SCOPES[token.trim()] };

/**
 * The configuration holds nothing but the host token, the one field authenticate reads from it.
 */
const check = (auth: AuthMode, headers: Record<string, string>, hostToken = "H") => {
  const request = new Request("http://127.0.0.1/", { headers });
  return authenticate(auth, request, { hostToken } as ServerConfig, tokens);
};

/**
 * The port is shared by the whole module, so the hook resets it to null once the test ends.
 */
function installPort(t: TestContext) {
  setArtifactsPort({ memberKey: "K" } as Parameters<typeof setArtifactsPort>[0]);
  t.after(() => setArtifactsPort(null));
}

const bearer = (token: string) => ({ Authorization: `Bearer ${token}` });
const host = (token: string) => ({ "X-Ombrelay-Host-Token": token });
const member = (key: string) => ({ [MEMBER_HEADER]: key });

const NO_CLIENT = { status: 401, code: "unauthorized", message: "Invalid bearer token" };
const NO_HOST = { status: 401, code: "unauthorized", message: "Invalid host token" };
const NO_WINDOW = {
  status: 403,
  code: "forbidden",
  message: "Only the desktop's own window can do this.",
};

test("each mode admits whom it names, and nobody else", async (t) => {
  installPort(t);
  const remote = (token: string, scope: TokenScope) => {
    return { type: "remote", tokenHash: hashToken(token), scope };
  };
  const theHost = { type: "host", tokenHash: hashToken("H"), scope: "owner" };
  // An expected value with a "code" is a refusal, any other is the result. A member key alone
  // gives the 401 of the client check, since that runs before the window check. In "host" mode a
  // wrong host token still lets an owner's bearer token through, but not a collaborator's.
  for (const [auth, headers, expected] of [
    ["none", {}, undefined],
    ["client", bearer("V"), remote("V", "viewer")],
    ["client", { Authorization: "bearer \t C" }, remote("C", "collaborator")],
    [
      "client",
      { ...bearer("O"), "X-Ombrelay-Client-Id": "" },
      { ...remote("O", "owner"), clientId: "" },
    ],
    ["client", {}, NO_CLIENT],
    ["client", bearer("unknown"), NO_CLIENT],
    ["client", { Authorization: "Bearer" }, NO_CLIENT],
    ["client", { Authorization: "Basic V" }, NO_CLIENT],
    ["client", host("H"), NO_CLIENT],
    ["window", { ...bearer("C"), ...member("K") }, remote("C", "collaborator")],
    ["window", { ...bearer("C"), ...member("k") }, NO_WINDOW],
    ["window", bearer("O"), NO_WINDOW],
    ["window", member("K"), NO_CLIENT],
    ["host", host("H"), theHost],
    ["host", { ...host("wrong"), ...bearer("O") }, remote("O", "owner")],
    ["host", { ...host("wrong"), ...bearer("C") }, NO_HOST],
    ["host", bearer("H"), NO_HOST],
    ["host-token", host("H"), theHost],
    ["host-token", bearer("O"), NO_HOST],
  ] as const) {
    const told = `${auth} ${JSON.stringify(headers)}`;
    if (expected && "code" in expected) await assert.rejects(check(auth, headers), expected, told);
    else assert.deepEqual(await check(auth, headers), expected, told);
  }
});

test("a secret that was never set admits nobody", async (t) => {
  // Both the configured token and the header are empty here, so a plain comparison would find them
  // equal.
  await assert.rejects(check("host-token", host(""), ""), NO_HOST);
  await assert.rejects(check("window", { ...bearer("C"), ...member("") }), NO_WINDOW);
  installPort(t);
  // Replaces the port just installed with one that has no memberKey; the first call is still
  // needed for its cleanup hook. The header "undefined" would match if the absent key were turned
  // into a string.
  setArtifactsPort({} as Parameters<typeof setArtifactsPort>[0]);
  await assert.rejects(check("window", { ...bearer("C"), ...member("undefined") }), NO_WINDOW);
});

test("a mode without a check lets nobody through", async () => {
  await assert.rejects(check("later" as AuthMode, bearer("O")), /No check is written for .* later/);
});

test("handlers can ask for a larger scope", () => {
  const scopes = ["viewer", "collaborator", "owner"] as const;
  for (const [rank, scope] of scopes.entries()) {
    const actor = { type: "remote", tokenHash: "", scope } as const;
    // Positions in the list serve as ranks: a viewer (0) asking for collaborator (1) is refused,
    // while an owner (2) passes all three.
    for (const [needed, required] of scopes.entries()) {
      const ask = () => requireClientScope({ actor }, required);
      const refusal = { status: 403, code: "forbidden", details: { required, scope } };
      if (rank < needed) assert.throws(ask, refusal);
      else ask();
    }
  }
  // Without an actor the answer is 401, not 403, as nobody has been identified.
  assert.throws(() => requireClientScope({}, "viewer"), { status: 401 });
});
