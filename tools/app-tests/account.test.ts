// Sign-in, the cloud and reports in the whole app, as the member meets them.
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { readdir, readFile, truncate } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { BRIDGE_GLOBAL } from "@ombrelay/types/desktop/bridge";
import { waitFor } from "desktop-stand-in";
import { freePort } from "../../apps/desktop/shell/sign-in/testing/free-port.ts";
import { ROOT } from "../start/places.ts";
import { startApp } from "./start-app.ts";

/**
 * Chosen before the start, because the app gets the port through its environment and `knock` has
 * to call the same one.
 */
const port = await freePort();
/**
 * All tests here share this one app and run in order, each from the state the former left: signed
 * out for the first two, signed in from the third on.
 */
const app = await startApp({
  signedIn: false,
  env: { BRIVANE_OIDC_CALLBACK_PORT: String(port), OMBRELAY_EVAL_PROBES: "1" },
});
const signInFile = join(app.userData, "brivane-auth.bin");
const PICTURE = join(ROOT, "apps/desktop/resources/icons/icon.png");

/**
 * The same words may stand in several places, and Playwright refuses to act on a locator with more
 * than one match.
 */
const text = (words: string | RegExp) => app.page.getByText(words).first();
const knock = (target: string) => fetch(`http://127.0.0.1:${port}${target}`);
const openedAddresses = async () =>
  (await app.control.shown()).filter(({ kind }) => kind === "opened-address");

