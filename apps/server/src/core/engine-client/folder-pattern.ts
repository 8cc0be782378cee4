import { withoutTrailingSlashes } from "@ombrelay/foundation/values/addresses";

/** The pattern with which the engine's "external_directory" rules match everything in a folder. */
export const externalDirectoryKey = (folder: string): string =>
  `${withoutTrailingSlashes(folder.trimStart().replaceAll("\\", "/"))}/*`;
