// The session and the clients together, through the page's channels, against the stand-in cloud.
import assert from "node:assert/strict";
import { after, beforeEach, type TestContext, test } from "node:test";
import { startCloud } from "cloud-stand-in";
import { listenOnLoopback } from "../sign-in/browser/loopback-server.ts";
import { until } from "../sign-in/testing/fixtures.ts";
import { sessionScene } from "../sign-in/testing/session-scene.ts";
import { createAccount } from "./account.ts";
import { createCloudChannels } from "./channels.ts";

const cloud = await startCloud();
after(() => cloud.stop());
beforeEach(() => {
  cloud.switchMember("member-1");
  cloud.changeFaults("");
});

/**
 * Builds an account on the scene's fetch, signs the current member in and adds the page's
 * channels. The leave listener is attached before the sign-in, so a later count of 0 also proves
 * that a first sign-in is no leaving.
 */
async function signedIn(t: TestContext) {
  const scene = await sessionScene(t, cloud);
  const { fetchImpl } = scene.options;
  const settings = { brivaneOrgId: cloud.organizationId };
  // The settings object is serialised again for each request, so a test changes the bound
  // organisation by assigning to `settings.brivaneOrgId`.
  const server = await listenOnLoopback(0, (_url, response) =>
    response.end(JSON.stringify({ ombrelay: settings })),
  );
  t.after(server.close);
  const baseUrl = `http://127.0.0.1:${server.port}`;
  const opened: string[] = [];
  const account = createAccount({
    signIn: scene.options,
    accountApi: { fetchImpl, baseUrl: new URL(cloud.modelApi).origin },
    platformApi: {
      fetchImpl,
      getBaseUrl: () => cloud.platform,
      getDesktopInstanceId: async () => "instance-1",
      // `push` returns the new length, so this records the address and reports success without
      // opening a browser.
      openExternal: async (url) => ({ ok: opened.push(url) > 0 }),
    },
    serverInfo: async () => ({ running: true, baseUrl, ownerToken: "owner", clientToken: null }),
    log: scene.log,
  });
  const left = t.mock.fn();
  account.onMemberLeft(left);
  await account.session.signIn();
  const channels = createCloudChannels(account);
  return {
    ...scene,
    ...account,
    channels,
    settings,
    opened,
    timesLeft: () => left.mock.callCount(),
  };
}

test("a console session follows each refresh and ends with the sign-out", async (t) => {
  const { channels, opened, session, requests } = await signedIn(t);
  await channels["ombrelay:vantor:openConsole"](null, { destination: "org-settings" });
  // The cookie is read from the entry response itself; a followed redirect would show only the
  // final response's headers. Node's `fetch` keeps no cookies, so each visit sends it by hand.
  const entry = await fetch(opened[0]!, { redirect: "manual" });
  const headers = { cookie: entry.headers.get("set-cookie")! };
  const visit = () => fetch(new URL("/console", cloud.page), { headers });
  assert.match(await (await visit()).text(), /Example Works.*Ada Lind.*org-settings/);

  const token = await session.getAccessToken({ forceRefresh: true });
  const wasSent = (call: string) =>
    requests.some(
      ({ path, headers }) =>
        path.endsWith(call) && headers.get("authorization") === `Bearer ${token}`,
    );
  // The hand-over starts from the session's token callback and may still be under way when the
  // token is returned, hence the wait. The ending call gets no wait: it must have gone out, with
  // this same token, before `signOut` resolves.
  await until(() => wasSent("/sessions/refresh"));
  await session.signOut();
  assert.ok(wasSent("/sessions/end"));
  assert.equal(((await (await visit()).json()) as { error: string }).error, "signed_out");
});

test("another member's sign-in counts as the first one's leaving, the same member's does not", async (t) => {
  const { session, api, timesLeft } = await signedIn(t);
  await api.memberships();
  await session.signIn();
  assert.equal(timesLeft(), 0);
  cloud.switchMember("member-2");
  await session.signIn();
  // The first `memberships` call was answered for member-1. Leaving clears the api, so this one
  // must answer for member-2.
  assert.deepEqual([timesLeft(), (await api.memberships()).sub], [1, "member-2"]);
  await session.signOut();
  assert.equal(timesLeft(), 2);
  await assert.rejects(api.memberships(), { code: "not_signed_in" });
});

