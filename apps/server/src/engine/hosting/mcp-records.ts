// What is recorded about handing MCP servers to the engine.

export type EngineMcpRegistrationStatus =
  "connected" | "disabled" | "failed" | "needs-auth" | "needs-client-registration";

export type EngineMcpSyncFailure = {
  name: string;
  /** The HTTP status of the engine's error; absent when there was no response. */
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

/** How a workspace's last sync ended, including unresolved failures of earlier ones. */
export type EngineMcpSyncState = {
  status: "ok" | "failed";
  at: number;
  failures: EngineMcpSyncFailure[];
};

export type EngineMcpRegistrationRecord = {
  status: EngineMcpRegistrationStatus;
  source: "engine_status" | "transport_failure";
  fingerprint: string;
  recordedAt: number;
};
