// What a workspace archive may hold, for the export and the import alike.

export const MANIFEST_NAME = "manifest.json";
export const CONFIG_FILE_NAME = "opencode.json";
export const CONFIG_FOLDER_NAME = ".opencode";

/** Packed or unpacked, since an archive is held in memory whole. */
export const MAX_ARCHIVE_BYTES = 256 * 1024 * 1024;

export function assertArchiveSize(bytes: number): void {
  if (bytes > MAX_ARCHIVE_BYTES) {
    throw new Error("A workspace archive can hold at most 256 MiB, packed or unpacked");
  }
}

const SECRET_NAME = /^\.env(?:\.|$)|^credentials\.(?:json|ya?ml)$|\.(?:key|pem|p12|pfx)$/i;

/** Whether the name of the entry's file marks it as a secret, which never travels in an archive. */
export const isSecretName = (entryName: string): boolean =>
  SECRET_NAME.test(entryName.split(/[\\/]/).at(-1) ?? "");

export type ArchiveFile = { name: string; data: Buffer };
