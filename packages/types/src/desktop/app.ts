// What the page may ask about the app itself: its build, its folders, its last run.
import type { OpenExternalResult } from "./system.ts";

export type LastRunFacts = {
  /** The version that last ran on this computer. */
  previousVersion: string | null;
  /** Tells an install older than the version file from a first install. */
  profileExisted: boolean;
};

export type AppBuildInfo = {
  version: string;
  gitSha: string | null;
  buildEpoch: string | null;
  ombrelayDevMode: boolean;
};

export type AppCommands = {
  appBuildInfo(): AppBuildInfo;
  resetOpencodeCache(): { removed: string[]; missing: string[]; errors: string[] };
  __homeDir(): string;
  __documentsDir(): string;
  __ranHereBefore(): boolean;
  __joinPath(...parts: string[]): string;
};

export type AppChannels = {
  "ombrelay:last-run:acknowledge"(): void;
};

export type ShellChannels = {
  "ombrelay:shell:openExternal"(url: string): OpenExternalResult | { ok: false; error: string };
  "ombrelay:shell:relaunch"(): void;
};

export type MemberKeyChannels = {
  /** Null for every page but an app window's own. */
  "ombrelay:published-artifact:member-key"(): string | null;
};

export type AppReads = { "ombrelay:last-run-sync": LastRunFacts };

/** For test automation, in development mode only. */
export type RelaunchProbeCommands = { __evalRelaunch(): { ok: true } };
