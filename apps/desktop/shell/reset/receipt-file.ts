// A Reset leaves its receipt in the system's temporary folder, for whoever looks into a failure.
import { writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { jsonText } from "@ombrelay/foundation/values/json-text";
import type { NukeReceipt } from "@ombrelay/types/desktop/reset";

export const NUKE_RECEIPT_PREFIX = "ombrelay-nuke-receipt-";

export const isReceiptName = (name: string) =>
  name.startsWith(NUKE_RECEIPT_PREFIX) && name.endsWith(".json");

/** Never writes through an existing name: other users of the computer share the folder. */
export const writeReceiptFile = (receipt: NukeReceipt, folder = tmpdir()) =>
  writeFile(join(folder, `${NUKE_RECEIPT_PREFIX}${Date.now()}.json`), jsonText(receipt), {
    flag: "wx",
    mode: 0o600,
  });
