// What the clients do in the whole app, and how each kind of result is read back.
import { readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { PublishBadge, PublishResult } from "@ombrelay/types/artifacts";
import type { TaskView } from "@ombrelay/types/scheduled-tasks";
import type { startSite } from "../../app-tests/browser-site.ts";
import type { TestApp } from "../../app-tests/start-app.ts";
import type { Agent } from "../agent.ts";
import { type Ask, answerLimitMs, createTextCaller, Refused } from "../caller.ts";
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

/** In the project. Each scheduled run adds a line to it, whatever the app records of that run. */
export const RUNS_FILE = "runs.txt";

const worded = (value: string) => `${MEMBER_WORD}-${value}`;
const keyIn = (text: string) => /K\d+/.exec(text)?.[0] ?? text;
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
    const address = `${site.page(`<title>${MEMBER_WORD}</title>${worded(value)}`)}?${MEMBER_WORD}`;
    const wait = `call web_act with ${JSON.stringify({ action: "wait", text: `${MEMBER_WORD}-` })}`;
    await agent.work(`browse ${address} then ${wait} then call web_snapshot`, worded(value));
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
      body.append("file", new Blob([`${worded(value)}\n`.repeat(500)]), `${worded(key)}.txt`);
      const signal = AbortSignal.timeout(answerLimitMs());
      const route = `/workspace/${workspace}/inbox`;
      const response = await fetch(url() + route, { method: "POST", headers, body, signal });
      const text = await response.text();
      if (!response.ok) throw new Refused(`POST ${route}`, response.status, text);
      paths.set(key, JSON.parse(text).absolutePath);
    },
    read: () => readValues(paths),
  };
}

/** A page counts as kept when the app still knows its artifact, and the cloud has its words. */
function publishedPages({ app, ask }: Needs): Store {
  const paths = new Map<string, string>();

  async function artifactOf(path: string) {
    const query = new URLSearchParams({ path });
    const badge = await ask<PublishBadge>(`GET /app/artifacts/published?${query}`);
    return badge.available && !badge.withdrawn ? badge.published?.id : undefined;
  }
  async function publish(key: string, value: string) {
    const path = join(app.project, `${worded(key)}.html`);
    await writeFile(path, `<title>${MEMBER_WORD}</title><p>${worded(value)}`);
    paths.set(key, path);
    const { id } = await ask<PublishResult>("POST /app/artifacts/publish", { path });
    // A publish succeeds even when the app can't keep its record of it, as on a full disk.
    if ((await artifactOf(path)) !== id) throw new Error("The app kept no record of the page.");
  }
  return {
    name: "published pages",
    isByOrganisation: true,
    add: publish,
    change: publish,
    async read() {
      const { ombrelay } = await ask<{ ombrelay: { brivaneOrgId: string } }>("GET /app/config");
      const askCloud = createTextCaller(() => app.cloud.platform, {
        authorization: `Bearer ${app.cloud.accessToken}`,
        "x-ombrelay-org-id": ombrelay.brivaneOrgId,
      });
      const values = new Map<string, string>();
      for (const [key, path] of paths) {
        const id = await artifactOf(path);
        if (id) values.set(key, valueIn(await askCloud(`GET /v1/artifacts/${id}/content`)));
      }
      return values;
    },
  };
}

/** Each write makes its task due at the next full minute, with a prompt that no other time has. */
function tasks({ ask, workspace }: Needs): Store {
  const ids = new Map<string, string>();
  function dueSoon(value: string) {
    const time = new Date(Date.now() + 60_000).toISOString().slice(11, 16);
    return {
      prompt: `run \`echo ${worded(value)} >> ${RUNS_FILE}\``,
      schedule: { kind: "daily", time, timezone: "UTC" },
    };
  }
  return {
    name: "scheduled tasks",
    isByOrganisation: true,
    // An edit drops a due time that the scheduler hasn't seen yet, so most tasks must be left alone.
    pauseMs: 4000,
    async add(key, value) {
      const { item } = await ask<{ item: TaskView }>("POST /scheduled-tasks", {
        ...{ name: worded(key), folder: workspace, ...dueSoon(value) },
        model: { providerID: "brivane", modelID: "zur-5.3-flash" },
      });
      ids.set(key, item.id);
    },
    change: (key, value) => ask(`PATCH /scheduled-tasks/${ids.get(key)}`, dueSoon(value)),
    async read() {
      const { items } = await ask<{ items: TaskView[] }>("GET /scheduled-tasks");
      return new Map(items.map(({ name, prompt }) => [keyIn(name), valueIn(prompt)]));
    },
  };
}
