// A server whose one project is changed from the desktop's window, and what each change leaves behind.
import type { TestContext } from "node:test";
import type { ReloadEvent } from "../../core/changes/reload-events.ts";
import { runServer } from "../../testing/running-server.ts";

type Settings = Parameters<typeof runServer>[1];

export async function runProjectServer(t: TestContext, settings: Settings = {}) {
  const server = await runServer(t, { artifactsPort: {}, ...settings });
  const id = String(server.config.workspaces[0]?.id);
  const inProject = (route: string) => route.replace(" ", ` /workspace/${id}/`);
  let cursor = 0;

  return {
    ...server,
    id,
    /** Calls a route of the project, such as "GET mcp". */
    read: (route: string, headers = {}) => server.ask(inProject(route), { headers }),
    write: (route: string, body?: object) => server.ask(inProject(route), { as: "window", body }),

    /** The project's newest audit entry, and the reload events since the last call. */
    async left() {
      const { items } = (await server.ask(inProject("GET audit?limit=1"))).body;
      const [newest] = items as { summary: string }[];
      const { body } = await server.ask(inProject(`GET events?since=${cursor}`));
      cursor = Number(body["cursor"]);
      const events = body["items"] as ReloadEvent[];
      return [newest?.summary, ...events.map(({ trigger }) => trigger)];
    },
  };
}
