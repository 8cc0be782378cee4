// Reset, which deletes the app's own data for a fresh start.

export type NukeOptions = {
  /** Whether the file that names the organisation's server is spared; true unless false. */
  preserveBootstrap?: boolean;
  /** Whether Your content is deleted too; false unless true. */
  deleteContent?: boolean;
};

export type NukeManifest = {
  deletePaths: string[];
  bootstrapPath: string;
  /** Null when the bootstrap file is deleted. */
  preserveBootstrapPath: string | null;
  /** The web view's storage partitions that are cleared. */
  partitions: string[];
};

/** `path` is a path, or the label of the phase that failed. */
export type NukeError = { path: string; message: string; code?: string };

export type NukeReceipt = {
  /** The planned paths that are gone, or hold nothing but what is spared. */
  deleted: string[];
  /** The planned paths that are left to the next start. */
  pendingRetry: string[];
  errors: NukeError[];
  preservedBootstrap: boolean;
};

export type ResetCommands = {
  nukeOmbrelayAndOpencodeConfigPreview(options?: NukeOptions): NukeManifest;
  /** The app starts again shortly after the receipt. */
  nukeOmbrelayAndOpencodeConfigAndExit(options?: NukeOptions): NukeReceipt;
};
