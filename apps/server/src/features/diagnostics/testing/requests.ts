/*
 * Builds diagnostics requests for tests, either for a signed-out member or for one whose probe
 * observed a given list of connections.
 */
import type { AgentContextDiagnosticsRequest } from "../request-schema.ts";

type Row = AgentContextDiagnosticsRequest["organizationConnections"][number];

/**
 * A skipped probe gives its reason in `code`, where an observed one has null, and it comes with no
 * rows.
 */
export const SIGNED_OUT: AgentContextDiagnosticsRequest = {
  organizationConnectionsProbe: {
    status: "skipped",
    code: "signed_out",
    totalCount: 0,
    truncated: false,
  },
  organizationConnections: [],
};

/** A request with these connections, which are shared and ready unless a row says otherwise. */
export const observing = (
  rows: Partial<Row>[],
  totalCount = rows.length,
): AgentContextDiagnosticsRequest => ({
  organizationConnectionsProbe: {
    status: "observed",
    code: null,
    totalCount,
    truncated: totalCount > rows.length,
  },
  organizationConnections: rows.map((row, index) => ({
    id: `c${index}`,
    name: "Mail",
    credentialMode: "shared",
    connected: true,
    connectedForMe: true,
    needsReconnect: false,
    ...row,
  })),
});
