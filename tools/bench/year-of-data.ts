// What a member has after a year of daily use.
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { DAY_MS } from "@ombrelay/types/wall-clock";
import { inboxDirForWorkspace } from "../../apps/server/src/core/workspaces/chat-folders.ts";
import { openTasksDb } from "../../apps/server/src/features/scheduled-tasks/store.ts";
import type { TestApp } from "../app-tests/start-app.ts";
import { addChats, forgetRecordedChats } from "./many-chats.ts";

/**
 * The benchmark's labels take their figures from here too, so they change with the data. Each run
 * of a task brings a chat of its own: 60 * 364 = 21,840 on top of the 5,000.
 */
export const YEAR = {
  projects: 30,
  chats: 5000,
  tasks: 60,
  runsOfEachTask: 364,
  skills: 300,
  localConnectors: 3,
  remoteConnectors: 37,
  attachments: 2000,
};

const CONNECTOR = join(import.meta.dirname, "programs", "connector.ts");
const MODEL = { providerID: "brivane", modelID: "zur-5.3-flash" };

type Project = { id: string; path: string };
type Needs = { remoteConnector: string };

/** Leaves the app closed. The selected project has half of the chats. */
export async function addYear(app: TestApp, { remoteConnector }: Needs): Promise<void> {
  const projects = await addProjects(app, YEAR.projects);
  await addLocalConnectors(app);
  const remote = { type: "remote", url: remoteConnector };
  // All of them have the same address and differ only by name, so one program can answer for them.
  for (let at = 0; at < YEAR.remoteConnectors; at++)
    await addConnector(app, `remote-${at}`, remote);
  const tasks = await addTasks(app, projects);
  await addSkills(await app.invoke("resolveSkillRoot"));
  // What comes before goes through the running app. What follows is written straight into its
  // folders and databases, so the app has to be closed first.
  await app.quit();

  await addAttachments(join(app.userData, "agent", "inbox"), projects);
  const chats = databaseOfChats(app);
  await addRuns(join(app.userData, "server", "runtime.sqlite"), chats, tasks);
  const others = projects.filter(({ path }) => path !== app.project);
  // With 30 projects there are 29 others, which get 2500 / 29, rounded down to 86 chats each, or
  // 2,494 together. The selected one takes the remaining 2,506, so the sum is exactly 5,000. There
  // must be at least one other project, as their number is the divisor.
  const elsewhere = Math.floor(YEAR.chats / 2 / others.length);
  for (const { path } of others) addChats(chats, path, elsewhere);
  addChats(chats, app.project, YEAR.chats - elsewhere * others.length);
  forgetRecordedChats(app);
}

export const databaseOfChats = ({ userData }: TestApp) =>
  join(userData, "engine", "data", "opencode", "opencode.db");

/** Adds projects until there are so many, and leaves the selected one as it is. */
export async function addProjects(app: TestApp, count: number): Promise<Project[]> {
  // The projects that exist already count: with one there and 30 wanted, project-1 to project-29
  // are added. If there are enough, none is added or removed.
  const { selectedId, workspaces } = await app.invoke("workspaceBootstrap");
  for (let at = workspaces.length; at < count; at++) {
    await app.addProject(join(app.home, "Projects", `project-${at}`));
  }
  // Needs a project to have been selected at the beginning, whose id was read before the adding.
  await app.invoke("workspaceSetSelected", selectedId!);
  await app.invoke("workspaceSetRuntimeActive", selectedId!);
  // Asked again, because the first list was read before the new projects existed.
  return (await app.invoke("workspaceBootstrap")).workspaces;
}

export async function addLocalConnectors(app: TestApp): Promise<void> {
  // Runs under the same Node as the benchmark, whatever the path holds.
  const local = { type: "local", command: [process.execPath, "--no-warnings", CONNECTOR] };
  for (let at = 0; at < YEAR.localConnectors; at++) await addConnector(app, `local-${at}`, local);
}

async function addConnector(app: TestApp, name: string, config: object): Promise<void> {
  // A connector goes to the selected project alone, so the selection has to be right before this
  // is called.
  const { selectedId } = await app.invoke("workspaceBootstrap");
  await app.server(`POST /workspace/${selectedId}/mcp`, { name, config });
}

async function addTasks(app: TestApp, projects: Project[]) {
  // Hours away, so that none runs while something is measured.
  const time = new Date(Date.now() + DAY_MS / 2).toISOString().slice(11, 16);
  const tasks: { id: string; project: Project }[] = [];
  for (let at = 0; at < YEAR.tasks; at++) {
    // Goes round the projects: with 30 of them, tasks 0 and 30 share the first, and each gets two.
    const project = projects[at % projects.length]!;
    const { item } = await app.server<{ item: { id: string } }>("POST /scheduled-tasks", {
      ...{ name: `Task ${at}`, prompt: "list the files", folder: project.id, model: MODEL },
      schedule: { kind: "daily", time, timezone: "UTC" },
    });
    tasks.push({ id: item.id, project });
  }
  return tasks;
}

/** One a day, each with its chat. */
async function addRuns(
  settings: string,
  chats: string,
  tasks: Awaited<ReturnType<typeof addTasks>>,
): Promise<void> {
  const now = Date.now();
  // Run 0 began 364 days ago and run 363 one day ago, so none lies in the future. Each ends a
  // minute after its start.
  const startOf = (run: number) => now - (YEAR.runsOfEachTask - run) * DAY_MS;
  const endOf = (run: number) => startOf(run) + 60_000;
  const store = await openTasksDb(settings, now);
  for (const { id, project } of tasks) {
    // Gives the ids of the new chats in the order of the runs, so the index of an id is also the
    // number of its run.
    const made = addChats(chats, project.path, YEAR.runsOfEachTask, endOf);
    for (const [run, sessionId] of made.entries()) {
      // The task's id with the number of the run keeps the ids apart across all the tasks.
      store.insertRun({
        ...{ id: `${id}-${run}`, taskId: id, workspaceId: project.id, sessionId, model: MODEL },
        ...{ trigger: "schedule", occurrence: startOf(run), startedAt: startOf(run) },
        ...{ endedAt: endOf(run), status: "completed", failureCode: null, failure: null },
        ...{ needed: null, chatDeleted: false, seen: true },
      });
    }
  }
  store.close();
}

async function addSkills(folder: string): Promise<void> {
  for (let at = 0; at < YEAR.skills; at++) {
    const name = `chore-${at}`;
    // The folder has the same name as the skill in its front matter, and the number keeps the 300
    // apart.
    await mkdir(join(folder, name), { recursive: true });
    const text = `---\nname: ${name}\ndescription: How to do chore ${at}\n---\nDo it.\n`;
    await writeFile(join(folder, name, "SKILL.md"), text);
  }
}

async function addAttachments(inbox: string, projects: Project[]): Promise<void> {
  for (let at = 0; at < YEAR.attachments; at++) {
    const { path } = projects[at % projects.length]!;
    // Every file is called notes.txt, so each gets a folder of its own. The 2,000 are dealt out in
    // turn, which gives 66 or 67 to each of 30 projects.
    const folder = join(inboxDirForWorkspace(inbox, path), `attached-${at}`);
    await mkdir(folder, { recursive: true });
    await writeFile(join(folder, "notes.txt"), `What we said on day ${at}.\n`);
  }
}
