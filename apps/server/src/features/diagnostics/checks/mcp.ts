// The checks of the configured MCP servers and of their registration with the engine.
import type { Evidence } from "../evidence.ts";
import { mcpLabel } from "../mcp-evidence.ts";
import { MAX_LISTED, MAX_MCP_ROWS } from "../report-schema.ts";
import { MAX_TEXT_LENGTH, safeText } from "../safe-text.ts";
import { type Finding, type Outcome, outcome } from "./finding.ts";

/**
 * The verdict comes from the engine's merged configuration if there is a snapshot, and from the
 * passively read layers if not. The details give the full count next to the capped one, so a
 * truncated list can be recognised. Collisions are listed in both cases, but they affect the
 * verdict only without a snapshot.
 */
export function mcpInventoryCheck({
  engine: { snapshot },
  inventory,
  registrations,
}: Evidence): Finding {
  const { items, collisions, layerStatus } = inventory;
  const isTruncated = items.length > MAX_MCP_ROWS;
  return {
    ...(snapshot ? observedInventory(isTruncated) : passiveInventory(inventory, isTruncated)),
    details: {
      configuredMcpEntryCount: items.length,
      reportedMcpEntryCount: Math.min(items.length, MAX_MCP_ROWS),
      collisionCount: collisions.length,
      // The whole line is judged again: a name such as "github-secret" is safe only without the colon.
      collisions: collisions
        .slice(0, MAX_LISTED)
        .map(({ name, sources }) =>
          safeText(`${mcpLabel(name)}: ${sources.join(", ")}`, MAX_TEXT_LENGTH),
        ),
      projectLayerStatus: layerStatus.project,
      globalLayerStatus: layerStatus.global,
      inventoryScope: snapshot
        ? "engine-merged-config-plus-runtime-managed-injection"
        : "bounded-ombrelay-sources",
      completeDynamicMcpStateClaimed: false,
      engineConfigMcpCount: snapshot?.mcps.length ?? 0,
      runtimeManagedMcpCount: registrations.counts.managedMcpCount,
    },
  };
}

/**
 * Being over the report limit is the one thing that lowers this verdict from a pass to a warning.
 */
const observedInventory = (isTruncated: boolean): Outcome =>
  isTruncated
    ? outcome(
        "warning",
        "observed",
        "mcp_inventory_truncated",
        "opencode-engine",
        "The combined engine-configuration and runtime-managed MCP evidence exceeded the report limit and was truncated.",
        "Reduce the configured MCP count or inspect the engine and Ombrelay runtime sources directly.",
      )
    : outcome(
        "passed",
        "observed",
        "engine_config_and_runtime_mcp_inventory_observed",
        "opencode-engine",
        "The selected engine's merged MCP configuration and Ombrelay-managed dynamic injection intent were inventoried as separate evidence sources.",
        "No action is required; review registration evidence for runtime-managed dynamic MCP connection state.",
      );

/**
 * Fixed outcomes for an inventory made without the engine. Their evidence is "derived", or
 * "unavailable" where a layer couldn't be read, and never "observed".
 */
const PASSIVE = {
  unreadable: outcome(
    "warning",
    "unavailable",
    "mcp_config_layer_unreadable",
    "member",
    "One or more static MCP configuration layers are invalid or unreadable.",
    "Repair the invalid or unreadable OpenCode configuration layer, then rerun diagnostics.",
  ),
  truncated: outcome(
    "warning",
    "derived",
    "mcp_inventory_truncated",
    "ombrelay-server",
    "The passive MCP inventory exceeded the report limit and was truncated.",
    "Reduce the configured MCP layer count or inspect the server configuration directly.",
  ),
  colliding: outcome(
    "warning",
    "derived",
    "mcp_layer_collisions_present",
    "member",
    "Multiple configuration layers define one or more MCP names; no effective winner is claimed.",
    "Review the listed MCP layer collisions and remove unintended duplicate definitions.",
  ),
  sound: outcome(
    "passed",
    "derived",
    "bounded_mcp_sources_inventoried",
    "ombrelay-server",
    "The server-managed runtime and selected project/global MCP sources were inventoried without claiming complete OpenCode resolution.",
  ),
};

/**
 * Ranks the problems: a broken layer first, then truncation and collisions. With an invalid global
 * layer and two collisions the result is `mcp_config_layer_unreadable`, and the collisions show up
 * just in the details.
 */
