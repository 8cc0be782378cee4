// What the page may ask about the app itself: its build, its folders, its last run.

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
  "ombrelay:shell:relaunch"(): void;
  "ombrelay:published-artifact:member-key"(): string | null;
};

export type AppReads = { "ombrelay:last-run-sync": LastRunFacts };

/** Commands for test automation. A release build has none of them. */
export type EvalProbeCommands = {
  __evalRevealedPaths(): string[];
  __evalPickDirectory(folders: string | string[] | { cancelled: true }): string[] | null;
  __evalPickDirectoryCalls(): number;
  __evalPickFile(files: string | string[]): string[] | null;
  __evalAttachPickerFolders(): string[];
  /** In development mode only. */
  __evalRelaunch(): { ok: true };
};
