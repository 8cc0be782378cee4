// The agent and the organisation's connections, as the member sees them.
import assert from "node:assert/strict";
import { randomBytes } from "node:crypto";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { startApp } from "./start-app.ts";

const app = await startApp();
const { rail } = app.cloud;

const question = (capability: string) =>
  app.page.getByRole("region", { name: `Allow the agent to run ${capability}?` });

test("the agent finds a capability and reads with it unasked", async () => {
  await app.newChat();
  assert.match(await app.ask("ask the organisation for tickets"), /tickets\.list/);
  assert.match(await app.ask("use tickets.list"), /out of toner/);
});

test("a change waits for Allow and runs once; after Deny the turn goes on", async () => {
  // Deny goes first, in the same chat, and the title repeats the choice. The record of runs then
  // shows which of the two requests got through.
  for (const choice of ["Deny", "Allow"]) {
    await app.say(`use tickets.create with {"title": "${choice}"}`);
    await question("tickets.create").getByRole("button", { name: choice, exact: true }).click();
    // Awaited after Deny as well, which shows that a refusal doesn't leave the turn hanging.
    await app.answer();
  }
  const created = rail.runs.filter(({ name }) => name === "tickets.create");
  assert.deepEqual(created, [{ name: "tickets.create", body: { title: "Allow" } }]);
});

test("the question shows an attachment's facts, and the upload server gets its bytes", async () => {
  // 100 * 1024 is 102400 bytes, which the question shows as 100 KB. Random content makes sure that
  // the comparison below can't succeed with any other bytes.
  const bytes = randomBytes(100 * 1024);
  await writeFile(join(app.project, "report.pdf"), bytes);
  await app.say(
    'use microsoft-365.add_attachment with {"messageId": "draft-1", "path": "report.pdf"}',
  );
  // A locator is looked up anew at each use, so this one also serves for the second question
  // further down.
  const asked = question("microsoft-365.add_attachment");
  assert.match(await asked.innerText(), /Attach report\.pdf \(100 KB\).*come to 102 KB/s);
  await asked.getByRole("button", { name: "Allow", exact: true }).click();
  await app.answer();
  assert.ok(bytes.equals(rail.drafts.get("draft-1")!.attachments.at(-1)!.bytes));

  // From here the upload is redirected. The member still allows it, but the file must not follow
  // to another place.
  app.cloud.changeFaults("redirect,only=/attachment");
  await app.say(
    'use microsoft-365.add_attachment with {"messageId": "draft-1", "path": "report.pdf"}',
  );
  await asked.getByRole("button", { name: "Allow", exact: true }).click();
  assert.match(await app.answer(), /sent the file somewhere else, so it was refused/);
  app.cloud.changeFaults("");
});

test("the agent creates chats in its own project, and finds and reads others", async () => {
  const call = (tool: string, id: string, args: object) =>
    app.ask(`call ${tool} with ${JSON.stringify({ id, args })}`);
  const { workspaces } = await app.invoke("workspaceBootstrap");
  // The request names the diary project on purpose, although the chat runs in garden. The check on
  // the projectId below shows that the new chat was made in garden all the same.
  const projectId = workspaces.find(({ name }) => name === "diary")?.id;
  const asked = { title: "Tulips", prompt: "Vera's bulbs", projectId };
  await call("ombrelay_execute", "session.create", asked);
  const found = await call("ombrelay_query", "session.search", { query: "tulips" });
  // If the search finds nothing, sessionId is undefined and JSON.stringify leaves it out, so the
  // failure surfaces in the check of what was read.
  const [sessionId] = /ses_\w+/.exec(found) ?? [];
  const read = await call("ombrelay_query", "session.read", { sessionId });
  assert.match(read, /Written by the agent of chat ses_\w+, not by the member.*Vera's bulbs/s);
  const own = workspaces.find(({ name }) => name === "garden")?.id;
  assert.ok(read.includes(`"projectId":"${own}"`));
  // The query tool turns down an id that changes something, whatever the arguments.
  assert.match(await call("ombrelay_query", "session.create", {}), /a command, not a query/);
  assert.match(await call("ombrelay_query", "extension.actions", {}), /"actions"/);
});

test("the agent opens Connectors, where a refusal is explained and Repair fixes it", async () => {
  // Sent by hand and not with ask: what is awaited here is the panel that the call opens, not a
  // reply in the chat.
  await app.page
    .getByRole("textbox", { name: "Message" })
    .fill(
      'call ombrelay_execute with {"id": "settings.panel.open", "args": {"panel": "extensions"}}',
    );
  await app.page.keyboard.press("Enter");
  const ready = app.page.getByText("Ready", { exact: true });
  // Establishes that the connection works before it is broken, so the later wait for Ready proves
  // a recovery.
  await ready.waitFor();

  app.cloud.changeFaults("rail-membership");
  await app.button("Repair").click();
  await app.page.getByText("Ask an organization admin to grant access").waitFor();
  app.cloud.changeFaults("");
  await app.button("Repair").click();
  await ready.waitFor();
});
