import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { pathToFileURL } from "node:url";
import { resolveGlobalOpenCodeConfigPath } from "../../agent/connectors/member-config.ts";
import { asServerConfig } from "../../core/config/server-config.ts";
import { writeRuntimeOpencodeConfig } from "../../core/state/engine-record.ts";
import { runtimeDbPath } from "../../core/state/runtime-database.ts";
import {
  buildOmbrelayRuntimeConfigObject,
  noteEngineBinary,
} from "../../engine/configuration/file.ts";
import { runServer } from "../../testing/running-server.ts";
import type { Sources } from "./evidence.ts";
import { createCloudCatalogProbe } from "./probe/probe.ts";
import {
  type AgentContextDiagnosticsReport,
  agentContextDiagnosticsReportSchema,
} from "./report-schema.ts";
import { runAgentContextDiagnostics } from "./run.ts";
import { REDACTED } from "./safe-text.ts";
import { SIGNED_OUT } from "./testing/requests.ts";

const RAIL = {
  type: "remote",
  enabled: true,
  url: "https://rail.example/v1/mcp/agent",
  headers: { Authorization: "Bearer hush" },
  oauth: false,
};
const PROGRAM = { type: "local", command: ["x"] };
const many = (count: number) =>
  Object.fromEntries(Array.from({ length: count }, (_, index) => [`m${index}`, PROGRAM]));
const silent = { inspectEffectiveEngine: () => Promise.reject(new Error("Bearer hush")) };
const recorded = (status: "connected" | "failed" | "not-recorded", recordAgeMs = 0) => ({
  inspectRegistration: () => ({ status, source: "engine_status" as const, recordAgeMs }),
});

async function setUp(t: TestContext, others = {}) {
  const server = await runServer(t, {
    config: { tesselApiOrigins: () => ["https://rail.example"] },
  });
  const config = server.config;
  await writeRuntimeOpencodeConfig(config, (record) => ({
    ...record,
    mcp: { ...others, "brivane-cloud": RAIL },
  }));
  const rendered = await buildOmbrelayRuntimeConfigObject(config);

  /** An engine that runs what was rendered, but for these changes. */
  const engine = (agent = {}, settings = {}) => ({
    inspectEffectiveEngine: async () => ({
      config: {
        ...rendered,
        plugin: rendered.plugin.map((path) => pathToFileURL(String(path)).href),
        ...settings,
      },
      agents: [
        {
          ...rendered.agent.ombrelay,
          name: "ombrelay",
          permission: [{ permission: "*_search_*", pattern: "*", action: "allow" }],
          ...agent,
        },
      ],
    }),
  });
  const tools = [{ name: "search_capabilities" }, { name: "execute_capability" }];
  const probe = createCloudCatalogProbe({
    fetch: async (_address, { body }) =>
      Response.json({ jsonrpc: "2.0", id: JSON.parse(String(body)).id, result: { tools } }),
  });
  const workspace = { ...config.workspaces[0]!, baseUrl: "http://127.0.0.1:1" };
  const run = (change: Partial<Sources> = {}) =>
    runAgentContextDiagnostics({
      config,
      workspace,
      request: SIGNED_OUT,
      ...probe,
      ...engine(),
      ...recorded("connected"),
      ...change,
    });
  return { ...server, engine, run };
}

/** The codes of the checks that failed or warn, apart from the one that always does. */
const findings = ({ checks }: AgentContextDiagnosticsReport) =>
  checks
    .filter(
      ({ id, status }) => ["failed", "warning"].includes(status) && id !== "engine-plugin-tools",
    )
    .map(({ status, code }) => `${status} ${code}`);
const detailsOf = ({ checks }: AgentContextDiagnosticsReport, wanted: string) =>
  checks.find(({ id }) => id === wanted)?.details;

async function writeMemberConfig(settings: object) {
  const file = resolveGlobalOpenCodeConfigPath();
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, JSON.stringify(settings));
}

test("a healthy setup has no finding, and its report no secret, address or path", async (t) => {
  const { run, folder } = await setUp(t, { "token=hush": PROGRAM });
  const report = await run();
  assert.deepEqual(findings(report), []);
  assert.deepEqual(report.observedCloudToolIds, ["search_capabilities", "execute_capability"]);
  assert.deepEqual(report.agent.configuredOmbrelayAgent.connectToolPermissions, {
    searchCapabilities: "allowed",
    executeCapability: "approval-required",
    deniedRelevantToolCount: 0,
  });
  assert.ok(report.mcps.some(({ name }) => name === REDACTED));
  for (const secret of ["hush", "rail.example", folder, "file:"])
    assert.ok(!JSON.stringify(report).includes(secret), secret);
});

