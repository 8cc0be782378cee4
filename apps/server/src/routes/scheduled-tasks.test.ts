/*
 * Exercises the scheduled-task routes through a running project server. Each test calls withTask
 * first, which creates one task through the POST route and hands back its stored form, its path
 * and a send function bound to that server. The list and edit tests build the expected answer by
 * spreading the stored task and overriding a few fields, so an unasked-for change to another field
 * fails them as well.
 */
import assert from "node:assert/strict";
import { rm } from "node:fs/promises";
import { type TestContext, test } from "node:test";
import type { ScheduledRun, TaskView } from "@ombrelay/types/scheduled-tasks";
import { runProjectServer } from "./testing/project-server.ts";

const schedule = { kind: "daily", time: "08:00", timezone: "UTC" };
const given = {
  name: " Report ",
  prompt: "Write it",
  model: { providerID: "p", modelID: "m" },
  schedule,
};

async function withTask(t: TestContext) {
  const server = await runProjectServer(t);
  const send = (route: string, body?: unknown) => server.ask(route, { as: "window", body });
  const { status, body } = await send("POST /scheduled-tasks", { ...given, folder: server.id });
  assert.equal(status, 201);
  const task = body.item as TaskView;
  return { ...server, send, task, path: `/scheduled-tasks/${task.id}` };
}

test("a bad field is refused with its own sentence, and nothing is stored", async (t) => {
  const { send, path, task } = await withTask(t);
  const allowed = (item: unknown) => ({ allowedPermissions: [item] });
  // Each row breaks one rule, and the order of checks shows in the first: its body lacks a name
  // too, yet the sentence is about the model. The last row gets as far as the search for run x,
  // because the allow route goes on with an empty body when reading fails.
  for (const [route, body, message] of [
    ["POST /scheduled-tasks", { model: "m" }, "model is required"],
    ["POST /scheduled-tasks", { ...given, name: " " }, "name is required"],
    ["POST /scheduled-tasks", { ...given, folder: "nowhere" }, "Workspace not found"],
    [`PATCH ${path}`, { name: "x".repeat(121) }, "name must be 120 characters or fewer"],
    [`PATCH ${path}`, { enabled: null }, "enabled must be true or false"],
    [`PATCH ${path}`, { model: "m" }, "model must be a model"],
    [
      `PATCH ${path}`,
      { schedule: { ...schedule, timezone: "Mars/Olympus" } },
      "schedule is not a valid schedule",
    ],
    [`PATCH ${path}`, allowed("bash"), "allowedPermissions must hold permission and pattern pairs"],
    [
      `PATCH ${path}`,
      allowed({ permission: " * ", pattern: "*" }),
      "An allowance names one permission, not *.",
    ],
    [
      `PATCH ${path}`,
      allowed({ permission: "run_attached_file", pattern: "*" }),
      "An allowance for an attached file is a file or one folder.",
    ],
    ["POST /scheduled-task-runs/x/allow", { scope: "all" }, "scope must be file or folder"],
    ["POST /scheduled-task-runs/x/allow", "{", "There is no such run."],
  ] as const) {
    assert.equal((await send(route, body)).body.message, message);
  }
  const { body } = await send("GET /scheduled-tasks");
  // One unchanged item is expected: a refused POST that stored something would add a second, and a
  // half-applied PATCH would alter the first.
  assert.deepEqual(body, { items: [{ ...task, runs: [], attention: false }], attention: false });
});

test("an edit changes only what it names", async (t) => {
  const { send, path, task } = await withTask(t);
  const edit = async (body: object) => (await send(`PATCH ${path}`, body)).body.item;
  // A null schedule counts as not named, so the task keeps the one it has. Spelling out the name
  // proves that the spaces around " Report " were trimmed on creation.
  assert.deepEqual(await edit({ schedule: null }), { ...task, name: "Report" });
  // A blank folder clears the folder to null, and switching the task off also clears its next run.
  const off = { ...task, folder: null, enabled: false, nextRun: null };
  assert.deepEqual(await edit({ folder: "", enabled: false }), off);
});

test("runs are paged newest first, and go with their task", async (t) => {
  const { send, path, site } = await withTask(t);
  await rm(site, { recursive: true });
  const ids: string[] = [];
  for (let count = 0; count < 22; count += 1) {
    // Adding at the front keeps ids newest first, the order the pages must have.
    ids.unshift(((await send(`POST ${path}/run`)).body.item as ScheduledRun).id);
  }
  // With 22 runs: a limit of 0 is raised to 1, while 2.5 and -1 are no counts and give way to the
  // defaults 20 and 0. Offset 3 leaves 19 runs, and an offset past the end gives an empty page
  // that still reports the total.
  for (const [query, from, to] of [
    ["", 0, 20],
    ["limit=0", 0, 1],
    ["limit=2.5&offset=-1", 0, 20],
    ["limit=500&offset=3", 3, 22],
    ["offset=1e30", 0, 0],
  ] as const) {
    const { items, total } = (await send(`GET ${path}/runs?${query}`)).body;
    assert.deepEqual(
      [(items as ScheduledRun[]).map(({ id }) => id), total],
      [ids.slice(from, to), 22],
    );
  }
  assert.deepEqual((await send(`DELETE ${path}`)).body, { ok: true });
  assert.equal(
    (await send(`POST /scheduled-task-runs/${ids[0]}/seen`)).body.code,
    "scheduled_run_not_found",
  );
});
