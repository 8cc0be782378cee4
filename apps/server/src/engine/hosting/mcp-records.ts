// What is recorded about handing MCP servers to the engine.

export type EngineMcpRegistrationStatus =
  "connected" | "disabled" | "failed" | "needs-auth" | "needs-client-registration";

export type EngineMcpSyncFailure = {
  name: string;
  /** The status code of the engine's refusal; absent when no answer came. */
  status?: number;
  registrationStatus: "failed";
  message: string;
};

/** How handing one server to the engine went. */
export type EngineMcpRegistration = {
  name: string;
  status?: EngineMcpRegistrationStatus;
  source?: "engine_status" | "transport_failure";
  failure?: EngineMcpSyncFailure;
};

/** How a workspace's last sync ended, with what still fails of earlier ones. */
export type EngineMcpSyncState = {
  status: "ok" | "failed";
  at: number;
  failures: EngineMcpSyncFailure[];
};

export type McpRegistrationRecord = {
  status: EngineMcpRegistrationStatus;
  source: "engine_status" | "transport_failure";
  fingerprint: string;
  recordedAt: number;
};
