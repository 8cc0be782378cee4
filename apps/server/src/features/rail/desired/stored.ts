// The stored rail entry: reading it with its metadata, and writing it to its two places.
import { isDeepStrictEqual } from "node:util";
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { nonBlank } from "@ombrelay/foundation/values/texts";
import {
  readConnectCloudMcp,
  writeConnectCloudMcp,
} from "../../../agent/connectors/connect-state.ts";
import {
  type RailCandidates,
  type RailEntry,
  readOrgMismatch,
  readRailCandidates,
  tokenHashOf,
  withoutToken,
} from "../../../agent/connectors/rail-address.ts";
import type { ServerConfig } from "../../../core/config/server-config.ts";
import { writeCloudMcpTokenOrg } from "../../../core/state/app-rows.ts";
import {
  readRuntimeMcpConfig,
  writeRuntimeOpencodeConfig,
} from "../../../core/state/engine-record.ts";
import { OMBRELAY_CLOUD_MCP_NAME } from "../../../core/state/rail-origin.ts";
import type { Delivery } from "../delivery.ts";
import { type CloudMcpFailure, failure } from "../health/failure.ts";
import { PREREQUISITE_FAILURES } from "../health/failure-rows.ts";
import { canonicalizeCloudMcpConfig } from "./entry.ts";
import {
  type CloudMcpDesiredMetadata,
  calculateCloudMcpDesiredRevision,
  defaultDesiredMetadata,
} from "./metadata.ts";

export type CloudMcpDesiredState = {
  entry: RailEntry;
  metadata: CloudMcpDesiredMetadata;
  revision: string;
};

/** Null when no entry is stored. */
export async function readDesiredState(
  config: ServerConfig,
  delivery: Delivery,
): Promise<CloudMcpDesiredState | null> {
  const stored = await readRuntimeMcpConfig(config, OMBRELAY_CLOUD_MCP_NAME);
  if (!isRecord(stored)) return null;
  const entry = canonicalizeCloudMcpConfig(stored);
  const metadata = delivery.latestMetadata() ?? defaultDesiredMetadata(entry);
  return { entry, metadata, revision: calculateCloudMcpDesiredRevision(entry, metadata) };
}

const writes = createJobQueue();

/**
 * Runs the write alone. With `read`, only while both places still hold what the caller read: a slow
 * caller would otherwise bring a replaced token back. Returns whether it ran.
 */
const writeAlone = (config: ServerConfig, write: () => Promise<unknown>, read?: RailCandidates) =>
  writes.run(async () => {
    if (read && !isDeepStrictEqual(await readRailCandidates(config), read)) return false;
    await write();
    return true;
  });

/** Stores the entry in the record and as the Connect copy, and a fresh token's organisation. */
export function persistDesiredConfig(
  config: ServerConfig,
  { entry, metadata }: CloudMcpDesiredState,
  read?: RailCandidates,
): Promise<boolean> {
  const write = async () => {
    await writeRuntimeOpencodeConfig(config, (record) => ({
      ...record,
      mcp: { ...record.mcp, [OMBRELAY_CLOUD_MCP_NAME]: entry },
    }));
    await writeConnectCloudMcp(config, entry);
    // Only a mint names it. The same token sent again must not erase what its mint recorded.
    const brivaneOrgId = mintedFor(metadata);
    if (!brivaneOrgId) return;
    await writeCloudMcpTokenOrg(config, { brivaneOrgId, tokenHash: tokenHashOf(entry) });
  };
  return writeAlone(config, write, read);
}

/** Makes the record's entry the Connect copy. */
export const promoteRecordEntry = (config: ServerConfig, read: RailCandidates) =>
  writeAlone(config, () => writeConnectCloudMcp(config, read.record), read);

/**
 * The member has left, and nothing may go out as them any more. The entry stays, so that the next
 * member's token finds its place.
 */
export const forgetRailToken = (config: ServerConfig) =>
  writeAlone(config, async () => {
    await writeRuntimeOpencodeConfig(config, (record) => {
      const entry = record.mcp?.[OMBRELAY_CLOUD_MCP_NAME];
      if (!isRecord(entry)) return record;
      return { ...record, mcp: { ...record.mcp, [OMBRELAY_CLOUD_MCP_NAME]: withoutToken(entry) } };
    });
    const copy = await readConnectCloudMcp(config);
    if (copy) await writeConnectCloudMcp(config, withoutToken(copy));
  });

const mintedFor = ({ token }: CloudMcpDesiredMetadata) => nonBlank(token.metadata.brivaneOrgId);

export async function tokenOrgMismatch(
  config: ServerConfig,
  { entry, metadata }: CloudMcpDesiredState,
): Promise<CloudMcpFailure | null> {
  const mismatch = await readOrgMismatch(config, entry, mintedFor(metadata));
  if (!mismatch) return null;
  const { minted, bound } = mismatch;
  const details = { tokenOrganizationId: minted, activeOrganizationId: bound };
  return failure(PREREQUISITE_FAILURES.otherOrganisation, details);
}
