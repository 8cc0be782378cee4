// What a member has after some weeks, and how much of it the app still shows and does.
import { mkdir, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { fixturePath } from "../../../apps/server/src/agent/attachment-extractors/testing/documents.ts";
import type { TestApp } from "../../app-tests/start-app.ts";

type Items<Item> = { items: Item[] };
type Project = { id: string; path: string };
type Chat = { id: string; title: string };

const SKILL = "---\nname: tea\ndescription: Brews tea\n---\nSteep for three minutes.\n";
const REPORTS = "Reports";
const PLUGINS = "agent/plugins/plugins";

/** Works in the two example projects, in one more, and in a chat without a project. */
export async function useForWeeks(app: TestApp): Promise<void> {
  await app.control.holdDialogs();
  await app.button("Attach").click();
  const { id } = await app.control.nextShown("picker");
  await app.control.answer(id, { paths: [fixturePath("harvest.xlsx")] });
  await app.page.locator(".composer .chip:not(:has(.spinner))").waitFor();
  await app.ask("What grew best?");
  await app.invoke("workspaceCreate", { folderPath: await makeFolder(app, "Projects/orchard") });
  await app.button("New chat without a project").click();
  await app.ask("write a haiku to poem.txt");
  await app.restart();

  await app.invoke("installSkillTemplate", "tea", SKILL);
  await app.invoke("writeCustomInstructions", "Be kind.\n");
  await app.server("PUT /env", { key: "MAIL_KEY", value: "of the member" });
  const plugins = join(app.userData, PLUGINS);
  await mkdir(plugins, { recursive: true });
  await writeFile(join(plugins, "own.js"), "export const Own = async () => ({});");
  const projects = await projectsOf(app);
  const garden = projects.find((one) => nameOf(one) === "garden")!;
  const here = `/workspace/${garden.id}`;
  await app.server(`POST ${here}/commands`, { name: "brew", template: "hello" });
  const config = { type: "remote", url: "http://127.0.0.1:9/", enabled: false };
  await app.server(`POST ${here}/mcp`, { name: "notes", config });
  await app.server("POST /scheduled-tasks", {
    ...{ name: "Weed", prompt: "list the files", folder: garden.id },
    schedule: { kind: "daily", time: "03:00", timezone: "UTC" },
    model: { providerID: "brivane", modelID: "zur-5.3-flash" },
  });
  for (const project of projects) {
    await app.server(`POST /workspace/${project.id}/sessions`, { title: "Plans" });
    await askIn(app, project, `write notes of ${nameOf(project)} to notes.txt`);
    await askIn(app, project, `write draft of ${nameOf(project)} to ${draftOf(app, project)}`);
  }

  const reports = await makeFolder(app, `Documents/${REPORTS}`);
  await writeFile(join(reports, "may.txt"), "All is well in May.");
  const without = projects.find(({ path }) => dirname(path) === app.home)!;
  const chats = `/workspace/${without.id}/sessions`;
  const { item } = await app.server<{ item: Chat }>(`POST ${chats}`, { title: REPORTS });
  await app.server(`POST ${chats}/${item.id}/folders`, { path: reports });
  const text = `replace May with June in ${join(reports, "may.txt")}`;
  await app.server(`POST /workspace/${without.id}/opencode/session/${item.id}/message`, {
    parts: [{ type: "text", text }],
  });
}

async function makeFolder({ home }: TestApp, name: string) {
  await mkdir(join(home, name), { recursive: true });
  return join(home, name);
}

export type Shown = {
  name: string;
  value: string;
  /** The files and folders that hold it. While one is damaged, it may be missing. */
  keptIn: string[];
  /** The files without which it is another one, though none of it is lost. */
  needs: string[];
};

/** All that the member would look for, and whether the agent does its work in every project. */
export async function whatIsShown(app: TestApp): Promise<Shown[]> {
  const { workspaces } = await app.invoke("workspaceBootstrap");
  const projects = await projectsOf(app);
  const garden = projects.find((one) => nameOf(one) === "garden") ?? projects[0]!;
  const here = `/workspace/${garden.id}`;
  const own = (path: string) => join(app.userData, path);
  const chatsIn = async ({ id }: Project) =>
    (await app.server<Items<Chat>>(`GET /workspace/${id}/sessions?limit=1000`)).items;
  const namesIn = async (route: string) =>
    (await app.server<Items<{ name: string }>>(route)).items.map(({ name }) => name).sort();

  const signIn = [own("brivane-auth.bin"), own("brivane-auth-key.bin")];
  const settings = own("server/runtime.sqlite");

  type Look = [name: string, keptIn: string[], read: () => unknown, needs?: string[]];
  const lists: Look[] = [
    ["the projects", [], () => workspaces.map(nameOf).sort()],
    ["the sign-in", signIn, () => app.callBridge("brivaneAuth.getState")],
    ["the skills", [own("content/skills/tea/SKILL.md")], () => namesIn(`GET ${here}/skills`)],
    ["the commands", [own("content/commands/brew.md")], () => namesIn(`GET ${here}/commands`)],
    ["the instructions", [own("content/AGENTS.md")], () => app.invoke("readCustomInstructions")],
    ["the variables", [own("server/env.json")], () => app.server("GET /env/keys")],
    ["the connectors", [settings], () => namesIn(`GET ${here}/mcp`)],
    ["the tasks", [settings], () => namesIn("GET /scheduled-tasks"), signIn],
    // The list has whatever lies there, a closed folder in place of its files.
    ["the attached files", [garden.path], () => namesIn(`GET ${here}/inbox`), [own("agent/inbox")]],
    ...projects.map(
      (one): Look => [
        `the chats in ${nameOf(one)}`,
        [own("engine/data/opencode/opencode.db")],
        async () => (await chatsIn(one)).map(({ title }) => title).sort(),
      ],
    ),
  ];
  const work = projects.flatMap((one): Look[] => {
    const draft = draftOf(app, one);
    // Without a sign-in and an organisation no model answers. Of its draft the agent itself tells.
    const model = [...signIn, settings];
    const ask = (text: string) => () => askIn(app, one, text);
    return [
      [`new work in ${nameOf(one)}`, [one.path], ask("write more to more.txt"), model],
      [`the draft for ${nameOf(one)}`, [one.path], ask(`read ${draft}`), [...model, draft]],
    ];
  });

  const look = async ([name, keptIn, read, needs = []]: Look): Promise<Shown> => {
    const value = await Promise.try(read).catch(({ message }: Error) => `fails: ${message}`);
    return { name, keptIn, needs, value: JSON.stringify(value) };
  };
  // The agent's work adds chats for a moment, so those are read first.
  return [...(await Promise.all(lists.map(look))), ...(await Promise.all(work.map(look)))];
}

const nameOf = ({ path }: { path: string }) => basename(path);

const draftOf = ({ userData }: TestApp, { id }: Project) =>
  join(userData, "agent", "scratch", id, "draft.txt");

const projectsOf = async (app: TestApp) =>
  (await app.server<Items<Project>>("GET /workspaces")).items;

/** What the agent says to it. The chat is gone afterwards. */
async function askIn(app: TestApp, { id }: Project, text: string): Promise<string> {
  const chats = `/workspace/${id}/sessions`;
  const { item } = await app.server<{ item: Chat }>(`POST ${chats}`, { title: text.slice(0, 40) });
  try {
    const { parts } = await app.server<{ parts: { text?: string }[] }>(
      `POST /workspace/${id}/opencode/session/${item.id}/message`,
      { parts: [{ type: "text", text }] },
    );
    return parts.at(-1)?.text ?? "";
  } finally {
    await app.server(`DELETE ${chats}/${item.id}`);
  }
}
