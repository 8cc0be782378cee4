// The system's open and save dialogs. A cancelled dialog returns null.

type DialogOptions = { title?: string; defaultPath?: string };

export type FileFilter = { name: string; extensions: string[] };

/** `data` is left out for a file larger than the limit. */
export type PickedFile = { name: string; size: number; data?: Uint8Array };

export type PickerCommands = {
  /** A list with `multiple`, otherwise one path. */
  pickDirectory(options?: DialogOptions & { multiple?: boolean }): string | string[] | null;
  pickFile(
    options?: DialogOptions & { filters?: FileFilter[]; multiple?: boolean },
  ): string | string[] | null;
  pickFilesToAttach(options: DialogOptions & { maxBytes: number }): PickedFile[] | null;
  /** Only asks for a path; nothing is written. */
  saveFile(options?: DialogOptions & { filters?: FileFilter[] }): string | null;
};

/** For test automation: they exist only while the eval probes are on. */
export type SurfaceProbeCommands = {
  __evalRevealedPaths(): string[];
  __evalPickDirectory(folders: string | string[] | { cancelled: true }): string[] | null;
  __evalPickDirectoryCalls(): number;
  __evalPickFile(files: string | string[]): string[] | null;
  __evalAttachPickerFolders(): string[];
};
