// What the clients have the server keep: how each kind of thing is written, and read back whole.
import { mkdir, readdir, readFile } from "node:fs/promises";
import { basename, join } from "node:path";
import type { Agent } from "./agent.ts";
import type { Ask } from "./caller.ts";
import { MEMBER_WORD, type Secrets } from "./secrets.ts";

type Values = Map<string, string>;

export type Store = {
  name: string;
  add(key: string, value: string): Promise<unknown>;
  change?(key: string, value: string): Promise<unknown>;
  remove?(key: string): Promise<unknown>;
  /** The least time between two writes, for those that cause much work. */
  pauseMs?: number;
  /** Whether `read` shows only what belongs to the organisation in use. */
  isByOrganisation?: boolean;
  /** Every key with its value. */
  read(): Promise<Values>;
  /** What the engine has of it, once it has read its settings again. */
  readByEngine?(): Promise<Values>;
};

type Needs = { ask: Ask; agent: Agent; workspace: string; projects: string; secrets: Secrets };
type Items<Item> = { items: Item[] };
type Chat = { id: string; title: string };
type Connector = { url?: string };

export function createStores({ ask, agent, workspace, projects, secrets }: Needs): Store[] {
  const here = `/workspace/${workspace}`;
  /** What the server calls the things that it names itself. */
  const ids = new Map<string, string>();
  const idOf = (key: string) => ids.get(key) ?? "";

  const setVariable = (key: string, value: string) => ask("PUT /env", { key, value });
  const variables: Store = {
    name: "saved variables",
    add: setVariable,
    change: setVariable,
    remove: (key) => ask(`DELETE /env/${key}`),
    async read() {
      const { items } = await ask<Items<{ key: string; value: string }>>("GET /env");
      return new Map(items.map(({ key, value }) => [key, value]));
    },
  };

  const tokens: Store = {
    name: "tokens",
    async add(key, value) {
      const issued = { scope: "viewer", label: `${key} ${value}` };
      const { id } = await ask<{ id: string }>("POST /tokens", issued);
      ids.set(key, id);
    },
    remove: (key) => ask(`DELETE /tokens/${idOf(key)}`),
    async read() {
      const { items } = await ask<Items<{ label: string }>>("GET /tokens");
      return new Map(items.map(({ label }) => label.split(" ") as [string, string]));
    },
  };

  const workspaces: Store = {
    name: "workspaces",
    async add(key, name) {
      const folderPath = join(projects, key);
      await mkdir(folderPath);
      const added = await ask<{ activeId: string }>("POST /workspaces/local", { folderPath, name });
      ids.set(key, added.activeId);
    },
    change: (key, displayName) =>
      ask(`PATCH /workspaces/${idOf(key)}/display-name`, { displayName }),
    remove: (key) => ask(`DELETE /workspaces/${idOf(key)}`),
    async read() {
      const { items } = await ask<Items<{ path: string; name: string }>>("GET /workspaces");
      return new Map(items.map(({ path, name }) => [basename(path), name]));
    },
  };

  const setSetting = (key: string, value: string) =>
    ask(`PATCH ${here}/config`, { ombrelay: { [key]: value } });
  const settings: Store = {
    name: "settings",
    add: setSetting,
    change: setSetting,
    async read() {
      const { ombrelay } = await ask<{ ombrelay: Record<string, string> }>(`GET ${here}/config`);
      return new Map(Object.entries(ombrelay));
    },
  };

  const setCommand = (name: string, template: string) =>
    ask(`POST ${here}/commands`, { name, template });
  const commands: Store = {
    name: "commands",
    add: setCommand,
    change: setCommand,
    remove: (name) => ask(`DELETE ${here}/commands/${name}`),
    async read() {
      const route = `GET ${here}/commands`;
      const { items } = await ask<Items<{ name: string; template: string }>>(route);
      return new Map(items.map(({ name, template }) => [name, template.trim()]));
    },
  };

  const setConnector = (name: string, value: string) => {
    const headers = { authorization: secrets.create("connector") };
    const config = { type: "remote", url: `http://127.0.0.1:9/${value}`, headers, enabled: false };
    return ask(`POST ${here}/mcp`, { name, config });
  };
  const valueIn = ({ url = "" }: Connector) => basename(url);
  const connectors: Store = {
    name: "connectors",
    add: setConnector,
    change: setConnector,
    remove: (name) => ask(`DELETE ${here}/mcp/${name}`),
    async read() {
      const { items } = await ask<Items<{ name: string; config: Connector }>>(`GET ${here}/mcp`);
      return new Map(items.map(({ name, config }) => [name, valueIn(config)]));
    },
    async readByEngine() {
      await ask(`POST ${here}/engine/reload`);
      const loaded = await ask<{ mcp: Record<string, Connector> }>(`GET ${here}/opencode/config`);
      return new Map(Object.entries(loaded.mcp).map(([name, config]) => [name, valueIn(config)]));
    },
  };

  const chats: Store = {
    name: "chats",
    async add(key, title) {
      const { item } = await ask<{ item: Chat }>(`POST ${here}/sessions`, { title });
      ids.set(key, item.id);
    },
    change: (key, title) => ask(`PATCH ${here}/opencode/session/${idOf(key)}`, { title }),
    remove: (key) => ask(`DELETE ${here}/sessions/${idOf(key)}`),
    async read() {
      const { items } = await ask<Items<Chat>>(`GET ${here}/sessions?limit=100000`);
      const titles = new Map(items.map(({ id, title }) => [id, title]));
      const kept = [...ids].map(([key, id]) => [key, titles.get(id)] as const);
      return new Map(kept.filter((one): one is [string, string] => one[1] !== undefined));
    },
  };

  const files: Store = {
    name: "files of the agent",
    add: agent.write,
    change: agent.write,
    async read() {
      const folder = join(projects, MEMBER_WORD);
      const texts = (await readdir(folder)).map(
        async (name) => [name, (await readFile(join(folder, name), "utf8")).trim()] as const,
      );
      return new Map(await Promise.all(texts));
    },
  };

  return [variables, tokens, workspaces, settings, commands, connectors, chats, files];
}
