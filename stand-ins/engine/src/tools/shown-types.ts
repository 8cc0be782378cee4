import { extname } from "node:path";

const SHOWN_TYPES: Record<string, string> = {
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".gif": "image/gif",
  ".webp": "image/webp",
  ".pdf": "application/pdf",
};

/** The type of a file that the model is given as it is; undefined for any other. */
export const shownTypeOf = (path: string) => SHOWN_TYPES[extname(path).toLowerCase()];
