// Gathers what the checks judge. It writes nothing, calls no tool and starts no MCP server; its only
// requests are one read of the engine and one probe of the rail.
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import { OMBRELAY_CLOUD_MCP_NAME } from "@ombrelay/types/mcp-tool-names";
import { inspectConnectState } from "../../agent/connectors/connect-state.ts";
import { REQUIRED_CLOUD_AGENT_TOOL_IDS } from "../../agent/connectors/tool-denies.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { resolveWorkspaceOpencodeConnection } from "../../core/engine-client/addresses.ts";
import { readStoredLocale, readStoredOrgControls } from "../../core/state/app-rows.ts";
import { runtimeMcpMap } from "../../core/state/engine-record.ts";
import { inspectRuntimeOpencodeConfigState } from "../../core/state/engine-record-inspection.ts";
import { cloudRailAllowed } from "../../core/state/rail-origin.ts";
import { runsHarness } from "../../engine/configuration/file.ts";
import {
  buildOmbrelayRuntimeConfigObjectFromSnapshot,
  type EngineConfig,
} from "../../engine/configuration/render.ts";
import {
  assessEffectiveToolPolicy,
  type EngineSnapshot,
  validateEffectiveEngineSnapshot,
} from "./engine-snapshot.ts";
import {
  inspectMcpInventory,
  isManagedRail,
  type McpItem,
  runtimeOnlyMcpInventory,
  summarizeRegistrations,
} from "./mcp-evidence.ts";
import { pluginLabel, pluginSpecIdentity } from "./plugin-specs.ts";
import { elapsedSince, type ProbeInput, type ProbeResult } from "./probe/probe.ts";
import { MAX_LISTED, type Registration, type ToolPermission } from "./report-schema.ts";
import type { AgentContextDiagnosticsRequest } from "./request-schema.ts";

/**
 * Collects the evidence of one run step by step: the engine's account, the stored record, the
 * Connect state, the MCP inventory and finally the probe of the rail, which depends on the tool
 * policy and registration worked out before it. Where the engine gave a valid snapshot, that
 * decides the prompt, plugins and tool policy; otherwise the record and files stand in. A failed
 * engine read, limited to ten seconds, becomes a status, whereas an aborted signal ends the run by
 * throwing.
 */
const ENGINE_READ_MS = 10_000;
const STEERING_PLUGIN = "ombrelay-extensions-preview";

export type Sources = {
  config: ServerConfig;
  workspace: WorkspaceInfo;
  /** How the engine took an entry of its record. */
  inspectRegistration(name: string, entry: unknown): Registration;
  /** The engine's configuration and agents. Without it the engine is never asked. */
  inspectEffectiveEngine?(signal: AbortSignal): Promise<{ config: unknown; agents: unknown }>;
  /**
   * A rejection is not caught by gatherEvidence and ends the run, so ordinary probe failures have
   * to come back as a result.
   */
  probeOmbrelayCloudCatalog(input: ProbeInput): Promise<ProbeResult>;
  /** Ends the run, which then throws the signal's reason. */
  signal?: AbortSignal;
};

/**
 * Inferred from the return value, so a field added or renamed there reaches the checks through the
 * type.
 */
export type Evidence = Awaited<ReturnType<typeof gatherEvidence>>;

export async function gatherEvidence(
  sources: Sources,
  request: AgentContextDiagnosticsRequest,
  runId: string,
) {
  const { config, signal } = sources;
  // Narrows only the copy that goes into the evidence and the probe. The read functions below take
  // the stored workspace from sources and test for remote themselves.
  const workspace = withKnownTypes(sources.workspace);
  const engine = await readEngine(sources);
  const { snapshot } = engine;
  const runtime = await readRuntime(sources);
  const connect = await readConnect(sources, runtime);

  const hasLocalFolder = workspace.workspaceType === "local" && workspace.path.trim() !== "";
  // The engine's own account makes the configuration files unnecessary.
  const readsLayers = !snapshot && hasLocalFolder;
  const inventory = readsLayers
    ? await inspectMcpInventory(runtime.record, signal)
    : runtimeOnlyMcpInventory(runtime.record);
  // Needs the inventory first, for denials found in files, and must precede the engine's items,
  // whose disabledByTools depends on it.
  const policy = toolPolicyOf(snapshot, inventory.toolPolicy);
  // Only entries of the record are looked up, as the app registered no others. The summary of
  // registrations relies on this and counts just the items that have one.
  const configured = inventory.items.map(
    (item): McpItem =>
      item.source === "config.remote"
        ? { ...item, registration: sources.inspectRegistration(item.name, item.config) }
        : item,
  );
  // A server can appear twice in the final list, once from the record and once from the engine;
  // the source tells the two apart.
  const inEngine = (snapshot?.mcps ?? []).map(
    (item): McpItem => ({
      ...item,
      source: "engine.config",
      disabledByTools: item.name === OMBRELAY_CLOUD_MCP_NAME && policy.status === "denied",
    }),
  );

  // Searched among the configured items, because those carry the registration that the probe is
  // told about.
  const rail = configured.find(isManagedRail);
  const cloudProbe = await sources.probeOmbrelayCloudCatalog({
    workspaceType: workspace.workspaceType,
    runtimeConfigAvailable: runtime.status === "available",
    config: rail?.config ?? null,
    toolPolicyStatus: policy.status,
    toolPolicyProvenance: policy.provenance,
    registrationStatus: rail?.registration?.status ?? "not-recorded",
    requestId: runId,
    isVouched: (address) => cloudRailAllowed(config, address),
    signal,
  });
  // Covers a probe that returns normally although the run was aborted meanwhile; no evidence may
  // come out of such a run.
  signal?.throwIfAborted();

  // An answer that fails validation still proves that the engine replied.
  const isEngineReachable = engine.status === "observed" || engine.status === "invalid";
  return {
    request,
    workspace,
    engine,
    runtime,
    connect,
    prompt: promptOf(snapshot, runtime.expected),
    plugins: pluginsOf(snapshot, runtime.expected),
    policy,
    inventory: { ...inventory, readsLayers, items: [...configured, ...inEngine] },
    registrations: summarizeRegistrations(configured, isEngineReachable),
    cloudProbe,
  };
}

