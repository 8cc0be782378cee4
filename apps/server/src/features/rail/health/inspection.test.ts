/*
 * Runs inspectOmbrelayCloud against a pretend engine and checks the verdict drawn from its record.
 * HEALTHY holds one response per engine path, and a test swaps some of them by path before a real
 * workspace client asks for them through the replaced fetch. The table of cases then compares the
 * phase of the first failure, its retryable flag and the fitness of the model. Two further tests
 * cover the harness and the time limit.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ServerConfig } from "../../../core/config/server-config.ts";
import type { WorkspaceInfo } from "../../../core/config/workspace-info.ts";
import { createWorkspaceOpencodeClient } from "../../../core/engine-client/client.ts";
import { createEngineInstances } from "../../../core/engine-client/instances.ts";
import { phaseFromFailure } from "./failure.ts";
import { inspectOmbrelayCloud } from "./inspection.ts";
import { usableByModel } from "./projection.ts";

const rail = (status: string, error?: string) => ({
  "/mcp": { "brivane-cloud": { status, error } },
});
const models = (models: object) => ({ "/provider": { all: [{ id: "p", models }] } });

/** An engine that leaves MCP tools out of its lists. */
const HEALTHY: Record<string, unknown> = {
  "/global/health": { version: "1" },
  ...rail("connected"),
  "/experimental/tool/ids": ["ombrelay_docs_search", "ombrelay_query"],
  "/experimental/tool": [],
  ...models({ m: { capabilities: { toolcall: true } } }),
};

/** A number is an error status, and "silent" never responds. */
function inspect(changes: Record<string, unknown>, isHarness = false) {
  // The signal has to be honoured here, since a silent path settles by nothing else.
  const fetch = (address: string | URL, { signal }: RequestInit = {}) => {
    // A change replaces the whole response of its path and is not merged into it. The lookup goes
    // by pathname alone, so the query of a request plays no part.
    const given = { ...HEALTHY, ...changes }[new URL(address).pathname];
    return new Promise<Response>((resolve, reject) => {
      if (given === "silent") signal?.addEventListener("abort", () => reject(signal.reason));
      else
        resolve(
          typeof given === "number" ? Response.json({}, { status: given }) : Response.json(given),
        );
    });
  };
  const engineInstances = createEngineInstances();
  const config = { opencodeBaseUrl: "http://engine.test", engineInstances } as ServerConfig;
  const engine = createWorkspaceOpencodeClient(config, { path: "/site" } as WorkspaceInfo, {
    fetch,
  });
  return inspectOmbrelayCloud({
    engine,
    entry: {},
    providerModel: { provider: "p", model: "m" },
    isHarness,
    // No case looks at the live status, but the inspection calls this whenever the rail is listed,
    // so it must exist.
    onLiveStatus() {},
  });
}

/**
 * A row without modelIsFit expects null: the inspection ended before the model was judged. The
 * plugin row expects true beside a failure, because a missing plugin says nothing about the model.
 */
const CASES: [
  changes: Record<string, unknown>,
  phase: string,
  retryable?: boolean,
  modelIsFit?: boolean,
][] = [
  [{}, "ready", undefined, true],
  [{ "/global/health": 500 }, "ready", undefined, true],
  [{ "/mcp": 503 }, "engine_unreachable", true],
  [{ "/mcp": 404 }, "registration_failed", false],
  [{ "/mcp": {} }, "engine_missing", true],
  [rail("disabled"), "engine_disabled", false],
  [rail("needs_auth"), "engine_needs_auth", false],
  [rail("failed", "Token EXPIRED"), "engine_needs_auth", false],
  [rail("failed", "HTTP 407: Proxy Authentication Required"), "registration_failed", true],
  [rail("failed", "certificate of the authority has expired"), "registration_failed", true],
  [{ "/experimental/tool/ids": 405 }, "tool_ids_unsupported", false],
  [{ "/experimental/tool/ids": 502 }, "engine_failed", true],
  [{ "/experimental/tool/ids": ["ombrelay_query"] }, "extensions_plugin_missing", true, true],
  [models({}), "provider_projection_missing", true, false],
  [models({ m: { capabilities: {} } }), "provider_projection_missing", false, false],
  [{ "/provider": {} }, "engine_unreachable", true, false],
];

for (const [changes, phase, retryable, modelIsFit = null] of CASES) {
  test(`an engine with ${JSON.stringify(changes)} gives the phase ${phase}`, async () => {
    const { failures, providerProjection } = await inspect(changes);
    // Only the first failure sets the phase, so these rows also pin the order in which
    // inspectTools lists them.
    const [first = null] = failures;
    // With no failure, retryable is undefined, which is why the ready rows spell out undefined.
    const found = [phaseFromFailure(first), first?.retryable, usableByModel(providerProjection)];
    assert.deepEqual(found, [phase, retryable, modelIsFit]);
  });
}

test("the maker's harness, which loads no plugins, works without their tools", async () => {
  assert.deepEqual((await inspect({ "/experimental/tool/ids": ["read"] }, true)).failures, []);
});

test("a silent engine is given up on at the time limit", async () => {
  // The variable stays set for the rest of the process, so a test added below would run with 20 ms
  // too.
  process.env.OMBRELAY_CLOUD_MCP_PROBE_TIMEOUT_MS = "20";
  assert.deepEqual((await inspect({ "/mcp": "silent" })).engine, {
    status: "unreachable",
    error: { path: "/mcp", error: "OpenCode health probe timed out after 20ms" },
  });
});
