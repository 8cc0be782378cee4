// What the clients do in the whole app, and how each kind of result is read back.
import { readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { PublishBadge } from "@ombrelay/types/artifacts";
import type { TaskView } from "@ombrelay/types/scheduled-tasks";
import type { startSite } from "../../app-tests/browser-site.ts";
import type { TestApp } from "../../app-tests/start-app.ts";
import type { Agent } from "../agent.ts";
import { ANSWER_LIMIT_MS, type Ask, Refused } from "../caller.ts";
import { MEMBER_WORD } from "../secrets.ts";
import type { Store } from "../stores.ts";

type Needs = {
  app: TestApp;
  ask: Ask;
  agent: Agent;
  workspace: string;
  site: Awaited<ReturnType<typeof startSite>>;
  url(): string;
  headers: Record<string, string>;
};

const worded = (value: string) => `${MEMBER_WORD}-${value}`;
const valueIn = (text: string) => /V\d+/.exec(text)?.[0] ?? text;

/** The values that the files hold, by key. */
async function readValues(files: Iterable<[key: string, path: string]>) {
  const values = new Map<string, string>();
  for (const [key, path] of files) values.set(key, valueIn(await readFile(path, "utf8")));
  return values;
}

export const createAppStores = (needs: Needs): Store[] =>
  [browsedFiles, uploads, publishedPages, tasks].map((create) => create(needs));

function browsedFiles({ app, agent, site }: Needs): Store {
  async function write(key: string, value: string) {
    await agent.work(`browse ${site.page(worded(value))} then call web_snapshot`);
    await agent.write(key, worded(value));
  }
  return {
    name: "files written after browsing",
    add: write,
    change: write,
    async read() {
      const keys = (await readdir(app.project)).filter((name) => /^K\d+$/.test(name));
      return readValues(keys.map((key) => [key, join(app.project, key)]));
    },
  };
}

function uploads({ workspace, url, headers }: Needs): Store {
  const paths = new Map<string, string>();
  return {
    name: "uploads",
    async add(key, value) {
      const body = new FormData();
      body.append("file", new Blob([`${worded(value)}\n`.repeat(2000)]), `${key}.txt`);
      const signal = AbortSignal.timeout(ANSWER_LIMIT_MS);
      const route = `/workspace/${workspace}/inbox`;
      const response = await fetch(url() + route, { method: "POST", headers, body, signal });
      const text = await response.text();
      if (!response.ok) throw new Refused(`POST ${route}`, response.status, text);
      paths.set(key, JSON.parse(text).absolutePath);
    },
    read: () => readValues(paths),
  };
}

function publishedPages({ app, ask }: Needs): Store {
  const published = new Map<string, string>();
  return {
    name: "published pages",
    async add(key, value) {
      const path = join(app.project, `${key}.html`);
      await writeFile(path, `<p>${worded(value)}`);
      await ask("POST /app/artifacts/publish", { path });
      published.set(key, path);
    },
    async read() {
      const known: [string, string][] = [];
      for (const [key, path] of published) {
        const query = new URLSearchParams({ path });
        const badge = await ask<PublishBadge>(`GET /app/artifacts/published?${query}`);
        if (badge.available && badge.published) known.push([key, path]);
      }
      return readValues(known);
    },
  };
}

/** Each task is due at the next full minute. */
function tasks({ ask, workspace }: Needs): Store {
  const ids = new Map<string, string>();
  const prompt = (value: string) => `run \`echo ${worded(value)}\``;
  return {
    name: "scheduled tasks",
    async add(name, value) {
      const time = new Date(Date.now() + 60_000).toISOString().slice(11, 16);
      const { item } = await ask<{ item: TaskView }>("POST /scheduled-tasks", {
        ...{ name, prompt: prompt(value), folder: workspace },
        model: { providerID: "brivane", modelID: "zur-5.3-flash" },
        schedule: { kind: "daily", time, timezone: "UTC" },
      });
      ids.set(name, item.id);
    },
    change: (name, value) =>
      ask(`PATCH /scheduled-tasks/${ids.get(name)}`, { prompt: prompt(value) }),
    async read() {
      const { items } = await ask<{ items: TaskView[] }>("GET /scheduled-tasks");
      return new Map(items.map((task) => [task.name, valueIn(task.prompt)]));
    },
  };
}
