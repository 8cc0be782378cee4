import { retryOnCodes } from "@ombrelay/foundation/async/retry";

const BUSY_CODES = ["EBUSY", "EPERM", "ENOTEMPTY"];
const RETRIES = 3;

/** Retries on Windows, where a virus scan or an indexer holds a file open for a moment. */
export async function retryWhileBusy<Result>(
  operation: () => Promise<Result>,
  platform: NodeJS.Platform = process.platform,
  pauseMs = 250,
): Promise<Result> {
  const delaysMs = platform === "win32" ? Array<number>(RETRIES).fill(pauseMs) : [];
  return retryOnCodes(operation, { codes: BUSY_CODES, delaysMs });
}