/** The stored types may be any text; as everywhere, a workspace is local unless it is remote. */
const withKnownTypes = ({ workspaceType, remoteType, ...rest }: WorkspaceInfo) => ({
  ...rest,
  workspaceType: workspaceType === "remote" ? ("remote" as const) : ("local" as const),
  remoteType: (["opencode", "ombrelay"] as const).find((known) => known === remoteType) ?? null,
});

async function readEngine({ config, workspace, inspectEffectiveEngine, signal }: Sources) {
  const began = performance.now();
  const isConfigured = resolveWorkspaceOpencodeConnection(config, workspace).baseUrl !== "";
  // An engine is asked only if it has an address, belongs to a workspace that is not remote, and
  // the caller supplied a way to ask.
  const wasAsked = isConfigured && workspace.workspaceType !== "remote" && !!inspectEffectiveEngine;
  // This value stands when the engine is not asked, so a remote workspace with an address ends as
  // not-supplied.
  let status: "not-configured" | "not-supplied" | "observed" | "invalid" | "unavailable" =
    isConfigured ? "not-supplied" : "not-configured";
  let snapshot: EngineSnapshot | null = null;
  if (wasAsked) {
    // The wait and the read end separately. This second controller lets the read itself be
    // cancelled once the wait is over, without touching the signal of the whole run.
    const ending = new AbortController();
    const limit = AbortSignal.any(signal ? [signal, ending.signal] : [ending.signal]);
    // The check reports a failed read. Its error is dropped, since it may hold addresses and secrets.
    const answers = await firstOf(inspectEffectiveEngine(limit), {
      ms: ENGINE_READ_MS,
      signal,
    }).catch(() => undefined);
    // Stops a read that outlasted the time limit; after a finished read it has nothing left to
    // stop.
    ending.abort();
    // The catch above also swallows an abort of the run, which would otherwise be reported as an
    // unavailable engine.
    signal?.throwIfAborted();
    snapshot = validateEffectiveEngineSnapshot(answers);
    // No answer at all gives unavailable, while an answer that the schema rejects gives invalid.
    status = snapshot ? "observed" : answers ? "invalid" : "unavailable";
  }
  const durationMs = elapsedSince(began);
  return { isConfigured, isHarness: runsHarness(config), wasAsked, status, snapshot, durationMs };
}

/** The engine's record, and the configuration that the engine should have got from it. */
async function readRuntime({ config, workspace, signal }: Sources) {
  const began = performance.now();
  const { status, config: record } =
    workspace.workspaceType === "remote"
      ? { status: "remote-workspace" as const, config: {} }
      : await inspectRuntimeOpencodeConfigState(config, { signal });
  // Taken before the reads below, so that the duration covers the inspection alone.
  const durationMs = elapsedSince(began);
  // These reads would create the database on a new installation.
  const options = ["available", "row-missing", "invalid-row"].includes(status)
    ? { locale: await readStoredLocale(config), orgControls: await readStoredOrgControls(config) }
    : {};
  const expected = buildOmbrelayRuntimeConfigObjectFromSnapshot(record, options);
  return { status, record, durationMs, expected };
}

