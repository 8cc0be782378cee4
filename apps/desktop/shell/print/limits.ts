import { MIB } from "@ombrelay/foundation/values/amounts";

export const PRINT_LIMITS = {
  /** For the copy of the document's folder, which may first have to be fetched. Other prints wait. */
  copyMs: 300_000,
  /** For the page with its images, style sheets and fonts. */
  loadMs: 15_000,
  printMs: 30_000,
  /** How long a load or print that was given up may go on before its renderer is ended. */
  graceMs: 3000,
  /** Of the copy of the document's folder. */
  maxFiles: 400,
  maxBytes: 100 * MIB,
  maxDepth: 8,
  maxPdfBytes: 200 * MIB,
  /** An older job folder is removed by the next print. */
  keepMs: 3_600_000,
};

export type PrintLimits = typeof PRINT_LIMITS;
