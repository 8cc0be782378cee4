// The desktop's start-up settings for its cloud connection.

export type ClaimLink = {
  id: string;
  role: string;
  token?: string;
  url: string;
  expiresAt: string;
};

/** An organisation skill that an installer prepared. */
export type PreparedSkill = {
  orgId: string;
  orgName: string;
  orgSlug: string;
  skillId: string;
  skillTitle: string;
  skillsDir: string;
  skillPath: string;
  preparedAt: string;
};

export type DesktopBootstrapConfig = {
  /** The cloud platform's base address. */
  baseUrl: string;
  apiBaseUrl?: string;
  requireSignin: boolean;
  brandAppName?: string;
  brandLogoUrl?: string;
  brandIconUrl?: string;
  /** ISO 8601, UTC. */
  writtenAt?: string;
  claimLinks?: ClaimLink[];
  prepared?: PreparedSkill;
};

/** The settings in force; `fromFile` is false for the build's defaults. */
export type DesktopBootstrap = DesktopBootstrapConfig & { fromFile: boolean };

/** How far reading the settings file got. A packaged build has no such file. */
export type BootstrapDebugView = {
  path: string | null;
  home?: string;
  envHome?: string | null;
  envOverride?: string | null;
  exists: boolean;
  raw: string | null;
  parsed: unknown;
  normalized: DesktopBootstrapConfig | null;
  error: string | null;
};

export type BootstrapCommands = {
  getDesktopBootstrapConfig(): DesktopBootstrap;
  debugDesktopBootstrapConfig(): BootstrapDebugView;
  setDesktopBootstrapConfig(
    settings: Partial<DesktopBootstrapConfig> & { baseUrl: string },
  ): DesktopBootstrapConfig;
  clearDesktopBootstrapConfig(): void;
};

export type BootstrapReads = { "ombrelay:desktop-bootstrap-sync": DesktopBootstrap };
