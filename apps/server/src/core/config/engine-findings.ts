// What a running server has found out about its engine, as it stands in the server's configuration.

/** The engine's process, if the server started it. What any other engine reports isn't recorded. */
export type TrustedEngine = { origin: string; identityHash: string; isAlive(): boolean };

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

/** What is known of the MCP servers that the engine of one workspace was handed. */
export type WorkspaceEvidence = {
  /** The connection that all of it came over. */
  connectionIdentity: string;
  sync?: EngineMcpSyncState;
  /**
   * Set once all servers were handed over. Ends when each is connected, has failed or stays silent,
   * those included that were handed over since.
   */
  registered?: Promise<unknown>;
  /** The same, but ends only when the silent ones have answered, too, or the engine gave them up. */
  answered?: Promise<unknown>;
  /** By the server's name. */
  registrations: Map<string, EngineMcpRegistrationRecord>;
  /**
   * Every server that was handed over, by its name, with the digest of the sign-in that it had then.
   * Unlike `registrations` it's kept for engines that the server didn't start, too.
   */
  signIns: Map<string, string | undefined>;
  /** The timer of the retry for the workspace's failed servers. */
  deferredSync?: NodeJS.Timeout;
};

/** The evidence of one run of the server, by workspace id. */
export type EngineMcpServerState = Map<string, WorkspaceEvidence>;

export type ProviderOverride = {
  providerId: string;
  changed: ("baseURL" | "apiKey")[];
  expectedBaseURL: string | undefined;
  actualBaseURL: string | undefined;
};

export type ProviderIntegrityReport = {
  ok: boolean;
  verified: string[];
  overridden: ProviderOverride[];
  /** What the engine doesn't have at all. */
  missing: string[];
};

export type ShellRestoreStatus = {
  checkedAt: number;
  ok: boolean;
  /** The variables whose value in the agent's shell isn't the member's own. */
  missing: string[];
};

export type ProviderIntegrityStatus = { checkedAt: number; report: ProviderIntegrityReport };

export type ConfigDiagnostics = {
  providerIntegrity: ProviderIntegrityStatus | null;
  shellRestore: ShellRestoreStatus | null;
};
