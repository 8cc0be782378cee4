// A sign-in session against the stand-in cloud, with its clock, browser and network in the test's hands.
import { randomBytes } from "node:crypto";
import { join } from "node:path";
import type { TestContext } from "node:test";
import type { BrivaneAuthState } from "@ombrelay/types/desktop/sign-in";
import type { Cloud } from "cloud-stand-in";
import { resolveBrivaneAuthConfig } from "../config.ts";
import type { Fetch } from "../network-failure.ts";
import { createBrivaneAuthSession, type SessionOptions } from "../session.ts";
import { manualClock, recordingLog, temporaryFolder } from "./fixtures.ts";
import { freePort } from "./free-port.ts";

type Interception = (send: () => Promise<Response>) => Promise<Response>;

/**
 * Builds everything that outlives one run of the app: file, key, clock, log and network. Sessions
 * from `launch` share these, so a test can launch twice and see what the second run makes of the
 * first one's file.
 */
export async function sessionScene(t: TestContext, cloud: Cloud) {
  const [clock, log, key] = [manualClock(), recordingLog(), randomBytes(32)];
  const callbackPort = await freePort();
  const requests: { path: string; body: string; headers: Headers }[] = [];
  const interceptions = new Map<string, Interception>();

  const fetchImpl: Fetch = (url, init) => {
    const path = new URL(url).pathname;
    // Noted before the request is sent or taken over, so one that an interception fails still
    // counts.
    requests.push({ path, body: String(init?.body ?? ""), headers: new Headers(init?.headers) });
    const intercept = interceptions.get(path) ?? ((send) => send());
    // An interception serves one request. It is removed before it runs, so a second request to the
    // path goes through normally even while the first is held.
    interceptions.delete(path);
    return intercept(() => fetch(url, init));
  };

  /** Does what the member's browser does with the sign-in address. */
  async function browse(url: string) {
    // The redirect must not be followed by itself, since its address first needs the port where
    // this scene's session listens.
    const back = new URL((await fetch(url, { redirect: "manual" })).headers.get("location")!);
    back.port = String(callbackPort);
    return await (await fetch(back)).text();
  }

  const options = {
    config: {
      ...resolveBrivaneAuthConfig({ BRIVANE_OIDC_CLIENT_ID: cloud.clientId }),
      issuer: cloud.signIn,
      callbackPort,
    },
    filePath: join(await temporaryFolder(t), "brivane-auth.bin"),
    getVaultKey: async () => key,
    // Resolves only when the callback page has been read to its end, so the callback has been
    // answered by then.
    openExternal: (url) => browse(url).then(() => ({ ok: true, via: "main" })),
    fetchImpl,
    now: clock.now,
    setTimer: clock.setTimer,
    log,
  } satisfies SessionOptions;

  const formsSentTo = (wanted: string) =>
    requests.filter(({ path }) => path === wanted).map(({ body }) => new URLSearchParams(body));

  return {
    options,
    clock,
    log,
    browse,
    requests,
    // The token path also serves the exchange of a sign-in code, so only forms that carry a
    // refresh token are counted.
    refreshes: () => formsSentTo("/oauth/token").filter((form) => form.has("refresh_token")).length,
    revoked: () => formsSentTo("/oauth/revoke").map((form) => form.get("token")),
    /** Takes over the next request to the path. */
    intercept: (path: string, how: Interception) => interceptions.set(path, how),

    /** Lets the next request to the path through, and keeps its response until `release`. */
    holdResponse(path: string) {
      // One promise tells the test that the cloud has answered, the other tells the session's
      // request that it may go on.
      const [arrived, released] = [
        Promise.withResolvers<Response>(),
        Promise.withResolvers<void>(),
      ];
      interceptions.set(path, async (send) => {
        const response = await send();
        // A body can be read only once. The test reads the clone, and the session later reads the
        // original.
        arrived.resolve(response.clone());
        // By now the cloud has acted on the request while the session doesn't know the outcome,
        // which is the moment that such a test wants to look at.
        await released.promise;
        return response;
      });
      const body = arrived.promise.then((response) => response.json());
      return { arrived: body as Promise<Record<string, string>>, release: released.resolve };
    },

    /** A run of the app: every call starts from what is on disk. */
    launch(more: Partial<SessionOptions> = {}) {
      const session = createBrivaneAuthSession({ ...options, ...more });
      const pushes: BrivaneAuthState[] = [];
      session.subscribe((state) => pushes.push(state));
      // Ends a sign-in that the test left waiting.
      t.after(session.cancelSignIn);
      return { ...session, pushes };
    },
  };
}