test("a cloud that refuses every token signs nobody out, and costs one refresh", async (t) => {
  const { session, api, vantor, refreshes, timesLeft } = await signedIn(t);
  cloud.changeFaults("token");
  await assert.rejects(vantor.getDesktopConfig(), { code: "vantor_unavailable" });
  await assert.rejects(api.memberships(), { kind: "auth-after-refresh" });
  // The two refused calls cost one refresh between them, and neither refusal is taken for the
  // member's leaving.
  assert.deepEqual(
    [(await session.getState()).status, timesLeft(), refreshes()],
    ["signed_in", 0, 1],
  );
});

test("the page chooses neither token nor organisation, and a change applies to the next call", async (t) => {
  const { channels, requests, settings, log, onOrganisationChanged } = await signedIn(t);
  const changed = t.mock.fn();
  onOrganisationChanged(changed);
  async function organisationSent() {
    // The extra `orgId` and `headers` must have no effect, and a `method` that is not text must
    // not stop the call.
    const input = { path: "/v1/me/desktop-config", orgId: "x", headers: { authorization: "x" } };
    const result = await channels["ombrelay:vantor:request"](null, { ...input, method: 1 });
    assert.partialDeepStrictEqual(result, {
      ok: true,
      value: { status: 200, json: { telemetryLevel: "performance" } },
    });
    return requests
      .findLast(({ path }) => path.endsWith("config"))
      ?.headers.get("x-ombrelay-org-id");
  }
  assert.equal(await organisationSent(), "org-example");
  // The reader may remember the former organisation for up to five seconds. The channel's notice
  // drops that memory, so the next call already carries org-personal. The log line comes from a
  // read that nobody awaits, hence the wait.
  settings.brivaneOrgId = "org-personal";
  channels["ombrelay:brivane-org:changed"](null);
  assert.deepEqual([await organisationSent(), changed.mock.callCount()], ["org-personal", 1]);
  await until(() => log.lines.includes("organisation binding changed: org-personal"));
});

test("the page cannot fetch a console sign-in address through the general call", async (t) => {
  const { channels } = await signedIn(t);
  // One address in three spellings: plain; with a capital, a trailing slash, a query and a doubly
  // encoded letter (`%2561` decodes to `%61`, then to `a`); and with an encoded slash.
  for (const path of [
    "/v1/console/handoff",
    "/v1/Console/h%2561ndoff/?x",
    "/v1/console%2Fhandoff",
  ]) {
    const call = { method: "POST", path, body: { destination: "dashboard" } };
    const result = await channels["ombrelay:vantor:request"](null, call);
    assert.partialDeepStrictEqual(result, { error: { code: "invalid_vantor_path" } }, path);
  }
});

test("a web page in place of the cloud's answer is an outage, even with status 200", async (t) => {
  const { vantor } = await signedIn(t);
  cloud.changeFaults("not-json");
  const approve = () => vantor.approveMcpCapability({ capability: "mail.send", body: {} });
  for (const call of [
    vantor.getDesktopConfig,
    vantor.mintMcpToken,
    vantor.getAppVersion,
    approve,
  ]) {
    await assert.rejects(call(), { code: "vantor_unavailable" });
  }
});

test("a connection is signed in through the browser's return", async (t) => {
  const { vantor } = await signedIn(t);
  const { json } = await vantor.startMcpConnect("mail", { language: "sv" });
  // This fetch plays the browser: it follows the way back to the one-shot listener, which redeems
  // the nonce before it answers. The second start can therefore find the connection already made.
  const page = await fetch((json as { authorizeUrl: string }).authorizeUrl);
  assert.match(await page.text(), /<title>Ansluten · Brivane Plenvo</);
  assert.deepEqual((await vantor.startMcpConnect("mail")).json, { status: "connected" });
});
