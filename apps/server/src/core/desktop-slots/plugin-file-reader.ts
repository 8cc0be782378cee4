/** Reads one file of an organisation's plugin as the member, byte for byte as the cloud keeps it. */
export type PluginFileReader = (pluginId: string, configObjectId: string) => Promise<Uint8Array>;

let installed: PluginFileReader | null = null;

export function setPluginFileReader(reader: PluginFileReader | null): void {
  installed = reader;
}

export const getPluginFileReader = (): PluginFileReader | null => installed;