test("without secure storage, sign-in says so before any browser opens", async () => {
  await app.invoke("__evalSecureStorageUnavailable", true);
  await app.button("Sign in").click();
  await text(/a sign-in can't be kept/).waitFor();
  assert.deepEqual(await openedAddresses(), []);
  // Set back by hand, since the next test signs in with the same running app.
  await app.invoke("__evalSecureStorageUnavailable", false);
});

test("an attempt outlasts a stranger's knock, gives its link, and frees the port on Cancel", async () => {
  await app.control.setFaults("browser-fails");
  await app.button("Sign in").click();
  await text("Your browser didn't open").waitFor();
  // A callback with the wrong state is turned away with 400, yet the attempt stays open: its link
  // can still be copied below.
  assert.equal((await knock("/callback?state=wrong&code=x")).status, 400);
  await app.button("Copy link").click();
  assert.match(await waitFor("the link", app.control.clipboardText), /\/oauth\/authorize\?/);
  await app.button("Cancel").click();
  await app.button("Sign in").waitFor();
  // `fetch` rejects when no connection is made, not on an error status, so a rejection here means
  // that nothing listens on the port any more.
  await assert.rejects(knock("/callback"));
  await app.control.setFaults();
});

test("sign in, choose the organisation, and the agent answers; a restart opens no browser, and works once the network is there", async (t) => {
  // Runs even when an assertion fails, so that a dropped network does not spill into the tests
  // that follow.
  t.after(() => app.cloud.changeFaults(""));
  await app.button("Sign in").click();
  await app.button("Use Example Works").click();
  assert.match(await app.ask("list the files"), /plan\.md/);
  // The network goes before the restart, so the app has to come up from the saved sign-in alone.
  app.cloud.changeFaults("drop");
  await app.restart();
  await app.button("Settings").waitFor();
  app.cloud.changeFaults("");
  // The test sends the focus event itself, as if the member came back to the window; the model
  // list is expected after it.
  await app.page.evaluate("window.dispatchEvent(new Event('focus'))");
  await app.page.getByRole("combobox", { name: "Model" }).waitFor();
  await app.newChat();
  assert.match(await app.ask("list the files"), /plan\.md/);
  assert.deepEqual(await openedAddresses(), []);
});

test("a chat goes on when the organisation no longer offers the model that was chosen for it", async (t) => {
  const chosen = "zur-5.3-plain";
  await app.newChat();
  await app.page.getByRole("combobox", { name: "Model" }).selectOption(chosen);
  t.after(() => app.page.unroute("**/brivane-models"));
  // Passes the real answer on with one model filtered out, so the rest of the list stays as the
  // cloud gave it.
  await app.page.route("**/brivane-models", async (route) => {
    const response = await route.fetch();
    const { models } = (await response.json()) as { models: { id: string }[] };
    await route.fulfill({ response, json: { models: models.filter(({ id }) => id !== chosen) } });
  });
  await app.openSettings("Account");
  await app.button("Refresh").click();
  // Waits until the refreshed list is in use; a chat started earlier could still be given the old
  // model.
  await text(chosen).waitFor({ state: "detached" });
  await app.newChat();
  assert.match(await app.ask("list the files"), /plan\.md/);
});

test("a chat at work is stopped when the member chooses another organisation", async () => {
  const choose = async (organisation: string) => {
    await app.openSettings("Account");
    await app.button(`Use ${organisation}`).click();
    // The button for the organisation in use is not offered, so its disappearance marks the end of
    // the switch.
    await app.button(`Use ${organisation}`).waitFor({ state: "detached" });
  };
  await app.newChat();
  // The file `begun` tells the test that the command is running, and the sleep of ten minutes
  // keeps it from ending by itself before the switch.
  await app.say("run `touch begun && sleep 600`");
  await waitFor("the command", async () => existsSync(join(app.project, "begun")));
  await choose("Ada Lind");
  await app.page.getByRole("button", { name: /^Run .touch begun/ }).click();
  assert.match(await app.answer(), /Stopped\.$/);
  // Goes back, because the report test further down expects `org-example`.
  await choose("Example Works");
});

test("the console opens in the browser, signed in, and an embedded frame reaches no cloud", async () => {
  await app.openSettings("Account");
  await app.button("Open console").click();
  // The console's window is told by the end of its address; the next wait picks a window that is
  // not foreign, whose first layer is the page to call from.
  await app.control.waitForWindow(({ layers }) => layers[0]?.url.endsWith("/console"));
  const { layers } = await app.control.waitForWindow(({ foreign }) => !foreign);
  const { error } = await app.control.invokeFromFrame(
    layers[0]!.pageId,
    "ombrelay:vantor:mintMcpToken",
  );
  assert.match(error ?? "", /not available from an embedded frame/);
});

test("a cloud in trouble is an outage, and the member stays signed in", async (t) => {
  t.after(() => app.cloud.changeFaults(""));
  for (const fault of ["hang", "not-json", "not-json,status=502", "token", "drop"]) {
    // `only` narrows the fault to the console's paths, so the rest of the cloud keeps answering.
    app.cloud.changeFaults(`${fault},only=/v1/console`);
    const call = { method: "POST", path: "/v1/console/sessions/refresh", timeoutMs: 200 };
    // A hanging cloud gives no answer to judge, so that case uses the call that takes a time
    // limit, here 200 ms. The other faults go through `openConsole`.
    const result = await (fault === "hang"
      ? app.callBridge("vantor.request", call)
      : app.callBridge("vantor.openConsole"));
    // The fault is passed as the message, so a failure names the round of the loop it came from.
    assert.partialDeepStrictEqual(result, { error: { code: "vantor_unavailable" } }, fault);
  }
  // Asked after all five faults, the one named `token` included: none of them may end the sign-in.
  const state = await app.callBridge("brivaneAuth.getState");
  assert.partialDeepStrictEqual(state, { value: { status: "signed_in" } });
});

test("support gets the reference of an error that was shown, and no file holds a token", async (t) => {
  t.after(() => app.cloud.changeFaults(""));
  app.cloud.changeFaults("status=500,only=/v1/console/handoff");
  await app.button("Open console").click();
  // The reference is the last 32 characters of the line. The same characters must end the
  // clipboard's text once support is asked for.
  const reference = (await text(/^Reference: /).innerText()).slice(-32);
  await app.button("Dismiss").click();
  await app.button("Help").click();
  await app.button("Get support").click();
  const { path } = await app.control.nextShown("revealed-path");
  assert.ok((await app.control.clipboardText()).endsWith(reference));
  assert.match(await readFile(path, "utf8"), /opened the browser/);

  // Starts one folder above the home and goes through everything below it, not just the files the
  // app is known to write.
  const files = await readdir(join(app.home, ".."), { recursive: true, withFileTypes: true });
  for (const file of files.filter((entry) => entry.isFile())) {
    // Latin-1 gives one character for each byte, so binary files can be searched like text. A file
    // that can't be read counts as empty.
    const content = await readFile(join(file.parentPath, file.name), "latin1").catch(() => "");
    assert.ok(!/stand-in-(access|refresh)-/.test(content), file.name);
  }
});

async function tellInterviewer(words: string) {
  await app.page.getByRole("textbox", { name: "Your answer" }).fill(words);
  await app.button("Continue").click();
}

test("with the model down, the plain form sends the report", async (t) => {
  t.after(() => app.cloud.changeFaults(""));
  app.cloud.changeFaults("status=503,only=/v1/chat");
  await app.button("Request a feature").click();
  await tellInterviewer("Dark paper");
  await app.button("Send report").click();
  // `shift` gives undefined until a report has arrived, and then takes it out of the list, so that
  // the next test does not meet it.
  const report = await waitFor("the report", () => app.cloud.reports.shift());
  assert.partialDeepStrictEqual(report, { kind: "feature", summary: "Dark paper" });
});

test("the agent's offer opens the interview on Yes only, and the report goes with its picture", async () => {
  await app.newChat();
  await app.say("report a bug: the preview is slow");
  await app.button("No").click();
  assert.match(await app.answer(), /answered No/);
  // The answer No has come back to the agent by now, so a dialog would already have been opened if
  // No did that.
  assert.equal(await app.page.getByRole("dialog").count(), 0);

  await app.say("report a bug: the preview fails");
  await app.button("Yes").click();
  await app.page.getByLabel("Pictures or a video").setInputFiles(PICTURE);
  await app.button("Continue").click();
  await app.page.getByLabel("Share the app's diagnostics").check();
  await tellInterviewer("A page");
  await text("How often").waitFor();
  await tellInterviewer("Always");
  await app.button("Send report").click();
  // Looks for a report that has a file, so one without a picture does not end the wait.
  const report = await waitFor("the picture", () =>
    app.cloud.reports.find(({ files }) => files[0]),
  );
  // The detail is put together from the offer's text, the two answers and the attachment's name,
  // with a blank line between them. The size is compared with the file on disk, which shows that
  // the picture arrived whole.
  assert.partialDeepStrictEqual(report, {
    organization: "org-example",
    summary: "the preview fails",
    detail: "the preview fails\n\nA page\n\nAlways\n\nAttached: icon.png",
    files: [{ name: "icon.png", size: (await readFile(PICTURE)).length }],
  });
  assert.match(String(report.context["diagnostics"]), /zur-5\.3-flash/);
});

test("after a sign-out the next member chooses an organisation of their own, and gets no terminal of the former one", async () => {
  const { terminalId } = await app.callBridge<{ terminalId: string }>("terminal.create", {});
  // The handler leaves the id of the ended terminal on `window` for the checks below. The closing
  // `0` makes that the result of the evaluation, in place of whatever `onExit` returns.
  await app.page.evaluate(
    `${BRIDGE_GLOBAL}.terminal.onExit(({ terminalId }) => (window.ended = terminalId)); 0`,
  );
  await app.openSettings("Account");
  await app.button("Sign out").click();
  await app.button("Sign in").waitFor();
  assert.ok(!existsSync(signInFile));
  // The member may come back to it.
  assert.equal(await app.page.evaluate("window.ended"), undefined);
  app.cloud.switchMember("member-2");
  await app.button("Sign in").click();
  await app.button("Use Bo Ek").click();
  await text("bo.ek@example.test").waitFor();
  // The terminal outlived the sign-out and ends once a different member has come in.
  await app.page.waitForFunction(`window.ended === "${terminalId}"`);
});

test("a keyring that is away keeps the saved sign-in, and a cut-off file is discarded", async () => {
  await app.restart({ env: { STAND_IN_FAULTS: "keychain-unavailable" } });
  await text(/a sign-in can't be kept/).waitFor();
  await app.control.setFaults();
  // Whoever reads the sign-in next, the window goes on by itself.
  await app.callBridge("brivaneAuth.getState");
  await app.button("Settings").waitFor();
  // The window got to Settings without a browser, so the saved sign-in was kept while the keyring
  // was away.
  assert.deepEqual(await openedAddresses(), []);

  // Keeps the first 40 bytes, so the file is there but can't be opened. The app then says so and
  // removes it, and the next start does not stumble over it again.
  await truncate(signInFile, 40);
  await app.restart();
  await text("Your saved sign-in couldn't be opened").waitFor();
  assert.ok(!existsSync(signInFile));
});
