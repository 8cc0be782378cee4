/*
 * Checks that secrets kept by the server don't leak through its answers or its log. The set-up
 * plants recognisable values in the settings, the environment, the engine's answers and a remote
 * workspace, then returns a search for them. The test first proves with the host token that the
 * values are stored, then asks each GET route as client and as window, adds three writes, and
 * searches what came back. The output is recorded from before the server starts, so its start-up
 * lines are searched too.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { startRecordingEngine } from "../core/engine-client/testing/recording-engine.ts";
import { writeRuntimeOpencodeConfig } from "../core/state/engine-record.ts";
import { writeOmbrelayRuntimeConfigFile } from "../engine/configuration/file.ts";
import { listRoutes } from "./create-routes.ts";
import { runProjectServer } from "./testing/project-server.ts";

// Imports are evaluated before these assignments, so the zeros count only where the variables are
// read after loading.
process.env["OMBRELAY_MCP_SYNC_RETRY_DELAY_MS"] = "0";
process.env["OMBRELAY_MCP_SYNC_DEFERRED_DELAY_MS"] = "0";

/**
 * The shared prefix lets one search find every marked value, and the place after it lets an
 * assertion ask for a particular one, such as marked-app-api-key.
 */
const secret = (place: string) => `marked-${place}`;
const HOST = { "x-ombrelay-host-token": secret("host-token") };

/**
 * The client id is left unmarked, so showing it doesn't count as a leak.
 */
const server = (place: string) => ({
  type: "remote",
  url: "https://mcp.example",
  headers: { Authorization: `Bearer ${secret(`${place}-header`)}` },
  environment: { KEY: secret(`${place}-environment`) },
  oauth: { clientId: "app", clientSecret: secret(`${place}-oauth`) },
});
const provider = (place: string) => ({
  options: {
    apiKey: secret(`${place}-api-key`),
    headers: { "x-login": secret(`${place}-provider-header`) },
  },
});

/** A server that keeps a marked secret in each place that can hold one. */
async function serverWithSecrets(t: TestContext) {
  // The engine's own answer holds secrets as well, so a route that passes it on unfiltered would
  // be caught.
  const engine = await startRecordingEngine(t, {
    "GET /config/providers": { providers: [{ id: "brivane", ...provider("resolved") }] },
  });
  const running = await runProjectServer(t, {
    options: {
      hostToken: secret("host-token"),
      opencodeBaseUrl: engine.baseUrl,
      opencodePassword: secret("engine-password"),
      logRequests: true,
      logFormat: "json",
    },
  });
  const { config, ask, write } = running;
  config.workspaces.push({
    id: "rem_1",
    name: "Far",
    path: "/far",
    preset: "remote",
    workspaceType: "remote",
    ombrelayToken: secret("remote-token"),
  });
  const variable = { key: "NOTES_KEY", value: secret("variable") };
  await ask("PUT /env", { headers: HOST, body: variable });
  await write("POST mcp", { name: "notes", config: server("app") });
  // Spreading the record keeps its other entries and sets only the provider.
  await writeRuntimeOpencodeConfig(config, (record) => ({
    ...record,
    provider: { brivane: provider("app") },
  }));
  // A second set under other names, so that the member's own configuration is covered beside what
  // the app keeps.
  const own = { mcp: { mail: server("own") }, provider: { other: provider("own") } };
  await write("POST opencode-config", { scope: "global", content: JSON.stringify(own) });
  await writeOmbrelayRuntimeConfigFile(config);
  // An issued token carries no mark, so its value is taken from the answer and added to the
  // searched parts.
  const { body: issued } = await ask("POST /tokens", { headers: HOST, body: { scope: "owner" } });
  const secrets = ["marked-", "client-token", "member-key", String(issued["token"])];
  // Gives the first part found in the text, or undefined when there is none, which is what the
  // assertions expect.
  return { ...running, secretIn: (text: string) => secrets.find((part) => text.includes(part)) };
}

/** What the process writes until the test ends. */
function recordOutput(t: TestContext): string[] {
  const lines: string[] = [];
  for (const stream of [process.stdout, process.stderr]) {
    // Bound before the mock is installed; calling stream.write from inside the mock would call the
    // mock again.
    const write = stream.write.bind(stream);
    // The test runner's own reports are bytes.
    t.mock.method(stream, "write", (data: string | Uint8Array) =>
      typeof data === "string" ? lines.push(data) > 0 : write(data),
    );
  }
  return lines;
}

test("no client's token is answered a secret, and none is logged", async (t) => {
  const log = recordOutput(t);
  const { config, id, ask, write, secretIn } = await serverWithSecrets(t);
  // Without this proof that the secrets are really there, finding none in the other answers would
  // mean nothing.
  const kept = [
    await ask("GET /env", { headers: HOST }),
    await ask("GET /runtime-config/providers", { headers: HOST }),
  ];
  assert.match(JSON.stringify(kept), /marked-variable.*marked-app-api-key/);

  const names: Record<string, string> = { id, name: "notes" };
  const reads = listRoutes(config)
    .filter(({ method }) => method === "GET")
    .map(({ path }) => `GET ${path.replace(/:(\w+)/g, (_all, key) => names[key] ?? "unknown")}`);
  const answers: Record<string, unknown> = {};
  for (const as of ["client", "window"]) {
    for (const route of reads) answers[`${route} as ${as}`] = (await ask(route, { as })).body;
  }
  // These run after the reads, which therefore see the notes server before it is switched off and
  // logged out.
  answers["export"] = (await write("POST extensions/export", { mcps: ["notes", "mail"] })).body;
  answers["change"] = (await write("POST mcp/notes/enabled", { enabled: false })).body;
  answers["logout"] = (await write("DELETE mcp/notes/auth")).body;
  // The export must name the header it left out, not just drop it, and must cover both servers.
  assert.match(JSON.stringify(answers["export"]), /notes.*headers\.Authorization.*mail/);

  for (const [asked, answer] of Object.entries(answers)) {
    // The key is the failure message, so a leak names the route and who asked.
    assert.equal(secretIn(JSON.stringify(answer)), undefined, asked);
  }
  // Shows that requests were logged at all; an empty log would pass the next check for the wrong
  // reason.
  assert.match(log.join(""), /GET \/runtime-config\/providers/);
  assert.equal(secretIn(log.join("")), undefined);
});
