// What the rail costs: a relayed call, the steering of one turn, a diagnostics report, and uploads'
// memory.
import { once } from "node:events";
import { SIGNED_OUT } from "../../apps/server/src/features/diagnostics/testing/requests.ts";
import { readSteering } from "../../apps/server/src/opencode-plugins/connect/steering.ts";
import { callListener } from "../../apps/server/src/opencode-plugins/loopback-call.ts";
import type { Line } from "./lines.ts";
import { compare, timed } from "./measuring.ts";
import { startProgram } from "./processes.ts";

const SKILLS = 200;
const MODEL = { provider: "brivane", model: "zur-5.3-flash" };

/**
 * What the rail-server program sends once it is ready; `entry` leads straight to the rail and
 * `login` is base64 for Basic authorization.
 */
type Started = {
  url: string;
  site: string;
  workspaceId: string;
  entry: { url: string; headers: { Authorization: string } };
  engine: { url: string; login: string };
};

export async function measureRail(): Promise<Line[]> {
  // The cloud comes first, since the server is started with the description that it sends.
  await using cloud = await startProgram<string>("rail-cloud", SKILLS);
  await using server = await startProgram<Started>("rail-server", cloud.sent);
  const lines = [
    await measureRelay(server.sent),
    await measureSteering(server.sent),
    await measureDiagnostics(server.sent),
  ];
  // The server starts the uploads on any message and doesn't read this text. They come after the
  // timed lines, so the memory they take can't disturb those.
  server.child.send("upload");
  const [megabytes] = await once(server.child, "message");
  const what = "five mail attachments of 25 MiB at once, rise of the server's memory";
  return [
    ...lines,
    { what, against: "before them", value: megabytes, unit: "MB", aim: { atMost: 300 } },
  ];
}

/**
 * Makes the same capability call in two ways, through the server's relay and as a JSON-RPC request
 * to the rail itself. The difference is the relay's share: 3.20 ms against 2.00 ms would give
 * 1.20, within the aim.
 */
async function measureRelay({ url, entry }: Started): Promise<Line> {
  const call = { name: "tickets.list", body: {} };
  const params = { name: "execute_capability", arguments: call };
  const rail = { baseUrl: entry.url, token: entry.headers.Authorization.replace("Bearer ", "") };
  const { ours, theirs } = await compare(
    1500,
    () =>
      timed(() =>
        callListener({ baseUrl: url, token: "T" }, "/app/cloud-capability", { body: call }),
      ),
    () =>
      timed(() =>
        callListener(rail, "", { body: { jsonrpc: "2.0", id: 1, method: "tools/call", params } }),
      ),
  );
  return {
    what: "a capability call through the relay, time added",
    against: "straight to the rail",
    value: ours - theirs,
    unit: "ms",
    from: `${ours.toFixed(2)} : ${theirs.toFixed(2)} ms`,
    aim: { atMost: 1.5 },
  };
}

async function measureSteering({ url, site, engine }: Started): Promise<Line> {
  Object.assign(process.env, { OMBRELAY_SERVER_URL: url, OMBRELAY_SERVER_TOKEN: "T" });
  async function steer() {
    const { routing, connectSkills } = await readSteering({ directory: site, ...MODEL });
    // Steering without a ready rail has less to do and would look fast, so it throws. Skills are
    // numbered from 0, so finding skill-199 shows that the list reaches its last entry.
    const isReady = routing?.body.includes("search_capabilities");
    if (!isReady || !connectSkills?.includes(`skill-${SKILLS - 1}`)) throw new Error("No rail.");
  }
  // The reads run one after another and each body is parsed, so the baseline holds five full round
  // trips. A failed read throws, as a quick error would make the baseline too short.
  async function readEngine() {
    const query = new URLSearchParams({ directory: site, ...MODEL });
    const headers = { authorization: `Basic ${engine.login}` };
    for (const path of [
      "global/health",
      "mcp",
      "experimental/tool/ids",
      "experimental/tool",
      "provider",
    ]) {
      const response = await fetch(`${engine.url}/${path}?${query}`, { headers });
      if (!response.ok) throw new Error(`${path} answered ${response.status}`);
      await response.json();
    }
  }
  // The result is a ratio, so it depends less on the machine: if the five reads take 10 ms, the
  // steering may take 15.
  const { ratio, ours, theirs } = await compare(
    300,
    () => timed(steer),
    () => timed(readEngine),
  );
  return {
    what: `the steering of one turn, with a ready rail and ${SKILLS} skills`,
    against: "five reads of the engine",
    value: ratio,
    from: `${ours.toFixed(1)} : ${theirs.toFixed(1)} ms`,
    aim: { atMost: 1.5 },
  };
}

async function measureDiagnostics({ url, workspaceId }: Started): Promise<Line> {
  async function ask(path: string, body?: object) {
    // Without a body this is a GET, and JSON.stringify(undefined) gives undefined, so fetch gets
    // no body, which it would refuse on a GET.
    const response = await fetch(`${url}/workspace/${workspaceId}${path}`, {
      method: body ? "POST" : "GET",
      headers: { authorization: "Bearer T" },
      body: JSON.stringify(body),
    });
    if (!response.ok) throw new Error(`${path} answered ${response.status}`);
    return (await response.json()) as { observedCloudToolIds?: string[] };
  }
  async function report() {
    const { observedCloudToolIds } = await ask("/diagnostics/agent-context", SIGNED_OUT);
    // A report that skipped the probe would be set against a health check that includes one, and
    // the added time would come out too low.
    if (!observedCloudToolIds?.length) throw new Error("The rail wasn't probed.");
  }
  // Both sides probe the rail, so subtracting leaves what the report does beyond that.
  const { ours, theirs } = await compare(
    100,
    () => timed(report),
    () => timed(() => ask("/mcp/brivane-cloud/health?probe=1")),
  );
  return {
    what: "a diagnostics report of a healthy app, time added",
    against: "the rail's health with its probe",
    value: ours - theirs,
    unit: "ms",
    from: `${ours.toFixed(1)} : ${theirs.toFixed(1)} ms`,
    aim: { atMost: 25 },
  };
}
