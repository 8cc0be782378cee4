// The whole flow against a certified provider, which ends a sign-in whose spent refresh token comes twice.
import assert from "node:assert/strict";
import { generateKeyPairSync, randomBytes } from "node:crypto";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import Provider from "oidc-provider";
import { resolveBrivaneAuthConfig } from "./config.ts";
import { createBrivaneAuthSession } from "./session.ts";
import { manualClock, recordingLog, temporaryFolder } from "./testing/fixtures.ts";
import { freePort } from "./testing/free-port.ts";

/**
 * Starts the server before the provider exists, because the issuer address must contain the port
 * that the system picked. The request handler is attached last, once there is a provider to answer
 * with.
 */
async function startProvider(t: TestContext) {
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  // Closing alone would wait for connections that fetch keeps open, so these are dropped as well.
  t.after(() => server.close().closeAllConnections());
  const issuer = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const { privateKey } = generateKeyPairSync("rsa", { modulusLength: 2048 });
  const provider = new Provider(issuer, {
    clients: [
      {
        client_id: "desktop",
        application_type: "native",
        token_endpoint_auth_method: "none",
        grant_types: ["authorization_code", "refresh_token"],
        redirect_uris: ["http://127.0.0.1:47813/callback"],
      },
    ],
    jwks: { keys: [privateKey.export({ format: "jwk" })] },
    claims: { email: ["email"], profile: ["name"] },
    features: {
      devInteractions: { enabled: false },
      revocation: { enabled: true, allowedPolicy: () => true },
    },
    // Accepts whatever account id it is asked for. The spaces around the name are deliberate: the
    // test expects "Kim Berg", so the session has to trim it.
    findAccount: (_context, sub) => ({
      accountId: sub,
      claims: () => ({ sub, email: "kim@example.test", name: " Kim Berg " }),
    }),
    ttl: {
      AccessToken: 3600,
      IdToken: 3600,
      RefreshToken: 7200,
      Grant: 7200,
      Session: 7200,
      Interaction: 600,
    },
    // The app sends no "prompt=consent", and reads the member's name from the ID token.
    issueRefreshToken: () => true,
    expiresWithSession: () => false,
    conformIdTokenClaims: false,
  });
  const answer = provider.callback();
  // Plays the login and consent pages, which are switched off above. A request under /interaction/
  // is finished at once as "kim", with a saved grant for the scopes; the rest goes to the provider
  // itself.
  server.on("request", async (request, response) => {
    if (!request.url?.startsWith("/interaction/")) return await answer(request, response);
    const grant = new provider.Grant({ accountId: "kim", clientId: "desktop" });
    grant.addOIDCScope("openid offline_access email profile");
    const result = { login: { accountId: "kim" }, consent: { grantId: await grant.save() } };
    await provider.interactionFinished(request, response, result);
  });
  return { issuer, provider };
}

/** Follows redirects with cookies, as a browser does, and forwards the last to the listener. */
async function browse(start: string, callbackPort: number) {
  // Keyed by cookie name, so a later value replaces an earlier one. Paths and expiry are ignored,
  // and each request carries the whole jar.
  const cookies = new Map<string, string>();
  let url = new URL(start);
  // The callback address itself is not fetched in the loop, since it still names the registered
  // port.
  while (url.pathname !== "/callback") {
    const headers = { cookie: [...cookies.values()].join("; ") };
    const response = await fetch(url, { headers, redirect: "manual" });
    for (const line of response.headers.getSetCookie()) {
      // From "a=1; path=/" this keeps "a=1" under the key "a".
      cookies.set(line.split("=")[0]!, line.split(";")[0]!);
    }
    // A relative location is resolved against the current address. An answer without one is no
    // redirect, so the test fails and shows the body.
    url = new URL(response.headers.get("location") ?? assert.fail(await response.text()), url);
  }
  // Does the work of a forwarder: the provider only knows port 47813, while the listener waits on
  // a free port, so tests need not own the fixed one.
  url.port = String(callbackPort);
  await fetch(url);
}

test("sign in, restart, refresh under many calls at once, sign out", async (t) => {
  const { issuer, provider } = await startProvider(t);
  const [callbackPort, folder] = [await freePort(), await temporaryFolder(t)];
  const [clock, log, key] = [manualClock(), recordingLog(), randomBytes(32)];
  const config = resolveBrivaneAuthConfig({ BRIVANE_OIDC_CLIENT_ID: "desktop" });
  // Each launch builds a new session over the same file, key and clock, so only what was stored
  // carries over, as after a restart of the app.
  const launch = () =>
    createBrivaneAuthSession({
      config: { ...config, issuer, callbackPort },
      filePath: join(folder, "brivane-auth.bin"),
      getVaultKey: async () => key,
      // Reports success only after the whole redirect chain has run and the listener has answered.
      openExternal: (url) => browse(url, callbackPort).then(() => ({ ok: true, via: "main" })),
      fetchImpl: fetch,
      now: clock.now,
      log,
    });
  const isLive = async (token: string | null) => Boolean(await provider.AccessToken.find(token!));

  const { user } = await launch().signIn();
  assert.deepEqual(user, { sub: "kim", email: "kim@example.test", name: "Kim Berg" });

  const seen = new Set<string | null>();
  for (const _restart of [1, 2, 3]) {
    const session = launch();
    for (const _round of [1, 2]) {
      clock.advance(30_000);
      const calls = Array.from({ length: 50 }, () =>
        session.getAccessToken({ forceRefresh: true }),
      );
      for (const token of await Promise.all(calls)) seen.add(token);
    }
  }
  // Three restarts with two rounds each make 6 refreshes. The 300 calls may yield only 6 different
  // tokens, so the 50 calls of a round must share one.
  assert.equal(seen.size, 6);
  // A Set keeps insertion order, so this is the token of the final refresh.
  const last = [...seen].at(-1)!;
  assert.ok(await isLive(last));

  // This launch never signed in itself, so it must find the refresh token in the file. Revoking
  // that token has to end the access token too.
  await launch().signOut();
  assert.ok(!(await isLive(last)));
  assert.equal(await launch().getAccessToken(), null);
  // One line for the whole run: the browser opened once, and no refresh or sign-out logged a
  // warning.
  assert.deepEqual(log.lines, ["[brivane-auth] opened the browser: main path"]);
});
