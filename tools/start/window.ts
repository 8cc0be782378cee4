// Does what the app's window does with its server.
import { eventsOf } from "../../apps/server/src/core/engine-client/event-stream.ts";

type Needs = {
  url: string;
  token: string;
  hostToken: string;
  memberKey: string;
};

/** The server's own; the engine words its failures otherwise. */
type Failure = { code?: string; message?: string; details?: { reason?: string } };

type Model = {
  id: string;
  type: string;
  context_length: number;
  input_modalities: string[];
  reasoning_levels: string[];
  tool_calling: boolean;
};

/** The person at the page said no, or nobody answered in time. */
export class WriteDenied extends Error {
  readonly isTimeout: boolean;

  constructor(isTimeout: boolean) {
    super("The change was denied on the page.");
    this.isTimeout = isTimeout;
  }
}

export type Window = ReturnType<typeof createWindow>;

export function createWindow({ url, token, hostToken, memberKey }: Needs) {
  const headers = {
    authorization: `Bearer ${token}`,
    "x-ombrelay-host-token": hostToken,
    "x-brivane-member": memberKey,
    "content-type": "application/json",
  };

  /** Asks a route, such as "GET /status". */
  async function ask<Answer>(route: string, body?: object): Promise<Answer> {
    const [method, path] = route.split(" ");
    const answer = await fetch(url + path, { method, headers, body: JSON.stringify(body) });
    if (answer.ok) return (await answer.json()) as Answer;
    const { code, message, details } = (await answer.json()) as Failure;
    if (code === "write_denied") throw new WriteDenied(details?.reason === "timeout");
    throw new Error(`${route} failed: ${message ?? answer.status}`);
  }

  return {
    ask,

    /** The events of a route's stream, until it ends. */
    async *follow<Event>(path: string, signal: AbortSignal): AsyncGenerator<Event> {
      const { ok, status, body } = await fetch(url + path, { headers, signal });
      if (!ok || !body) throw new Error(`${path} answers ${status}.`);
      for await (const data of eventsOf(body)) yield JSON.parse(data) as Event;
    },

    /** Waits for an approval where the server asks for one. */
    async chooseOrganisation(brivaneOrgId: string): Promise<void> {
      await ask("PATCH /app/config", { ombrelay: { brivaneOrgId } });
    },

    /** Tells the engine which models the organisation has. */
    async offerModels(workspaceId: string): Promise<void> {
      const route = `GET /workspace/${workspaceId}/brivane-models`;
      const { models } = await ask<{ models: Model[] }>(route);
      // The other ones are the same models at another price.
      const offered = models.filter(({ id, type }) => type === "chat" && !id.endsWith("-cache"));
      const brivane = {
        name: "Brivane",
        models: Object.fromEntries(offered.map((model) => [model.id, entryOf(model)])),
      };
      await ask("PATCH /runtime-config/providers", { provider: { brivane } });
    },

    /** A token for the page, which may answer approvals; those of earlier starts end. */
    async issuePageToken(): Promise<string> {
      const label = "npm start";
      const { items } = await ask<{ items: { id: string; label?: string }[] }>("GET /tokens");
      for (const old of items.filter((one) => one.label === label)) {
        await ask(`DELETE /tokens/${old.id}`);
      }
      return (await ask<{ token: string }>("POST /tokens", { scope: "owner", label })).token;
    },
  };
}

const entryOf = (model: Model) => ({
  name: model.id,
  tool_call: model.tool_calling,
  reasoning: model.reasoning_levels.length > 0,
  attachment: model.input_modalities.includes("image"),
  limit: { context: model.context_length, output: 32_000 },
});