async function readConnect(
  { config, workspace, signal }: Sources,
  { status, record }: Awaited<ReturnType<typeof readRuntime>>,
) {
  // For a remote workspace nothing is inspected: the status becomes unreadable, and both presence
  // facts and the drift are false.
  const found =
    workspace.workspaceType !== "remote" ? await inspectConnectState(config, signal) : undefined;
  const isInRecord = Object.hasOwn(runtimeMcpMap(record), OMBRELAY_CLOUD_MCP_NAME);
  const hasCopy = Boolean(found?.state.cloudMcp);
  // The map of an undecodable record cannot prove that the rail is absent. Unless the Connect
  // state holds a copy, the result is therefore reported as unreadable.
  const isKnown = hasCopy || !["unreadable", "invalid-row"].includes(status);
  // A copy in the Connect state with no entry in the record gives present globally, absent in the
  // workspace, and so drift. An entry in the record alone counts as global too and gives no drift.
  const globalCloudMcpPresent = found !== undefined && (hasCopy || isInRecord);
  return {
    status: found && isKnown ? found.status : "unreadable",
    facts: {
      connectEnabled: found?.state.connectEnabled ?? false,
      // The other branches rest on the rail's health, which a passive inspection never reads.
      expectedBranch: "cloud-disconnected" as const,
      globalCloudMcpPresent,
      selectedWorkspaceCloudMcpPresent: isInRecord,
      crossWorkspaceSteeringDrift: globalCloudMcpPresent && !isInRecord,
    },
  };
}

function promptOf(snapshot: EngineSnapshot | null, expected: EngineConfig) {
  const canonical = expected.agent.ombrelay.prompt;
  // With a snapshot, a missing agent or prompt becomes empty text, which is never canonical.
  // Without one the expected prompt is compared with itself, so the result then describes the
  // configuration and not the engine.
  const text = snapshot ? (snapshot.appAgent?.prompt ?? "") : canonical;
  return {
    digest: { length: text.length, sha256: text ? digestOf(text) : null },
    isCanonical: text !== "" && text === canonical,
  };
}

function pluginsOf(snapshot: EngineSnapshot | null, { plugin }: EngineConfig) {
  const expected = plugin.filter((spec) => typeof spec === "string");
  const reported = snapshot?.pluginSpecs ?? expected;
  // Found by label in the expected list, then matched by identity in the reported one, so a plugin
  // that merely shares the label does not count.
  const steering = expected.find((spec) => pluginLabel(spec) === STEERING_PLUGIN);
  // Specs without a label drop out and duplicates merge before the cut, so neither uses up a place
  // in the list.
  return {
    labels: [...new Set(reported.flatMap((spec) => pluginLabel(spec) ?? []))].slice(0, MAX_LISTED),
    hasSteering:
      !!steering && reported.map(pluginSpecIdentity).includes(pluginSpecIdentity(steering)),
  };
}

/** The engine's word counts. Without it, a configuration file can show a denial, never an allowance. */
function toolPolicyOf(
  snapshot: EngineSnapshot | null,
  fromFiles: { status: string; deniedToolIds: string[] },
) {
  const effective = assessEffectiveToolPolicy(snapshot);
  // With a snapshot, denials from files are ignored even if the engine denies nothing.
  const denied = snapshot ? effective.deniedToolIds : fromFiles.deniedToolIds;
  // Without a snapshot the effective status is unavailable. One denial from a file turns that into
  // denied, but an empty list leaves it as it is.
  const status = denied.length > 0 ? "denied" : effective.status;
  const areFilesUnread = !snapshot && fromFiles.status === "unavailable";

  function permissionOf(tool = ""): ToolPermission {
    // Comes first because a denial from a file has no entry in decisions, which is empty without a
    // usable agent.
    if (denied.includes(tool)) return "denied";
    const decision = effective.decisions.get(tool);
    if (decision === "allow") return "allowed";
    return decision === "ask" ? "approval-required" : "unspecified";
  }
  function provenanceOf(): ProbeInput["toolPolicyProvenance"] {
    if (effective.status !== "unavailable") return "authoritative-effective-engine";
    return denied.length > 0 ? "passive-static-subset" : "unavailable";
  }

  // Relies on the order of the shared list: swapping its first two tools would swap the
  // permissions reported below.
  const [searchTool, executeTool] = REQUIRED_CLOUD_AGENT_TOOL_IDS;
  // A null count of denied tools means that the policy is unknown, whereas 0 means that it is
  // known and denies none of them.
  return {
    status,
    effectiveStatus: effective.status,
    provenance: provenanceOf(),
    unavailableReasons: [
      ...effective.reasons,
      ...(areFilesUnread ? ["passive_static_policy_unavailable"] : []),
    ],
    permissions: {
      searchCapabilities: permissionOf(searchTool),
      executeCapability: permissionOf(executeTool),
      deniedRelevantToolCount: status === "unavailable" ? null : denied.length,
    },
  };
}
