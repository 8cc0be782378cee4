/*
 * Checks partitions, cookies, storage, network errors and permissions in one running app that the
 * tests share with one local site. A function given to `inMain` gets Electron's API first, then
 * the values listed after it, so addresses are passed in rather than captured. What it returns is
 * compared out here. Since the app is shared, a permission handler or a file in the user data
 * folder outlasts its test.
 */
import assert from "node:assert/strict";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { after, test } from "node:test";
import { waitFor } from "../launch/control-client.ts";
import { runApp } from "../testing/run-app.ts";
import { startSite } from "../testing/site.ts";

const { control, inMain, inPage, report, stop } = await runApp();
const site = await startSite();
after(() => Promise.all([stop(), site.stop()]));

for (const partition of ["in memory", "persist:stored"]) {
  test(`the partition "${partition}" shares its cookies with its own pages only, until it is cleared`, async () => {
    const seen = await inMain(
      async ({ session, net, WebContentsView }, partition, address) => {
        // Same name, same partition: the session and the view below share one cookie store.
        const own = session.fromPartition(partition);
        const { webContents } = new WebContentsView({ webPreferences: { partition } });
        const look = async () => {
          await webContents.loadURL(address);
          return webContents.executeJavaScript("[document.body.innerText, localStorage.length]");
        };
        // `/to?/cookie` redirects to `/cookie`, so the cookie arrives through the session's own
        // fetch, not through a page.
        await own.fetch(`${address}/to?/cookie`);
        // localStorage belongs to an origin, so the site must be loaded before the next line can
        // write to it. This navigation also puts the origin on the list that `clearStorageData`
        // works through.
        await look();
        await webContents.executeJavaScript("localStorage.kept = 1");
        const before = await look();
        // `net.fetch` uses the default session, which must not see this partition's cookie.
        const elsewhere = (await (await net.fetch(address)).text()).endsWith("no cookie");
        await own.clearStorageData();
        return [before, elsewhere, await look()];
      },
      partition,
      site.address,
    );
    assert.deepEqual(seen, [["tea=green", 1], true, ["no cookie", 0]]);
  });
}

test("a partition whose folder can't be used still loads its pages", async () => {
  const partitions = join(report.userData, "Partitions");
  await mkdir(partitions, { recursive: true });
  // `persist:odd` maps to the folder `Partitions/odd`. Reading a file as a folder throws, so a
  // temporary folder takes its place. The file must exist before the partition's first use,
  // because its folder is chosen once.
  await writeFile(join(partitions, "odd"), "a file where the folder belongs");
  const load = ({ WebContentsView }: typeof Electron.CrossProcessExports, address: string) => {
    const view = new WebContentsView({ webPreferences: { partition: "persist:odd" } });
    return view.webContents.loadURL(address).then(() => view.webContents.getURL());
  };
  assert.equal(await inMain(load, `${site.address}/`), `${site.address}/`);
});

test("net fails in the real runtime's words, and only net.request shows a redirect", async () => {
  const closed = await startSite();
  closed.stop();
  const seen = await inMain(
    ({ net }, address, closedAddress) =>
      Promise.all([
        net.fetch(closedAddress).catch((error) => error.message),
        net.fetch(`${address}/to?/next`, { redirect: "manual" }).catch((error) => error.message),
        net
          .fetch(`${address}/never`, { signal: AbortSignal.timeout(50) })
          .catch((error) => error.name),
        new Promise((resolve) => {
          // With `manual`, the request goes on only if `followRedirect` is called during the
          // redirect event. Cutting the address off leaves "302 /next", and the final status makes
          // it "302 /next 200".
          const request = net.request({ url: `${address}/to?/next`, redirect: "manual" });
          let redirect = "";
          request.on("redirect", (status, _method, url) => {
            redirect = `${status} ${url.replace(address, "")}`;
            request.followRedirect();
          });
          request.on("response", (response) => resolve(`${redirect} ${response.statusCode}`)).end();
        }),
      ]),
    site.address,
    closed.address,
  );
  const expected = [
    "net::ERR_CONNECTION_REFUSED",
    "Redirect was cancelled",
    "TimeoutError",
    "302 /next 200",
  ];
  assert.deepEqual(seen, expected);
});

test("a page gets the permissions that the app's handler allows, and no others", async () => {
  await inMain(async ({ session, BrowserWindow }) => {
    session.defaultSession.setPermissionRequestHandler(
      (_contents, permission, callback, details) => {
        // A request for the microphone alone joins to "audio"; one for both devices gives
        // "audio,video" and is refused.
        const isAudio = "mediaTypes" in details && details.mediaTypes?.join() === "audio";
        callback(isAudio || permission === "clipboard-sanitized-write");
      },
    );
    const { webContents } = BrowserWindow.fromId(1)!;
    await webContents.loadURL(`${webContents.getURL()}?again`);
  });
  const stateOf = (name: string) =>
    inPage(`navigator.permissions.query({ name: "${name}" }).then((it) => it.state)`);
  // The handler's answers reach the page with a delay, hence the polling. Once the camera is
  // refused, the microphone is read just once.
  await waitFor("the refusal", async () => (await stateOf("camera")) === "denied");
  assert.equal(await stateOf("microphone"), "granted");
  await inPage(`navigator.clipboard.writeText("copied")`);
  await waitFor("the copy", async () => (await control.clipboardText()) === "copied");
});
