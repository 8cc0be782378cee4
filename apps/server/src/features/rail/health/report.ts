// Whether the rail is set up, delivered to a workspace's engine and usable by the agent.
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import { diagnoseMcpToolDenies } from "../../../agent/connectors/tool-denies.ts";
import type { ServerConfig } from "../../../core/config/server-config.ts";
import type { WorkspaceInfo } from "../../../core/config/workspace-info.ts";
import { createWorkspaceOpencodeClient } from "../../../core/engine-client/client.ts";
import { resolveOpencodeDirectory } from "../../../core/engine-client/engine-folder.ts";
import { OMBRELAY_CLOUD_MCP_NAME as NAME } from "../../../core/state/rail-origin.ts";
import { runsHarness } from "../../../engine/configuration/file.ts";
import { refreshEngineMcpRegistrationFromLiveStatus } from "../../../engine/connectors/mcp-evidence.ts";
import type { Delivery } from "../delivery.ts";
import { redactedConfig, strictCloudMcpDesiredConfigProblem } from "../desired/entry.ts";
import { defaultDesiredMetadata } from "../desired/metadata.ts";
import {
  type CloudMcpDesiredState,
  readDesiredState,
  tokenOrgMismatch,
} from "../desired/stored.ts";
import { compatibilitySnapshot, pluginFileHashes } from "./compatibility.ts";
import { type CloudMcpFailure, failure, phaseFromFailure } from "./failure.ts";
import { ENTRY_FAILURES, PREREQUISITE_FAILURES } from "./failure-rows.ts";
import { inspectOmbrelayCloud, nothingInspected } from "./inspection.ts";
import { type ProviderModel, usableByModel } from "./projection.ts";
import { OMBRELAY_CLOUD_EXPECTED_TOOLS } from "./tools.ts";

export type RailTarget = {
  config: ServerConfig;
  workspace: WorkspaceInfo;
  /**
   * Must be the delivery record of this same workspace: the report reads it and may also mark it
   * ready.
   */
  delivery: Delivery;
  /** The member's chosen model, which is then checked too. */
  providerModel?: ProviderModel;
};

/** With `probe`, the rail itself is asked too. `isForTurn` asks only for what the agent is told by. */
type Asked = RailTarget & { probe?: boolean; isForTurn?: boolean };

/**
 * Follows whatever the function below returns, so a field added or renamed there changes this type
 * for each of its users.
 */
export type CloudMcpHealth = Awaited<ReturnType<typeof readOmbrelayCloudMcpHealth>>;

/** Throws only when a stored record can't be read. Every other problem is in the report. */
export async function readOmbrelayCloudMcpHealth(asked: Asked) {
  const { config, workspace, delivery } = asked;
  const checkedAt = new Date().toISOString();
  // The duration comes from the steady clock, so a change of the system time during the check
  // can't distort it. `checkedAt` is wall time, taken at the start.
  const began = steadyNow();
  const directory = resolveOpencodeDirectory(workspace) ?? null;
  const desired = await readDesiredState(config, delivery);
  const revision = desired?.revision ?? null;
  const metadata = desired?.metadata ?? defaultDesiredMetadata(null);
  // Kept from before the slow check and compared with `===` after it. That is how an entry
  // recorded by someone else in the meantime shows up.
  const recorded = delivery.latestMetadata();

  const { firstFailure, toolDenies, inspection } = await check(asked, desired);
  // A working rail counts as delivered however it got there, unless a reconcile has meanwhile
  // recorded a newer entry, which this read hasn't seen.
  const isCurrent = delivery.latestMetadata() === recorded;
  const isDelivered = delivery.snapshot(revision).state === "ready";
  // Finding no failure proves nothing when the engine wasn't looked at, so `checked` is required
  // as well.
  const isWorking = inspection.engineInspection.checked && !firstFailure;
  if (revision && isWorking && isCurrent && !isDelivered) {
    // Both marks come before the snapshot in the returned report, which therefore shows the
    // corrected state. Example: a revision marked failed whose rail now answers without a failure
    // is recorded as desired, then ready, and reported as "ready".
    delivery.markDesired(revision, metadata);
    delivery.markReady(revision);
  }

  const { token, org, app, updatedAt } = metadata;
  // The stored entry carries the member's token, so only its redacted form may go into the report.
  // Without an entry this stays null.
  const shownEntry = desired && redactedConfig(desired.entry);
  // The projection's own failure is kept out of `tools`. `usableByModel` below still gets the
  // whole projection.
  const { failure: _first, ...providerProjection } = inspection.providerProjection;
  return {
    schemaVersion: 1,
    phase: phaseFromFailure(firstFailure),
    usable: firstFailure === null,
    usableByCurrentModel: usableByModel(inspection.providerProjection),
    connectCatalogEnabled: metadata.connectCatalogEnabled,
    workspace: { id: workspace.id, type: workspace.workspaceType, directory, path: workspace.path },
    desired: {
      present: !!desired,
      name: NAME,
      revision,
      config: shownEntry,
      token,
      org,
      app,
      updatedAt,
    },
    delivery: delivery.snapshot(revision),
    engine: inspection.engine,
    engineInspection: inspection.engineInspection,
    tools: { ...inspection.tools, direct: inspection.directTools, providerProjection },
    pluginCanaries: inspection.pluginCanaries,
    compatibility: compatibilitySnapshot({
      app,
      directory,
      inspection,
      hashes: await pluginFileHashes(),
    }),
    toolDenies,
    firstFailure,
    checkedAt,
    durationMs: steadyNow() - began,
  };
}

