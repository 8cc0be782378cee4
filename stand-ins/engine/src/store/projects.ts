import { createHash } from "node:crypto";

/** The id of a folder's project, which is also the name of its folder under "snapshot". */
export const projectIdOf = (directory: string) =>
  createHash("sha256").update(directory).digest("hex").slice(0, 16);
