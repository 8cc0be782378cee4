// The member's own connectors and the diagnostics, as the member sees them.
import assert from "node:assert/strict";
import { readFile } from "node:fs/promises";
import { test } from "node:test";
import { waitFor } from "desktop-stand-in";
import { startOAuthServer } from "../../stand-ins/engine/src/mcp/fixture-oauth-server.ts";
import { startApp } from "./start-app.ts";

/**
 * Works through the settings page as a member would, with a local OAuth server standing in for a
 * connector's provider. The tests share one app and their order matters: the second removes its
 * connector again, while "notes" from the third is still there for the last.
 */
const app = await startApp({ env: { OMBRELAY_EVAL_PROBES: "1" } });

/**
 * Takes the first match, because Playwright refuses to act on a locator that fits several
 * elements.
 */
const text = (words: string | RegExp) => app.page.getByText(words).first();
/**
 * The list grows over the app's whole run, so a test compares it before and after instead of
 * expecting it to be empty.
 */
const openedAddresses = async () =>
  (await app.control.shown()).filter(({ kind }) => kind === "opened-address");

/**
 * Returns to the address it started from, so a test can go on in the chat it left.
 */
async function inConnectors(work: () => Promise<unknown>) {
  const before = app.page.url();
  await app.button("Settings").click();
  await app.button("Connectors").click();
  await work();
  await app.page.goto(before);
}

/**
 * Doesn't wait for the connector to appear: the name may be refused, and then the form stays open.
 */
async function addConnector(name: string, target: string) {
  await app.button("Add connector").click();
  await app.page.getByLabel("Name", { exact: true }).fill(name);
  await app.page.getByLabel("Address or command").fill(target);
  await app.button("Add").click();
}

test("the diagnostics of a healthy app fail no check, and show no token", () =>
  inConnectors(async () => {
    await text("Ready").waitFor();
    // Waiting begins before the click, or a quick response could be missed.
    const answered = app.page.waitForResponse(
      (one) => one.url().endsWith("/agent-context") && one.request().method() === "POST",
    );
    await app.button("Run diagnostics").click();
    await text("No check failed.").waitFor();
    await text(/exposes exactly the two required capability tools/).waitFor();
    const report = await (await answered).text();
    const railToken = /zq_mcp_at_|Bearer \w/;
    // First shows that the pattern fits a real token. Otherwise the next check could pass merely
    // because tokens look different.
    assert.match(JSON.stringify(await app.callBridge("vantor.mintMcpToken")), railToken);
    assert.doesNotMatch(report + (await readFile(app.outputFile, "utf8")), railToken);
    assert.ok(!report.includes(app.home));
  }));

test("a connector that refuses the return address is explained, and no browser opens", async (t) => {
  const server = await startOAuthServer({ refusesReturnAddress: true });
  t.after(server.stop);
  const before = await openedAddresses();
  await inConnectors(async () => {
    await addConnector("strict notes", server.url);
    // The form is still there to mend the name, with the address in it.
    await app.page.getByLabel("Name", { exact: true }).fill("strict");
    await app.button("Add").click();
    await app.button("Sign in to strict").click();
    await text(/strict doesn't accept sign-ins from an app on your computer/).waitFor();
    await app.button("Remove strict").click();
    // The first button names the connector; this one confirms.
    await app.button("Remove").click();
    await text("You haven't added a connector.").waitFor();
  });
  assert.deepEqual(await openedAddresses(), before);
});

test("a sign-in ends on a page in the member's language; a tool then asks, runs unasked, is blocked, or asks again", async (t) => {
  const server = await startOAuthServer();
  t.after(server.stop);
  await app.server("PUT /app/locale", { locale: "sv" });
  await inConnectors(async () => {
    await addConnector("notes", server.url);
    await app.button("Sign in to notes").click();
    // Exact, since "Connected" would otherwise also match inside longer texts, whatever their
    // case.
    await app.page.getByText("Connected", { exact: true }).waitFor();
  });
  // The closing page opens in a window of its own and is recognised by its Swedish title, which
  // says that the app is connected to notes.
  await waitFor("the closing page", async () =>
    (await app.control.windows()).some(({ title }) =>
      /^Brivane Plenvo.* är ansluten till notes$/.test(title),
    ),
  );
  await app.server("PUT /app/locale", { locale: null });

  // The agent knows the tool by the connector's name, an underscore and the tool's name.
  const call = 'call notes_say_hello with {"name": "Ada"}';
  await app.newChat();
  await app.say(call);
  await text("of your connector notes").waitFor();
  // A function rather than a promise, so that each use waits for a reload of its own.
  const reloaded = () =>
    app.page.waitForResponse(
      (one) => one.url().endsWith("/engine/reload") && one.request().method() === "POST",
    );
  // The wait is set up before the click. The answer is read only once the engine has reloaded with
  // the new setting.
  await Promise.all([reloaded(), app.button("Always allow").click()]);
  assert.match(await app.answer(), /Hello Ada/);
  await app.newChat();
  assert.match(await app.ask(call), /Hello Ada/);

  // Checks the stored value before choosing the next, which also proves that the previous step was
  // saved. inputValue gives the option's value, "blocked", while selectOption here takes its
  // label, "Blocked".
  const change = (before: string, after: string) =>
    inConnectors(async () => {
      await app.button("Tools of notes").click();
      const setting = app.page.getByRole("combobox", { name: "say_hello" });
      assert.equal(await setting.inputValue(), before);
      await Promise.all([reloaded(), setting.selectOption(after)]);
      await app.button("Done").click();
    });
  await change("always_allow", "Blocked");
  await app.newChat();
  // A blocked tool isn't offered to the model at all, so no question appears.
  assert.match(await app.ask(call), /offers me no tool/);

  await change("blocked", "Ask first");
  await app.newChat();
  await app.say(call);
  await app.button("Deny").click();
  assert.doesNotMatch(await app.answer(), /Hello Ada/);
});

test("a sign-in begins only for a connector's name, in one of the member's projects", async () => {
  // The first two names are refused for their form. The third passes that check and comes back
  // unchanged in the message, with its shell characters intact. In the last case "notes" does
  // exist, so only the folder is wrong.
  for (const [folder, name, reason] of [
    [app.project, "..", /name are required/],
    [app.project, "a/b", /name are required/],
    [app.project, "$(a) & b?", /no MCP server "\$\(a\) & b\?"/],
    ["/", "notes", /only in a folder this server holds/],
  ] as const) {
    const { ok, stderr } = await app.invoke("opencodeMcpAuth", folder, name);
    assert.equal(ok, false);
    assert.match(stderr, reason);
  }
});
