// An app without windows that calls the stand-in cloud through the shell's clients, and prints a figure.
import { randomBytes } from "node:crypto";
import { join } from "node:path";
import { app, net } from "electron";
import { createAccount } from "../../../apps/desktop/shell/cloud/account.ts";
import { listenOnLoopback } from "../../../apps/desktop/shell/sign-in/browser/loopback-server.ts";
import { resolveBrivaneAuthConfig } from "../../../apps/desktop/shell/sign-in/config.ts";
import { compare } from "../measuring.ts";

const CALLS_A_ROUND = 100;
const VIDEO_BYTES = 100 * 1024 * 1024;

/**
 * The task picks the measurement: "calls" compares times, "video" gives the memory of an upload
 * through the client, and any other value that of a bare upload.
 */
const { platform, organizationId, task } = JSON.parse(process.env["BENCH_CLOUD"]!);
const key = randomBytes(32);

async function signIn() {
  const settings = JSON.stringify({ ombrelay: { brivaneOrgId: organizationId } });
  // Stands in for the app's own server: it answers whatever is asked with the same settings, and
  // `serverInfo` below reports it as running.
  const { port } = await listenOnLoopback(0, (_url, response) => response.end(settings));
  const baseUrl = `http://127.0.0.1:${port}`;
  const account = createAccount({
    signIn: {
      config: resolveBrivaneAuthConfig(process.env, false),
      filePath: join(app.getPath("home"), `${task}.bin`),
      getVaultKey: async () => key,
      // Fetches the sign-in page instead of opening a browser, so nobody has to click; `fetch`
      // follows redirects by itself.
      openExternal: (url) => fetch(url).then(() => ({ ok: true, via: "main" })),
      fetchImpl: net.fetch,
    },
    accountApi: { fetchImpl: net.fetch },
    platformApi: { fetchImpl: net.fetch, getBaseUrl: () => platform },
    serverInfo: async () => ({ running: true, baseUrl, ownerToken: "owner", clientToken: null }),
  });
  await account.session.signIn();
  return account;
}

/**
 * Makes a side that gives the mean time of one call, made one after another: 100 calls in 250 ms
 * give 2.5.
 */
const timed = (call: () => Promise<unknown>) => async () => {
  const began = performance.now();
  for (let made = 0; made < CALLS_A_ROUND; made++) await call();
  return (performance.now() - began) / CALLS_A_ROUND;
};

async function measure() {
  const { session, vantor, api } = await signIn();
  // The bare calls reuse this token, so their side doesn't pay for getting one.
  const authorization = `Bearer ${await session.getAccessToken()}`;
  const headers = { authorization, "x-ombrelay-org-id": organizationId };
  const path = "/v1/me/desktop-config";
  if (task === "calls") {
    const bare = async () => (await net.fetch(platform + path, { headers })).json();
    return await compare(
      30,
      timed(() => vantor.request({ path })),
      timed(bare),
    );
  }
  // The attachment needs a report to belong to. The bare upload makes one as well, so both memory
  // tasks take the same steps up to the upload.
  const { id } = await api.bugReport(organizationId, { kind: "bug", summary: "a", detail: "b" });
  // Writing to all of it makes the system really provide the 100 MB, so they count in both
  // figures.
  const data = new Uint8Array(VIDEO_BYTES).fill(1);
  if (task === "video") {
    const video = { name: "screen.mp4", type: "video/mp4", data };
    const { unsent } = await api.bugReportAttachments(organizationId, id, [video]);
    if (unsent.length > 0) throw new Error("The video was not sent.");
  } else {
    await net.fetch(platform + path, { method: "POST", headers, body: data });
  }
  // The peak since the process began, turned from KB into MB. It can't be reset, so one run can
  // yield the figure of one task.
  return process.resourceUsage().maxRSS / 1024;
}

app
  .whenReady()
  .then(measure)
  .then((figure) => console.log(`figure ${JSON.stringify(figure)}`), console.error)
  .finally(() => app.quit());
