/*
 * Drives scheduled tasks through the started app: the window adds them, a schedule or a click runs
 * them, and the outcome is read from notifications, server routes, files and the database. One app
 * serves all the tests in order, so tasks pile up, and the helpers look at the first one listed,
 * taking it to be the newest. Long runs are made with a sleeping command, so that a quit, a lapsed
 * sign-in or a sign-out can catch them active. The last test leaves the app signed out, so a test
 * that needs the cloud belongs before it.
 */
import assert from "node:assert/strict";
import { globSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { test } from "node:test";
import { buildCloudMcpReconcilePayload } from "@ombrelay/types/cloud-mcp-reconcile";
import type { McpTokenMint } from "@ombrelay/types/desktop/cloud";
import type { ListedTask } from "@ombrelay/types/scheduled-tasks";
import { waitFor } from "desktop-stand-in";
import { startApp } from "./start-app.ts";

const app = await startApp();
const newestTask = async () =>
  (await app.server<{ items: ListedTask[] }>("GET /scheduled-tasks")).items[0]!;

/**
 * Searches from the parent of the user data folder, since the database may lie deeper or beside
 * it. The app has the same file open, so a locked database is waited for up to five seconds before
 * an error.
 */
const openDatabase = () =>
  new DatabaseSync(globSync(join(app.userData, "../**/runtime.sqlite"))[0]!, { timeout: 5000 });

/**
 * Returns once the task's heading is shown, so callers can rely on the task being saved.
 */
async function addTask(name: string, prompt: string) {
  await app.page.getByRole("button", { name: /^Scheduled tasks/ }).click();
  await app.button("New task").click();
  await app.page.getByLabel("Name", { exact: true }).fill(name);
  await app.page.getByRole("textbox", { name: "Prompt" }).fill(prompt);
  await app.button("Save").click();
  await app.page.getByRole("heading", { name }).waitFor();
}

const notified = (title: string) =>
  app.control.nextShown("notification", (shown) => shown.title === title);

test("a task that came due in the computer's sleep runs when it wakes, and its notification opens its chat, which the member can continue", async () => {
  await addTask("Tea list", "write tea to list.txt");
  await notified("Scheduled tasks");
  // An edit can't make a past time due, so the task is backdated in its store.
  const { id } = await newestTask();
  // An ISO time is in UTC, and these characters are its hours and minutes:
  // 2030-01-02T09:30:12.000Z gives 09:30. That is why the schedule below names UTC.
  const time = new Date().toISOString().slice(11, 16);
  await app.server(`PATCH /scheduled-tasks/${id}`, {
    schedule: { kind: "daily", time, timezone: "UTC" },
  });
  await app.control.actOnWindow((await app.control.windows())[0]!.id, "minimize");
  {
    // The block's end closes the database before the app is woken.
    using database = openDatabase();
    // In milliseconds this is two minutes. A task changed at 09:30:12 now seems changed at
    // 09:28:12, so its time of 09:30 falls after the change and counts as missed.
    database.exec("UPDATE scheduled_tasks SET updated_at = updated_at - 120000");
  }
  await app.control.resume();

  await app.control.answer((await notified("Tea list is done")).id, { click: true });
  assert.match(await app.answer(), /wrote list\.txt/);
  assert.equal(await readFile(join(app.project, "list.txt"), "utf8"), "tea\n");
  await app.page.getByRole("heading", { name: /Tea list · / }).waitFor();
  const inSidebar = app.page.getByRole("button", { name: /^Tea list · / });
  // The run's chat is open but has no entry in the sidebar. It gets one only after the member has
  // written in it, as the wait below checks.
  await inSidebar.waitFor({ state: "detached" });
  await app.ask("write milk to list.txt");
  await inSidebar.waitFor();

  await app.page.getByRole("button", { name: /^Scheduled tasks/ }).click();
  await app.button("Open chat").click();
  await app.conversation().getByText("write milk to list.txt").waitFor();
});

test("a run that needs a capability is allowed it, and then reaches the rail with its own token", async () => {
  const { activeId: folder } = await app.server<{ activeId: string }>("GET /workspaces");
  const { value: token } = await app.callBridge<{ value: McpTokenMint }>("vantor.mintMcpToken");
  const payload = buildCloudMcpReconcilePayload({
    workspaceId: folder,
    token,
    org: { id: app.cloud.organizationId },
  });
  await app.server(`POST /workspace/${folder}/mcp/brivane-cloud/reconcile`, payload);
  // The reload follows the reconcile, so that the engine works with the new connection before the
  // task runs.
  await app.server(`POST /workspace/${folder}/engine/reload`);

  await addTask(
    "Ticket",
    'call execute_capability with {"name": "tickets.create", "body": {"title": "Tea"}}',
  );
  await app.button("Run now").first().click();
  await app.control.answer((await notified("Ticket needs you")).id, { click: true });
  await app.page.getByRole("heading", { name: /Ticket · / }).waitFor();
  await app.button("Allow and run again").click();
  // The first run in the list is taken as the latest, so this waits for the repeated run and not
  // for the one that was held up.
  await waitFor("the second run", async () => (await newestTask()).runs[0]?.status === "completed");
  // Just one run is recorded, so the first attempt never got as far as the rail. The one that did
  // carries the capability that the member allowed.
  assert.deepEqual(
    app.cloud.rail.runs.map(({ unattended }) => unattended?.capabilities),
    [["tickets.create#connection:tickets"]],
  );
});

test("a run that the app's quit cuts off says so at the next start", async () => {
  await addTask("Long", "run `sleep 60`");
  await app.button("Run now").first().click();
  // Without this wait the restart could come before the run has begun, and nothing would be cut
  // off.
  await app.page.getByText("Running", { exact: true }).waitFor();
  await app.restart();
  assert.equal((await newestTask()).runs[0]?.failureCode, "app_closed");
});

async function startLongRun(name: string) {
  await addTask(name, "run `sleep 60`");
  await app.button("Run now").first().click();
  // Resolves with the run itself as soon as it has a chat, which is when the tests take it to be
  // under way.
  return waitFor("its chat", async () => (await newestTask()).runs.find((one) => one.sessionId));
}

test("a sign-in that lapses ends the active run, and the member reads why after the next one", async () => {
  await startLongRun("Overnight");
  // The faults cover only the token route and the console's, and opening the console makes the app
  // run into them.
  app.cloud.changeFaults("sign-in-ended,token,only=/oauth/token|/v1/console");
  await app.callBridge("vantor.openConsole");
  await notified("Overnight failed");
  // Lifted before the member signs in, or the new sign-in would meet the same faults.
  app.cloud.changeFaults("");
  await app.button("Sign in").click();
  await app.page.getByRole("button", { name: /^Scheduled tasks/ }).click();
  await app.page.getByText(/sign-in .* expired during this run/).waitFor();
});

test("a sign-out stops the active run", async () => {
  const run = await startLongRun("By day");
  await app.openSettings("Account");
  await app.button("Sign out").click();
  using database = openDatabase();
  const read = database.prepare("SELECT status FROM scheduled_task_runs WHERE id = ?");
  // The prepared statement runs afresh on each poll and so sees what the app has written since.
  // Looking up the run's own id keeps earlier runs out of it.
  await waitFor("its end", async () => read.get(run.id)?.["status"] === "stopped");
});