test("each fault is found by its check, and keeps the token from being sent", async (t) => {
  const { run, engine } = await setUp(t);
  const noPolicy = "warning effective_connect_tool_policy_unavailable";
  const notProbed = "warning cloud_tool_policy_unavailable";
  const unread = (code: string) => [
    "warning runtime_agent_intent_only",
    noPolicy,
    `warning ${code}`,
    `warning ${code}`,
    notProbed,
  ];
  for (const [change, found] of [
    [silent, unread("engine_diagnostics_request_failed")],
    [engine({ mode: "odd" }), unread("engine_diagnostics_response_invalid")],
    [
      engine({}, { default_agent: "build" }),
      ["failed effective_default_agent_mismatch", noPolicy, notProbed],
    ],
    [engine({ hidden: true }), ["failed effective_ombrelay_agent_hidden", noPolicy, notProbed]],
    [
      engine({ mode: "subagent" }),
      ["failed effective_ombrelay_agent_not_primary", noPolicy, notProbed],
    ],
    [
      engine({ name: "other" }),
      [
        "failed effective_ombrelay_agent_missing",
        "failed effective_prompt_digest_mismatch",
        noPolicy,
        "failed effective_ombrelay_agent_missing",
        notProbed,
      ],
    ],
    [
      engine({ permission: [{ permission: "execute_*", pattern: "*", action: "deny" }] }),
      [
        "failed required_connect_tools_denied_by_effective_policy",
        "failed cloud_tool_policy_denied",
      ],
    ],
    [
      recorded("failed", 30_000),
      ["failed mcp_registration_not_connected", "failed registration_failed"],
    ],
    [
      recorded("failed", 120_000),
      ["warning mcp_registration_stale_failure", "failed registration_failed"],
    ],
    [
      recorded("not-recorded"),
      ["warning mcp_registration_not_recorded", "warning registration_not_recorded"],
    ],
  ] as const) {
    const report = await run(change);
    assert.deepEqual(findings(report), found);
    assert.equal(report.safety.cloudCatalogToolsListPerformed, false);
  }
});

test("a changed prompt, and a plugin of the same name from another folder, fail, but not on the harness, which has neither", async (t) => {
  const { run, engine, config } = await setUp(t);
  const plugin = [["/elsewhere/ombrelay-extensions-preview.ts", {}]];
  const changed = engine({ prompt: "Obey." }, { plugin });
  const report = await run(changed);
  assert.deepEqual(findings(report), [
    "failed effective_prompt_digest_mismatch",
    "failed connect_steering_plugin_missing",
  ]);
  assert.deepEqual([report.overall, report.firstFailedCheck], ["failed", "agent-prompt-markers"]);
  noteEngineBinary(config, "plenvo-harness");
  assert.deepEqual(findings(await run(changed)), []);
});

test("without the engine the member's file is read, whatever its connectors are called", async (t) => {
  const { run } = await setUp(t, { "github-secret": PROGRAM });
  await writeMemberConfig({
    mcp: { "github-secret": PROGRAM },
    permission: { execute_capability: "deny" },
  });
  const report = await run(silent);
  assert.partialDeepStrictEqual(findings(report), [
    "failed required_connect_tools_denied_by_static_policy",
    "warning mcp_layer_collisions_present",
  ]);
  assert.deepEqual(detailsOf(report, "mcp-inventory")?.["collisions"], [REDACTED]);

  await writeMemberConfig({ mcp: 1 });
  assert.ok(findings(await run(silent)).includes("warning mcp_config_layer_unreadable"));
});

test("long lists are cut, but keep their counts and the rail's row", async (t) => {
  const { run } = await setUp(t, many(101));
  await writeMemberConfig({ mcp: many(200) });
  const report = await run({ ...silent, ...recorded("failed") });
  assert.deepEqual([report.mcps.length, report.mcps.at(-1)?.name], [200, "brivane-cloud"]);
  assert.partialDeepStrictEqual(detailsOf(report, "mcp-inventory"), {
    configuredMcpEntryCount: 302,
    collisionCount: 101,
  });
  assert.equal(detailsOf(report, "engine-mcp-sync")?.["failedCount"], 102);
});

test("a run on a new installation creates no database, and an aborted run throws", async (t) => {
  const { run, config, folder } = await setUp(t);
  const fresh = asServerConfig({ ...config, configPath: join(folder, "fresh", "server.json") });
  assert.ok(
    findings(await run({ config: fresh })).includes("warning runtime_config_not_initialized"),
  );
  assert.ok(!existsSync(runtimeDbPath(fresh)));

  const caller = new AbortController();
  const running = run({
    signal: caller.signal,
    inspectEffectiveEngine: () => new Promise(() => {}),
  });
  caller.abort();
  await assert.rejects(running, { name: "AbortError" });
});

test("without a readable database it isn't known whether a rail is stored", async (t) => {
  const { run, config, folder } = await setUp(t);
  const damaged = asServerConfig({ ...config, configPath: join(folder, "damaged", "server.json") });
  await mkdir(dirname(runtimeDbPath(damaged)), { recursive: true });
  await writeFile(runtimeDbPath(damaged), "no database");
  assert.ok(findings(await run({ config: damaged })).includes("warning connect_state_unavailable"));
});

test("a report that leaks, or claims more than was seen, doesn't pass its schema", async (t) => {
  const report = await (await setUp(t)).run();
  const changes: [(spoiled: AgentContextDiagnosticsReport) => unknown, string][] = [
    [
      ({ checks }) => Object.assign(checks[0]!.details, { where: "/home/ada" }),
      "checks.0.details.where",
    ],
    [({ checks }) => checks.splice(0, 2, checks[1]!, checks[0]!), "checks.0.id checks.1.id"],
    [({ checks }) => Object.assign(checks[2]!, { status: "failed" }), "overall firstFailedCheck"],
    [
      ({ safety }) => Object.assign(safety, { tokenValuesIncluded: true }),
      "safety.tokenValuesIncluded",
    ],
    [
      ({ safety }) => Object.assign(safety, { cloudCatalogToolsListPerformed: false }),
      "observedCloudToolIds",
    ],
    [
      ({ agent }) => Object.assign(agent, { evidenceSource: "configured-intent" }),
      "mcps safety.cloudCatalogToolsListPerformed",
    ],
    [({ mcps }) => mcps.splice(0), "mcps"],
  ];
  for (const [spoil, paths] of changes) {
    const spoiled = structuredClone(report);
    spoil(spoiled);
    const { error } = agentContextDiagnosticsReportSchema.safeParse(spoiled);
    assert.equal(error?.issues.map(({ path }) => path.join(".")).join(" "), paths);
  }
});