function passiveInventory(
  { layerStatus, collisions }: Evidence["inventory"],
  isTruncated: boolean,
): Outcome {
  const isBroken = (status: string) => status === "invalid" || status === "unreadable";
  // Comes first because a layer that couldn't be read may hold further entries, so neither the
  // count nor the list of collisions can be relied on.
  if (Object.values(layerStatus).some(isBroken)) return PASSIVE.unreadable;
  if (collisions.length === 0) return isTruncated ? PASSIVE.truncated : PASSIVE.sound;
  // The collisions are what the member can act on, also in a truncated list.
  const { owner, action } = PASSIVE.colliding;
  // With both problems, the status, code and message speak of the truncation, while the owner
  // becomes the member and the action is to review the collisions.
  return isTruncated ? { ...PASSIVE.truncated, owner, action } : PASSIVE.colliding;
}

/**
 * `registrationConnectionEvidenceClaimed` is true as soon as one MCP is connected, even if others
 * failed, so it must not be read as a verdict. The list of failures is capped, while the counts
 * cover them all.
 */
export const mcpSyncCheck = ({ registrations }: Evidence): Finding => ({
  ...syncOutcome(registrations),
  details: {
    ...registrations.counts,
    engineReachableNow: registrations.engineReachableNow,
    failedRegistrations: registrations.failures.slice(0, MAX_LISTED),
    registrationConnectionEvidenceClaimed: registrations.counts.connectedCount > 0,
    completeLiveToolRegistryClaimed: false,
  },
});

/**
 * The first condition that holds decides, from the most to the least pressing. With 2 failed and 1
 * not recorded the outcome is the failure, and the other count is seen only in the details. If
 * those failures are stale, the outcome is a warning instead.
 */
function syncOutcome({ counts, areFailuresStale }: Evidence["registrations"]): Outcome {
  const repair = "Start or repair the workspace runtime and rerun diagnostics.";
  // Has to precede the count of failures, or old evidence would be reported as a current failure
  // and send the reader off to repair a runtime that is reachable.
  if (areFailuresStale) {
    return outcome(
      "warning",
      "derived",
      "mcp_registration_stale_failure",
      "opencode-engine",
      "Managed MCP registration failure evidence is stale while the engine is reachable.",
      "The engine is reachable and this evidence is stale; rerun diagnostics. No repair is needed unless it persists.",
    );
  }
  if (counts.failedCount > 0) {
    return outcome(
      "failed",
      "derived",
      "mcp_registration_not_connected",
      "opencode-engine",
      "One or more enabled managed MCPs are not connected, or a disabled managed MCP has an unexpected engine state.",
      repair,
    );
  }
  if (counts.notRecordedCount > 0) {
    return outcome(
      "warning",
      "derived",
      "mcp_registration_not_recorded",
      "opencode-engine",
      "One or more enabled managed MCPs do not have a current engine registration record.",
      repair,
    );
  }
  // Reached only when no failure and no missing record was counted, which is what lets the message
  // speak for every enabled MCP. Moved further up, this branch would hide both.
  if (counts.managedMcpCount > 0) {
    return outcome(
      "passed",
      "derived",
      "managed_mcp_registration_states_healthy",
      "ombrelay-server",
      "Every enabled Ombrelay-managed MCP has a current connected registration result; configured-disabled entries are not treated as injected tools.",
    );
  }
  // With no managed MCP there is nothing to judge, so the check is skipped rather than passed.
  return outcome(
    "skipped",
    "derived",
    "no_managed_mcp_registration",
    "ombrelay-server",
    "No server-managed MCP registration was available to inspect.",
  );
}

/**
 * Skipped whatever the evidence, because asking for the status could itself open connections.
 * `effectiveMcpConfigurationObserved` tells that the configuration was read, not that any server
 * is connected.
 */
export const mcpStatusCheck = ({ engine }: Evidence): Finding => ({
  ...outcome(
    "skipped",
    "unavailable",
    "live_mcp_status_intentionally_not_queried",
    "opencode-engine",
    "Live MCP status was not queried because that endpoint can connect every enabled MCP.",
    "Review the bounded Brivane Plenvo Console catalog probe and exact managed registration response evidence instead.",
  ),
  details: {
    effectiveMcpConfigurationObserved: engine.snapshot !== null,
    mcpStatusApiReadPerformed: false,
  },
});