/**
 * Gathers each kind of evidence and picks the one failure that the report leads with. Without a
 * stored entry there is nothing to compare the engine with, so it returns early and asks nobody.
 */
async function check(asked: Asked, desired: CloudMcpDesiredState | null) {
  const { config, workspace, providerModel, probe, isForTurn } = asked;
  if (!desired) {
    const inspection = nothingInspected(providerModel);
    return { firstFailure: failure(ENTRY_FAILURES.missing), toolDenies: [], inspection };
  }
  const { entry } = desired;
  const problem = strictCloudMcpDesiredConfigProblem(entry, config);
  const noEngine = missingEngineFailure(asked);
  // The three run side by side, as none needs another's result. `Promise.all` also takes the plain
  // value of `nothingInspected`.
  const [toolDenies, mismatch, inspection] = await Promise.all([
    diagnoseMcpToolDenies(NAME, OMBRELAY_CLOUD_EXPECTED_TOOLS),
    tokenOrgMismatch(config, desired),
    // Without an instance for the project there is nothing to inspect, and a question would build one.
    problem || noEngine || !config.engineInstances.has(workspace)
      ? nothingInspected(providerModel)
      : inspectOmbrelayCloud({
          engine: createWorkspaceOpencodeClient(config, workspace),
          entry,
          providerModel,
          probe,
          isForTurn,
          isHarness: runsHarness(config),
          // Hands on the status that the inspection sees, together with the entry it was read for,
          // so that the engine's registration evidence can follow it.
          onLiveStatus: (status) =>
            refreshEngineMcpRegistrationFromLiveStatus(config, workspace, NAME, entry, status),
        }),
  ]);
  const denied =
    toolDenies.length > 0
      ? failure(PREREQUISITE_FAILURES.toolsDenied, { denies: toolDenies })
      : null;
  // The order is the priority: the entry itself, its organisation, the engine, denied tools, then
  // what the inspection found. A token of another organisation is thus reported even while the
  // engine says "connected". Denied tools that lose to an earlier failure are still listed in
  // `toolDenies`.
  const firstFailure = problem ?? mismatch ?? noEngine ?? denied ?? inspection.failures[0] ?? null;
  return { firstFailure, toolDenies, inspection };
}

/** Why the workspace has no engine to ask, or null. */
export function missingEngineFailure({ config, workspace }: RailTarget): CloudMcpFailure | null {
  if (!resolveOpencodeDirectory(workspace)) return failure(PREREQUISITE_FAILURES.noDirectory);
  // A blank address counts as none: a `baseUrl` of two spaces trims to "" and the server-wide
  // address is tried next.
  const hasAddress = workspace.baseUrl?.trim() || config.opencodeBaseUrl?.trim();
  return hasAddress ? null : failure(PREREQUISITE_FAILURES.noEngine);
}
